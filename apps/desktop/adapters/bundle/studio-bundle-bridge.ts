import { mkdir, rm } from 'node:fs/promises'
import { join, parse } from 'node:path'
import type { BundleFiles } from '#adapters/bundle/bundle-files.ts'
import { writeNewFile } from '#adapters/files/private-files.ts'
import type { PreferenceStore } from '#adapters/preferences/preference-store.ts'
import { projectNameFrom } from '#adapters/project/project-repository.ts'
import { isStudioPartName, STUDIO_BUNDLE_FORMAT, type StudioPartName } from '#contracts/bundle/studio-bundle.ts'
import { validateStudioParts, type StudioParts, type StudioSettings } from '#contracts/bundle/studio-parts.ts'
import { isListOf, isRecord, ownField } from '#contracts/core/shape.ts'
import { PROJECT_EXTENSION } from '#contracts/material/file-extensions.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { cloneProjectDocument } from '#contracts/project/validate-project-document.ts'
import {
  takeOverDestinations,
  type BundledDestination,
  type DestinationChange,
  type StoredDestination,
} from '#domain/bundle/take-over-destinations.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'
import type { OperatorChannels } from '../lifecycle/operator-channels.ts'
import type { StudioFileDialogs } from '../project-shell/file-dialogs.ts'

/** Where the studio keeps what is neither in the project nor in a settings document. Each is there once its service is. */
export interface BundledStores {
  readonly overlays: { snapshot(): { readonly slots: readonly (object | null)[] } }
  readonly broadcast: {
    publicState(): Awaitable<{ readonly profile: unknown; readonly destinations: readonly StoredDestination[] }>
    save(change: { readonly profile?: object; readonly destinations: readonly DestinationChange[] }): unknown
  }
  readonly recording: { read(): Awaitable<unknown>; save(settings: unknown): unknown }
}

type Awaitable<Value> = Value | Promise<Value>

export interface StudioBundleBridgeOptions {
  readonly channels: Pick<OperatorChannels, 'handle'>
  readonly dialogs: () => Pick<StudioFileDialogs, 'openBundle' | 'saveBundle'>
  readonly files: Pick<BundleFiles, 'read' | 'write'>
  readonly preferences: Pick<PreferenceStore, 'read' | 'flush'>
  readonly projectCoordinator: { snapshot(): ProjectDocument | null }
  readonly projectService: { open(place: { readonly location: string }): Promise<unknown> }
  readonly stores: () => Partial<BundledStores>
  readonly displays: () => readonly Pick<DisplayRecord, 'id' | 'name'>[]
  readonly userData: string
  readonly idFactory: () => string
}

const SETTINGS_DOCUMENTS = ['audio', 'midi', 'output', 'audioInputs', 'externalAudio', 'physicalOutputs'] as const
const SENDER_DENIED = 'BUNDLE_SENDER_DENIED'
const isPartList = isListOf(isStudioPartName)

/** An overlay as it is set up, without what only counts while it is on air. */
function storedOverlay(layer: object): object {
  const { visible: _visible, effectRevision: _revision, startedAt: _start, ...overlay } = layer as Record<string, unknown>
  return overlay
}

/** What the operator's page needs to save parts of the studio into a file and to take them from one. */
export function registerStudioBundleBridge({
  channels,
  dialogs,
  files,
  preferences,
  projectCoordinator,
  projectService,
  stores,
  displays,
  userData,
  idFactory,
}: StudioBundleBridgeOptions) {
  /** The name of the bundle that was read last. */
  let opened = ''

  /** The project's materials and pages: nothing of it is on air, on no output of whoever opens them. */
  function readMaterials(): ProjectDocument | null {
    const project = projectCoordinator.snapshot()
    if (!project) return null
    const scene = { previewMaterialId: null, programMaterialId: null }
    const stages = { previewMode: 'mirror', liveMode: 'mirror', previewMaterialId: null, liveMaterialId: null } as const
    const streamScene = { ...project.workspace.streamScene, ...stages }
    return { ...project, workspace: { ...project.workspace, overlays: [], scene, directionScenes: {}, streamScene } }
  }

  async function readKeptSettings(): Promise<Pick<StudioSettings, 'broadcast' | 'recording'>> {
    const { broadcast, recording } = stores()
    return {
      ...(broadcast && { broadcast: await broadcast.publicState() }),
      ...(recording && { recording: (await recording.read()) as NonNullable<StudioSettings['recording']> }),
    }
  }

  async function readSettings(): Promise<StudioSettings> {
    const documents = SETTINGS_DOCUMENTS.map(async (name) => [name, await preferences.read(name)] as const)
    return { ...Object.fromEntries(await Promise.all(documents)), ...(await readKeptSettings()) }
  }

  function readOverlays(): StudioParts['overlays'] {
    const layers = stores().overlays?.snapshot().slots
    return layers ? { slots: layers.flatMap((layer) => (layer ? [storedOverlay(layer)] : [])) } : null
  }

  const readPart: Readonly<Record<StudioPartName, () => unknown>> = {
    materials: readMaterials,
    player: () => preferences.read('player'),
    sampler: () => preferences.read('sampler'),
    overlays: readOverlays,
    settings: readSettings,
  }

  async function save(request: unknown) {
    const names = ownField(request, 'parts')
    if (!isPartList(names) || names.length === 0) throw new Error('Выберите состав набора.')
    // What stands on the disk must be what the operator sees.
    await preferences.flush()
    const parts: Record<string, unknown> = {}
    for (const name of names) parts[name] = await readPart[name]()
    const portable = ownField(request, 'portable') === true
    const target = await dialogs().saveBundle(portable)
    if (target === null) return null
    const displayNames = Object.fromEntries(displays().map(({ id, name }) => [id, name]))
    const manifest = { format: STUDIO_BUNDLE_FORMAT, version: 1, parts, ...(parts['settings'] !== undefined && { displayNames }) }
    return files.write(target, manifest, portable)
  }

  async function open() {
    const file = await dialogs().openBundle()
    if (file === null) return null
    const { document } = await files.read(file)
    opened = projectNameFrom(parse(file).name)
    return document
  }

  /** The bundle's project gets a file of its own, so that saving it never touches another. It is called like the bundle. */
  async function applyMaterials(project: ProjectDocument): Promise<unknown> {
    const folder = join(userData, 'imported-material-projects', idFactory())
    const location = join(folder, `${opened}.${PROJECT_EXTENSION}`)
    const text = JSON.stringify(cloneProjectDocument(project))
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeNewFile(location, text)
    try {
      return await projectService.open({ location })
    } catch (error) {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      throw error
    }
  }

  async function applySettings(request: unknown) {
    const { broadcast, recording } = validateStudioParts({ settings: request }).settings ?? {}
    const kept = stores()
    if (broadcast && kept.broadcast) {
      const { destinations } = await kept.broadcast.publicState()
      await kept.broadcast.save({
        ...(isRecord(broadcast.profile) && { profile: broadcast.profile }),
        destinations: takeOverDestinations(broadcast.destinations as readonly BundledDestination[], destinations),
      })
    }
    if (recording && kept.recording) await kept.recording.save(recording)
    return readKeptSettings()
  }

  const requests: Readonly<Record<string, (...args: never[]) => unknown>> = {
    'lyr2:bundle:save': save,
    'lyr2:bundle:open': open,
    'lyr2:bundle:materials': applyMaterials,
    'lyr2:bundle:settings-read': readKeptSettings,
    'lyr2:bundle:settings-apply': applySettings,
  }
  const registrations = Object.entries(requests).map(([channel, run]) => channels.handle(channel, SENDER_DENIED, run))

  return Object.freeze({
    dispose: () => {
      for (const end of registrations) end()
    },
  })
}
