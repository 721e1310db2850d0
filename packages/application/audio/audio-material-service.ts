import { validateAudioMaterialCommand, type AudioMaterialCommand } from '#contracts/material/audio-material-command.ts'
import type { AudioMaterialEvent, AudioPlaybackState, AudioTransportEvent } from '#contracts/material/audio-material-event.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import {
  createMaterialSurfaceStates,
  MATERIAL_SURFACES,
  type MaterialSurface,
} from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation, SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import type { StreamSceneEvent } from '#contracts/scene/stream-scene-event.ts'
import { hasRunToEnd } from '#domain/media/run-to-end.ts'
import { changedStages } from '#domain/scene/changed-stages.ts'
import { createMaterialOperationScope } from '../core/material-operation-scope.ts'
import { createPublisher } from '../core/publisher.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'
import { createMaterialSettingsService, type MaterialSettingsChange } from '../material/material-settings-service.ts'
import { audioCard } from './audio-card.ts'

/** What the page has to play. */
export interface AudioPresentation extends MaterialPresentation {
  readonly position: number
  readonly duration: number
  readonly playing: boolean
  readonly kind: 'audio'
  readonly location: string
  readonly settings: Readonly<Record<string, unknown>>
}

export interface PreparedAudio {
  readonly audioSourceToken: string
  readonly duration: number
  readonly resourceLease: ResourceLease
}

export interface AudioPreparationRequest {
  readonly materialId: string
  readonly surface: MaterialSurface
  readonly presentation: AudioPresentation
  /** For a song of a composition: where in that it plays. */
  readonly layer?: string | undefined
  /** The surface's own player must not be used: it still plays something. */
  readonly forceNew: boolean
  readonly signal: AbortSignal
}

export interface AudioMaterialServiceOptions {
  /** Answers the whole path of a file that is there. */
  readonly locateFile: (path: string) => Promise<string>
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  readonly removeMaterial: (materialId: string) => Promise<unknown>
  readonly onMaterialChanged: (materialId: string, change: MaterialSettingsChange) => Promise<unknown>
  /** Has the operator's page load the sound, so that it can begin at once. */
  readonly prepareAudioSource: (request: AudioPreparationRequest) => Promise<PreparedAudio>
}

type PayloadOf<Type extends AudioMaterialCommand['type']> = Extract<AudioMaterialCommand, { type: Type }>['payload']

interface AudioFile {
  location: string
}

const STILL: AudioPlaybackState = Object.freeze({ position: 0, duration: 0, playing: false })
const DEFAULTS = Object.freeze({ loop: false, muted: false, volume: 100, autoplay: true })
const SILENCE_DB = -90
/** The page follows these by itself. Showing the material anew for each step of a fader would take far too long. */
const HEARD_AT_ONCE = ['volume', 'muted']

const isPreview = (surface: MaterialSurface) => surface.endsWith('preview')
const isTake = ({ surface = 'preview', sourceSurface = surface }: SceneSourceRequest) =>
  !isPreview(surface) && isPreview(sourceSurface)
const amount = (value: unknown): number => (Number(value) > 0 ? Number(value) : 0)
const stateOf = (shown: object): AudioPlaybackState => ({
  position: amount(ownField(shown, 'position')),
  duration: amount(ownField(shown, 'duration')),
  playing: ownField(shown, 'playing') === true,
})

const createMaterial = (id: string, { location }: AudioFile, given: string): Material => ({
  id,
  kind: 'audio',
  name: given.slice(given.lastIndexOf('/') + 1),
  source: { uri: `external-file:${id}`, lastKnownPath: location },
  settings: { ...DEFAULTS },
})

/** The sound files of the open project: where each stands on every surface. What sounds is played by the operator's page. */
export function createAudioMaterialService({
  locateFile,
  projectCoordinator,
  idFactory,
  removeMaterial,
  onMaterialChanged,
  prepareAudioSource,
}: AudioMaterialServiceOptions) {
  const events = createPublisher<AudioMaterialEvent>()
  const scope = createMaterialOperationScope(projectCoordinator)
  const states = createMaterialSurfaceStates(() => new Map<string, AudioPlaybackState>())
  const preparations = new Map<AbortController, string>()
  /** Where files lie now whose players began at their old place. */
  const relocated = new Map<string, string>()

  const library = createMaterialLibrary<
    'audio-material',
    AudioFile,
    Extract<AudioMaterialEvent, { type: 'audio-material.ready.v1' }>
  >({
    kind: 'audio',
    domain: 'audio-material',
    projectCoordinator,
    idFactory,
    publish(event) {
      if (event.type === 'audio-material.ready.v1') restorePositions(event.material)
      events.publish(event)
    },
    load: async ({ source: { lastKnownPath = '' } }) => ({ location: await locateFile(lastKnownPath) }),
    relocate(file, { source: { lastKnownPath: place = file.location } }) {
      if (place !== file.location) relocated.set(file.location, place)
      file.location = place
    },
    close: () => {},
    createMaterial,
    readyEvent: (_file, material) => ({ type: 'audio-material.ready.v1', material }),
    failureCode: 'AUDIO_IMPORT_FAILED',
  })

  const settings = createMaterialSettingsService({
    projectCoordinator,
    materialKind: 'audio',
    eventType: 'audio-material.settings.changed.v1',
    onMaterialChanged: (materialId, change) =>
      Object.keys(change.patch).every((name) => HEARD_AT_ONCE.includes(name)) ? undefined : onMaterialChanged(materialId, change),
    normalizePatch(patch) {
      const stamp = { version: 1, commandId: 'patch', createdAt: 'patch' }
      const command = { type: 'audio-material.settings.v1', ...stamp, payload: { materialId: 'patch', patch } }
      return { ...(validateAudioMaterialCommand(command).payload as PayloadOf<'audio-material.settings.v1'>).patch }
    },
  })
  settings.subscribe(({ material }) => events.publish({ type: 'audio-material.settings.changed.v1', material }))

  function restorePositions({ id, positions }: Material): void {
    for (const surface of MATERIAL_SURFACES)
      if (!states[surface].has(id)) states[surface].set(id, { ...STILL, position: amount(ownField(positions, surface)) })
  }

  function need(materialId: string): Material {
    const material = library.find(materialId)
    if (!material) throw codedError('AUDIO_NOT_READY', 'AUDIO не готово.')
    return material
  }

  const stateOn = (surface: MaterialSurface, materialId: string) => states[surface].get(materialId) ?? STILL

  function cancelPreparations(ofMaterial?: string): void {
    for (const [controller, materialId] of preparations)
      if (ofMaterial === undefined || ofMaterial === materialId) controller.abort()
  }

  function forget(materialId: string): void {
    cancelPreparations(materialId)
    for (const surface of MATERIAL_SURFACES) states[surface].delete(materialId)
  }

  /** What the surface shows; where it comes from says where the sound stands. */
  function presentationOf(
    { id, name, settings: own }: Material,
    { location }: AudioFile,
    request: SceneSourceRequest,
  ): AudioPresentation {
    const { surface = 'preview', sourceSurface = surface, compositionLayer } = request
    const state = stateOn(sourceSurface, id)
    const begins = isTake(request) && own['autoplay'] !== false
    const look = { kind: 'audio', url: audioCard(name), location, width: 1920, height: 1080 } as const
    if (!compositionLayer) {
      const { position, duration } = state
      return { ...look, position, duration, playing: state.playing || begins, settings: deepCopy(own) }
    }
    const { playing, loop, gainDb } = compositionLayer
    return {
      ...look,
      position: 0,
      duration: state.duration,
      playing: playing === true && own['autoplay'] !== false,
      settings: { ...deepCopy(own), compositionGainDb: gainDb, ...(loop !== undefined && { loop }) },
    }
  }

  async function withSound(
    materialId: string,
    presentation: AudioPresentation,
    sceneRequest: SceneSourceRequest,
  ): Promise<SceneSource> {
    const { surface = 'preview', sourceSurface = surface, compositionLayer } = sceneRequest
    const token = scope.begin()
    const file = library.loaded.get(materialId)
    const controller = new AbortController()
    preparations.set(controller, materialId)
    try {
      // A song goes on while the composition around it is only changed.
      const forceNew = compositionLayer ? isTake(sceneRequest) : sourceSurface !== surface
      const request = { materialId, surface, presentation, layer: compositionLayer?.key, forceNew, signal: controller.signal }
      const { audioSourceToken, duration, resourceLease } = await prepareAudioSource(request)
      if (!scope.current(token) || library.loaded.get(materialId) !== file) {
        await resourceLease.release()
        scope.assertCurrent(token)
        throw new Error('AUDIO_SOURCE_REPLACED')
      }
      // Of a project that was just opened nobody knew the length before.
      const { ended = false } = stateOn(sourceSurface, materialId)
      const { playing, settings: own } = presentation
      const startsAgain =
        isTake(sceneRequest) && playing && hasRunToEnd({ ...presentation, ended }, { end: duration, loops: own['loop'] === true })
      const position = startsAgain ? 0 : presentation.position
      const prepared: AudioPresentation = { ...presentation, position, duration, audioSourceToken }
      return { materialId, kind: 'audio', presentation: prepared, resourceLease }
    } finally {
      preparations.delete(controller)
    }
  }

  async function resolveSceneSource(materialId: string, request: SceneSourceRequest = {}): Promise<SceneSource | null> {
    const file = library.loaded.get(materialId)
    const material = file && library.find(materialId)
    if (!material) return null
    const presentation = presentationOf(material, file, request)
    const { compositionLayer: layer } = request
    const isSilent = layer && (!layer.playing || (layer.gainDb ?? 0) <= SILENCE_DB)
    return isSilent ? { materialId, kind: 'audio', presentation } : withSound(materialId, presentation, request)
  }

  function take(
    surface: MaterialSurface,
    materialId: string | null,
    presentation: MaterialPresentation | null | undefined,
  ): void {
    if (materialId && presentation?.kind === 'audio' && library.loaded.has(materialId))
      states[surface].set(materialId, stateOf(presentation))
  }

  function changeState(surface: MaterialSurface, materialId: string, change: Partial<AudioPlaybackState>): AudioPlaybackState {
    const { ended, ...before } = stateOn(surface, materialId)
    const state = { ...before, ...(ended && change.position === undefined && { ended }), ...change }
    states[surface].set(materialId, state)
    return state
  }

  return Object.freeze({
    importMaterial: (payload: MaterialImportPayload) => library.importMaterial(payload),
    synchronizeProject(project: ProjectDocument, options: { readonly signal?: AbortSignal } = {}): Promise<void> {
      cancelPreparations()
      scope.invalidate()
      for (const surface of MATERIAL_SURFACES) states[surface].clear()
      relocated.clear()
      return library.synchronizeProject(project, options)
    },
    async removeAudio({ materialId }: { readonly materialId: string }): Promise<MaterialRemovedEvent<'audio-material'>> {
      if (!library.find(materialId)) throw codedError('AUDIO_MATERIAL_NOT_FOUND', 'Аудиофайл отсутствует в проекте.')
      const removed = await library.remove(materialId, removeMaterial)
      forget(materialId)
      return removed
    },
    releaseMaterial(materialId: string): void {
      forget(materialId)
      library.releaseMaterial(materialId)
    },
    async settings({ materialId, patch }: PayloadOf<'audio-material.settings.v1'>) {
      if (!library.loaded.has(materialId) || !library.find(materialId))
        throw codedError('AUDIO_NOT_READY', 'Аудиоматериал не готов.')
      return settings.update({ materialId, patch })
    },
    playback({ materialId, surface, action }: PayloadOf<'audio-material.playback.v1'>): AudioTransportEvent {
      const material = need(materialId)
      const playing = action === 'play' || action === 'restart'
      const before = stateOn(surface, materialId)
      const startsAgain = playing && hasRunToEnd(before, { end: before.duration, loops: material.settings['loop'] === true })
      const state = changeState(surface, materialId, {
        playing,
        ...((startsAgain || action === 'stop' || action === 'restart') && { position: 0 }),
      })
      const event = { type: 'audio-material.playback.changed.v1', material, surface, action, state } as const
      events.publish(event)
      return event
    },
    seek({ materialId, surface, position }: PayloadOf<'audio-material.seek.v1'>): AudioTransportEvent {
      const material = need(materialId)
      const { duration } = stateOn(surface, materialId)
      const state = changeState(surface, materialId, { position: duration > 0 ? Math.min(position, duration) : position })
      const event = { type: 'audio-material.position.changed.v1', material, surface, state } as const
      events.publish(event)
      return event
    },
    /** What the page's player says of itself. */
    clock(report: PayloadOf<'audio-material.clock.v1'>) {
      const { materialId, surface, ended } = report
      const material = library.find(materialId)
      if (!material) return { type: 'audio-material.clock.ignored.v1', materialId } as const
      const before = stateOn(surface, materialId)
      const state: AudioPlaybackState = { ...stateOf(report), ...(ended && { ended }) }
      states[surface].set(materialId, state)
      // The page draws the studio's own stages from their players. Workspaces know only what they are told.
      if (surface !== 'preview' && surface !== 'program') {
        const purpose = 'clock-observation'
        events.publish({ type: 'audio-material.position.changed.v1', material, surface, purpose, state })
      }
      if (ended && !before.ended && surface === 'program' && material.settings['loop'] !== true)
        events.publish({ type: 'audio-material.playback.ended.v1', materialId, surface })
      return { type: 'audio-material.clock.observed.v1', material, surface, state } as const
    },
    resolveSceneSource,
    commitScene(event: SceneEvent): void {
      if (event.type === 'scene.preview.changed.v1') take('preview', event.scene.previewMaterialId, event.presentation)
      if (event.type !== 'scene.program.committed.v1') return
      for (const stage of changedStages(event)) take(stage, event.scene[`${stage}MaterialId`], event[`${stage}Presentation`])
    },
    commitStreamScene(event: StreamSceneEvent): void {
      if (event.type === 'stream.scene.mirror.updated.v1') return
      const { scene, surfaces, previewPresentation = event.presentation, livePresentation } = event
      if ((surfaces?.includes('stream-preview') ?? true) && scene.previewMode === 'custom')
        take('stream-preview', scene.previewMaterialId, previewPresentation)
      const isLive = event.type !== 'stream.scene.preview.changed.v1' && (surfaces?.includes('stream-program') ?? true)
      if (isLive && scene.liveMode === 'custom') take('stream-program', scene.liveMaterialId, livePresentation)
    },
    commitPhysicalSurface: take,
    releasePhysicalSurface(surface: MaterialSurface, materialId: string): void {
      if (states[surface].has(materialId)) changeState(surface, materialId, { playing: false })
    },
    playbackOn: (materialId: string, surface: MaterialSurface) => states[surface].get(materialId),
    newPlaceOf: (path: string) => relocated.get(path),
    snapshotPositions: (): Readonly<Record<string, Readonly<Record<string, number>>>> =>
      Object.fromEntries(
        [...library.loaded.keys()].map((id) => [
          id,
          Object.fromEntries(MATERIAL_SURFACES.map((surface) => [surface, stateOn(surface, id).position])),
        ]),
      ),
    whenPrepared: library.whenPrepared,
    currentEvents: library.currentEvents,
    whenIdle: settings.whenIdle,
    subscribe: events.subscribe,
    async dispose(): Promise<void> {
      cancelPreparations()
      scope.dispose()
      library.dispose()
      events.dispose()
      await settings.dispose()
    },
  })
}

export type AudioMaterialService = ReturnType<typeof createAudioMaterialService>
