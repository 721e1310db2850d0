import type { CaptureEvent, CaptureReadyEvent } from '#contracts/capture/capture-event.ts'
import type { CapturePreparation, CaptureSurface } from '#contracts/capture/capture-preparation.ts'
import {
  captureSourceOf,
  isCaptureKind,
  readWindowIdentity,
  type BrowserPage,
  type CaptureKind,
  type CaptureSource,
} from '#contracts/capture/capture-source.ts'
import type { CompositionLayerRequest } from '#contracts/composition/composition-presentation.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isFilledText, isRecord, ownField, textOf } from '#contracts/core/shape.ts'
import { normalizeCaptureMode, supportsManualCaptureMode } from '#contracts/material/capture-mode.ts'
import type { MaterialImportScope } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { isMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { MaterialPresentation, SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { createPublisher } from '../core/publisher.ts'
import { appendMaterialToCatalogue, captureMaterialImportTarget } from '../material/material-import-target.ts'
import type { MaterialProject } from '../material/material-library.ts'
import {
  createMaterialSettingsService,
  type MaterialSettingsChange,
  type SettingsPatch,
} from '../material/material-settings-service.ts'

export interface LiveSourceRequest {
  readonly surface?: CaptureSurface | undefined
  readonly sourceSurface?: CaptureSurface | undefined
  readonly compositionLayer?: CompositionLayerRequest | undefined
  readonly signal?: AbortSignal | undefined
}

export interface CaptureSourceServiceOptions {
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial: (materialId: string) => Promise<unknown>
  /** Shows the material anew wherever it stands. */
  readonly onMaterialChanged: (materialId: string) => Promise<unknown>
  /** Has the source opened, and answers when it delivers pictures. */
  readonly prepareLiveSource?: (material: Material, request: LiveSourceRequest) => Promise<CapturePreparation>
  /** The browser in which a page of the web is open. */
  readonly browserSlotOf?: (page: BrowserPage) => number
  /** Whether the program reads the pictures of captures by itself. */
  readonly nativePictures?: boolean
}

/** How a scene or an overlay asks for a live source. */
export type CaptureSceneRequest = Omit<SceneSourceRequest, 'surface'> & {
  readonly surface?: SceneSourceRequest['surface'] | 'overlay'
}

export interface CaptureScenePresentation extends MaterialPresentation {
  readonly kind: 'capture'
  readonly captureKind: CaptureKind
  readonly browserSlot: number
  readonly frameSourceId: string | null
  readonly processAudioToken?: string
  readonly audioObservationId?: string
}

const SILENCE_DB = -90
const BLACK_URL = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="1920" height="1080"><rect width="100%" height="100%" fill="#000"/></svg>',
)}`
const URI_SCHEMES: Readonly<Record<CaptureKind, string>> = {
  device: 'capture-device',
  browser: 'managed-browser',
  screen: 'desktop-capture',
  window: 'desktop-capture',
}

const modeOf = ({ settings }: Pick<Material, 'settings'>) => JSON.stringify(settings['captureMode'] ?? null)

/**
 * What the mixer follows by itself: a source that were shown anew at each step of a fader would stutter on air, and a camera that is
 * away could not be muted.
 */
function isForMixer(material: Material, patch: SettingsPatch): boolean {
  const isCamera = captureSourceOf(material).captureKind === 'device'
  return Object.keys(patch).every((name) => name === 'volume' || (name === 'muted' && isCamera))
}

const notFound = () => codedError('CAPTURE_NOT_FOUND', 'Источник не найден.')
const replaced = () => codedError('CAPTURE_PROJECT_REPLACED', 'Проект захвата изменился во время подготовки.')

function createMaterial(id: string, source: unknown): Material {
  const [captureId, kind] = [ownField(source, 'id'), ownField(source, 'kind')]
  if (!isFilledText(captureId) || !isCaptureKind(kind)) throw codedError('CAPTURE_SOURCE_INVALID', 'Неверный источник захвата.')
  const name = textOf(ownField(source, 'name'))
  const identity = readWindowIdentity(ownField(source, 'windowIdentity'))
  const own: CaptureSource = {
    uri: `${URI_SCHEMES[kind]}:${captureId}`,
    captureId,
    captureKind: kind,
    ownerName: textOf(ownField(source, 'ownerName')),
    ...(identity && { windowIdentity: identity }),
    displayId: textOf(ownField(source, 'displayId')),
    deviceGroupId: textOf(ownField(source, 'deviceGroupId')),
    deviceLabel: textOf(ownField(source, 'deviceLabel')) || name,
    continuityCamera: ownField(source, 'continuityCamera') === true,
    browserSlot: Number(ownField(source, 'browserSlot')) || 0,
    browserUrl: textOf(ownField(source, 'browserUrl')),
    captureTopInset: Number(ownField(source, 'captureTopInset')) || 0,
  }
  return {
    id,
    kind: 'capture',
    name: name || 'Источник',
    source: { ...own },
    settings: {
      ...DEFAULT_PICTURE_SETTINGS,
      volume: 100,
      muted: false,
      audioDeviceId: textOf(ownField(source, 'audioDeviceId')),
      audioGroupId: textOf(ownField(source, 'audioGroupId')),
    },
  }
}

const SETTINGS: Readonly<Record<string, (value: unknown) => unknown>> = {
  volume(value) {
    if (typeof value !== 'number' || !Number.isFinite(value)) throw settingsInvalid()
    return Math.min(100, Math.max(0, value))
  },
  muted: Boolean,
  audioDeviceId: textOf,
  audioGroupId: textOf,
  captureMode: normalizeCaptureMode,
}

const settingsInvalid = () => codedError('CAPTURE_SETTINGS_INVALID', 'Неверные настройки источника.')

function normalizePatch(patch: unknown): SettingsPatch {
  if (!isRecord(patch) || Object.keys(patch).length === 0) throw settingsInvalid()
  return Object.fromEntries(
    Object.entries(patch).map(([name, value]) => {
      const read = Object.hasOwn(SETTINGS, name) ? SETTINGS[name] : undefined
      if (!read) throw settingsInvalid()
      return [name, read(value)]
    }),
  )
}

/** Whether a layer has to bring its sound along. */
function isHeard(material: Material, surface: CaptureSurface, { playing, gainDb }: CompositionLayerRequest): boolean {
  if (gainDb <= SILENCE_DB) return false
  if (surface === 'program' || surface === 'stream-program') return playing
  const isObserved = surface === 'preview' || surface === 'stream-preview'
  return (
    isObserved && material.settings['muted'] !== true && ['window', 'browser'].includes(captureSourceOf(material).captureKind)
  )
}

function sceneSource(
  material: Material,
  { compositionLayer }: Pick<CaptureSceneRequest, 'compositionLayer'>,
  prepared: CapturePreparation | undefined,
  { browserSlotOf, nativePictures = false }: Pick<CaptureSourceServiceOptions, 'browserSlotOf' | 'nativePictures'>,
): SceneSource<CaptureScenePresentation> {
  const source = captureSourceOf(material)
  const { captureId, captureKind, browserSlot } = source
  const frameSourceId = prepared?.frameSourceId ?? null
  const { processAudioToken, audioObservationId, resourceLease } = prepared ?? {}
  const presentation = Object.freeze({
    kind: 'capture',
    audioSourceToken: prepared?.audioSourceToken ?? null,
    ...(processAudioToken !== undefined && { processAudioToken }),
    ...(audioObservationId !== undefined && { audioObservationId }),
    frameSourceId,
    ...(nativePictures && frameSourceId !== null && { nativeSourceId: frameSourceId }),
    captureId: prepared?.captureId ?? captureId,
    captureKind,
    browserSlot: browserSlotOf?.(source) ?? browserSlot,
    width: prepared?.width ?? 1920,
    height: prepared?.height ?? 1080,
    url: BLACK_URL,
    settings: { ...deepCopy(material.settings), ...(compositionLayer && { compositionGainDb: compositionLayer.gainDb }) },
  } satisfies CaptureScenePresentation)
  return Object.freeze({ materialId: material.id, kind: 'capture', ...(resourceLease && { resourceLease }), presentation })
}

/** The live sources of the open project. Their pictures and sounds live in the operator's page; each use has them prepared anew. */
export function createCaptureSourceService({
  projectCoordinator,
  idFactory,
  removeMaterial,
  onMaterialChanged,
  prepareLiveSource,
  ...shell
}: CaptureSourceServiceOptions) {
  const events = createPublisher<CaptureEvent>()

  const find = (materialId: string): Material | undefined =>
    projectCoordinator.read((project) =>
      project?.workspace.materials.find(({ id, kind }) => id === materialId && kind === 'capture'),
    )

  const session = () => projectCoordinator.sessionToken() ?? projectCoordinator.snapshot()?.projectId

  function requireProject(): ProjectDocument {
    const project = projectCoordinator.snapshot()
    if (!project) throw new Error('PROJECT_NOT_OPEN')
    return project
  }

  async function add({
    source,
    catalogScope = 'studio',
  }: {
    readonly source?: unknown
    readonly catalogScope?: MaterialImportScope
  }) {
    const material = createMaterial(idFactory(), source)
    const target = projectCoordinator.read((project) => captureMaterialImportTarget(project, catalogScope))
    projectCoordinator.updateActive((document) => appendMaterialToCatalogue(document, material, target))
    const frame = {
      thumbnailUrl: textOf(ownField(source, 'thumbnailUrl')),
      width: Number(ownField(source, 'width')) || 1920,
      height: Number(ownField(source, 'height')) || 1080,
    }
    const event: CaptureReadyEvent = { type: 'capture.ready.v1', material, project: requireProject(), frame }
    events.publish(event)
    return event
  }

  function releaseMaterial(materialId: string): void {
    events.publish({ type: 'capture.removed.v1', materialId })
  }

  async function remove({ materialId }: { readonly materialId: string }) {
    if (!find(materialId)) throw notFound()
    await removeMaterial(materialId)
    releaseMaterial(materialId)
    return { materialId }
  }

  /* ------------------------------------------------------------ settings */

  /** Has the device opened in its new mode; once that has happened nothing of it is kept here. */
  async function reopen(material: Material): Promise<void> {
    const prepared = await prepareLiveSource?.(material, { surface: 'capture-mode' })
    await prepared?.resourceLease.release()
  }

  async function followSettings(materialId: string, { patch, previous, rollback }: MaterialSettingsChange): Promise<void> {
    const material = find(materialId)
    if (material && isForMixer(material, patch)) return
    const before = JSON.stringify(previous['captureMode'] ?? null)
    if (!material || rollback || !Object.hasOwn(patch, 'captureMode') || modeOf(material) === before) {
      await onMaterialChanged(materialId)
      return
    }
    const token = session()
    await reopen(material)
    try {
      await onMaterialChanged(materialId)
    } catch (error) {
      const now = session() === token ? find(materialId) : undefined
      if (now && modeOf(now) === modeOf(material))
        await reopen({ ...now, settings: { ...now.settings, captureMode: previous['captureMode'] ?? null } })
      throw error
    }
  }

  const changes = createMaterialSettingsService({
    projectCoordinator,
    materialKind: 'capture',
    eventType: 'capture.settings.changed.v1',
    normalizePatch,
    onMaterialChanged: followSettings,
  })
  changes.subscribe(({ material, project, patch }) =>
    events.publish({ type: 'capture.settings.changed.v1', material, project, patch }),
  )

  async function settings({ materialId, patch }: { readonly materialId: string; readonly patch: unknown }) {
    const material = find(materialId)
    if (!material) throw notFound()
    const mode = ownField(patch, 'captureMode')
    if (mode !== undefined && mode !== null && !supportsManualCaptureMode(material.source))
      throw codedError('CAPTURE_MODE_UNSUPPORTED', 'Ручной режим доступен для камер и USB-карт захвата.')
    return changes.update({ materialId, patch })
  }

  /* ------------------------------------------------------------ the project */

  const readyAgain = (project: ProjectDocument): readonly CaptureReadyEvent[] =>
    project.workspace.materials
      .filter(({ kind }) => kind === 'capture')
      .map((material) => ({
        type: 'capture.ready.v1',
        material,
        project,
        frame: { thumbnailUrl: '', width: 1920, height: 1080 },
        reconnect: true,
      }))

  async function synchronizeProject(project: ProjectDocument, { signal }: { readonly signal?: AbortSignal } = {}): Promise<void> {
    if (signal?.aborted) return
    events.publish({ type: 'capture.library.reset.v1' })
    for (const event of readyAgain(project)) events.publish(event)
  }

  /* ------------------------------------------------------------ scenes */

  async function prepareScene(
    material: Material,
    prepare: NonNullable<typeof prepareLiveSource>,
    options: CaptureSceneRequest,
  ): Promise<SceneSource> {
    const { surface = 'preview', compositionLayer, signal } = options
    const token = session()
    const source = JSON.stringify(material.source)
    // Only the picture of a layer that nobody hears is wanted.
    const isSilent = compositionLayer !== undefined && !isHeard(material, surface, compositionLayer)
    const place = isSilent
      ? ({ surface: 'overlay', sourceSurface: 'overlay' } as const)
      : { surface, sourceSurface: options.sourceSurface }
    const prepared = await prepare(material, { ...place, compositionLayer, signal })
    const now = session() === token ? find(material.id) : undefined
    if (now && JSON.stringify(now.source) === source && modeOf(now) === modeOf(material))
      return sceneSource(now, options, prepared, shell)
    await prepared.resourceLease.release()
    throw replaced()
  }

  function resolveSceneSource(materialId: string, options: CaptureSceneRequest = {}): Promise<SceneSource> | SceneSource | null {
    const material = find(materialId)
    if (!material) return null
    const { surface } = options
    const isPlace = surface === undefined || surface === 'overlay' || isMaterialSurface(surface)
    if (!prepareLiveSource || !isPlace) return sceneSource(material, options, undefined, shell)
    return prepareScene(material, prepareLiveSource, options)
  }

  return Object.freeze({
    add,
    remove,
    settings,
    releaseMaterial,
    synchronizeProject,
    resolveSceneSource,
    /** What somebody has to hear who was not there before. */
    currentEvents(): readonly CaptureEvent[] {
      const project = projectCoordinator.snapshot()
      return project ? [{ type: 'capture.library.reset.v1' }, ...readyAgain(project)] : []
    },
    tellProgram: (materialId: string, isFound: boolean) =>
      events.publish({ type: 'capture.program.looked-up.v1', materialId, isFound }),
    subscribe: events.subscribe,
    whenIdle: changes.whenIdle,
    async dispose(): Promise<void> {
      events.dispose()
      await changes.dispose()
    },
  })
}

export type CaptureSourceService = ReturnType<typeof createCaptureSourceService>
