import { AUDIO_COMMAND_TYPES as TYPES, type AudioCommand } from '#contracts/audio/audio-command.ts'
import type { AudioBus, AudioDestinationId, SourceAudioBus } from '#contracts/audio/audio-destination.ts'
import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import type { StreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { isAdditionalDirection } from '#contracts/output/directions.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import { createBindingQueue } from './binding-queue.ts'
import { createCaptureActivation } from './capture-activation.ts'
import { createCaptureBindings } from './capture-bindings.ts'
import {
  createElementBindings,
  type AudioMaterialBinding,
  type AudioMaterialRelease,
  type ProgramVideoSound,
} from './element-bindings.ts'
import type { AudioGraphRuntime } from './graph/audio-graph-runtime.ts'
import { createGraphSources, type SoundSettings } from './graph-sources.ts'

interface EventSource {
  subscribe(listener: (event: DomainEvent) => void): () => void
}

export interface AudioGraphControllerOptions {
  readonly document: Document
  readonly graph: AudioGraphCoordinator
  readonly runtime: AudioGraphRuntime
  readonly videoEvents: EventSource
  readonly audioMaterialEvents: EventSource
  readonly captureEvents: EventSource
  readonly materialSettingsEvents: EventSource
  readonly subscribeOutputs: (listener: (notice: PhysicalAudioNotice) => void) => () => void
  readonly idFactory: () => string
  readonly now: () => string
  readonly captureNodeOf?: (stream: MediaStream) => AudioNode | null
}

type Detail<Value> = CustomEvent<Value & { ready?: Promise<unknown> }>

/** The page's one way to the mixer: it makes sources of what the scene shows, and takes the settings of the panes. */
export function createAudioGraphController(options: AudioGraphControllerOptions) {
  const { document, graph, runtime, videoEvents, audioMaterialEvents, captureEvents, materialSettingsEvents } = options
  const { idFactory, now } = options
  let disposed = false
  const queue = createBindingQueue(() => disposed)
  const sources = createGraphSources({ graph, idFactory, now })
  const elements = createElementBindings({ runtime, sources, queue })
  const captures = createCaptureBindings({
    runtime,
    sources,
    queue,
    isDisposed: () => disposed,
    ...(options.captureNodeOf && { nodeOf: options.captureNodeOf }),
  })
  const endings = new AbortController()

  const send = (type: AudioCommand['type'], fields: object) => sources.send(type, fields)
  const logged = (work: Promise<unknown>) =>
    void work.catch((error: unknown) => console.error('[LYR2 MATERIAL AUDIO ROUTES FAILED]', error))

  async function setStreamSceneMode(mode: StreamSceneMode): Promise<void> {
    if (mode !== 'mirror' && mode !== 'custom' && !isAdditionalDirection(mode)) throw new Error('STREAM_AUDIO_SCENE_MODE_INVALID')
    await queue.run('scene-routing', () => sources.setMode(mode))
  }

  const prepareSceneActivation = createCaptureActivation({ graph, sources, captures, setMode: setStreamSceneMode })

  function on<Value>(name: string, follow: (detail: Value & { ready?: Promise<unknown> }) => void): void {
    document.addEventListener(name, (event) => follow((event as Detail<Value>).detail), { signal: endings.signal })
  }
  on<ProgramVideoSound>('lyr-program-video-audio', elements.bindProgramVideo)
  on<ProgramVideoSound>('lyr-program-video-release', elements.releaseProgramVideo)
  on<AudioMaterialBinding>('lyr-audio-material-bind', (detail) => {
    detail.ready = elements.bindAudioMaterial(detail)
  })
  on<AudioMaterialRelease>('lyr-audio-material-release', elements.releaseAudioMaterial)
  on<{ readonly materialId: string } & SoundSettings>('lyr-video-audio-preview-settings', (detail) =>
    followVideoSettings(detail.materialId, detail),
  )

  function followVideoSettings(materialId: string, settings: SoundSettings): void {
    const sourceId = `video:${materialId}`
    if (!sources.isAttached(sourceId)) return
    if (settings['volume'] !== undefined) sources.setLevel(sourceId, settings).catch(() => undefined)
    if (settings['muted'] !== undefined || settings['pingPong'] !== undefined)
      sources.setMuted(sourceId, settings['muted'] === true || settings['pingPong'] === true).catch(() => undefined)
  }

  function followRoutes(materialId: string, audioRoutes: unknown): void {
    const isOwn = (id: string) =>
      id === `video:${materialId}` ||
      id === `capture:${materialId}` ||
      id.endsWith(`:${materialId}`) ||
      elements.materialOf(id) === materialId
    for (const id of sources.attachedIds().filter(isOwn)) {
      const role = sources.role(id) ?? { surface: 'program' }
      // What a further output shows sounds through a player of its own; the one of its stage is silent.
      if (isAdditionalDirection(role.surface)) continue
      logged(sources.setRole(id, { ...role, routes: materialAudioRoutes(audioRoutes) }))
    }
  }

  const unsubscribe = [
    videoEvents.subscribe((event) => {
      const material = ownField(event, 'material')
      if (event.type === 'video.removed.v1') logged(elements.removeMaterial(String(ownField(event, 'materialId')), 'video'))
      else if (event.type === 'video.settings.changed.v1')
        followVideoSettings(String(ownField(material, 'id')), (ownField(material, 'settings') ?? {}) as SoundSettings)
    }),
    audioMaterialEvents.subscribe((event) => {
      if (event.type === 'audio-material.removed.v1')
        logged(elements.removeMaterial(String(ownField(event, 'materialId')), 'audio'))
    }),
    captureEvents.subscribe((event) => {
      const material = ownField(event, 'material')
      if (material)
        logged(captures.followLoudness(String(ownField(material, 'id')), (ownField(material, 'settings') ?? {}) as SoundSettings))
    }),
    materialSettingsEvents.subscribe((event) => {
      const audioRoutes = ownField(ownField(event, 'patch'), 'audioRoutes')
      if (event.type === 'material.settings.changed.v1' && audioRoutes !== undefined)
        followRoutes(String(ownField(ownField(event, 'material'), 'id')), audioRoutes)
    }),
    options.subscribeOutputs(({ id, material }) => {
      // Of a closed output that is streamed it is told without this route.
      const isHeard = material !== null && materialAudioRoutes(material.settings['audioRoutes']).air
      logged(sources.setOutputHeard(id.replace(/:.*/, ''), isHeard))
    }),
  ]

  return Object.freeze({
    graph,
    handle: graph.handle,
    snapshot: graph.snapshot,
    subscribe: graph.subscribe,
    listOutputDevices: runtime.listOutputDevices,
    selectOutputDevice: (deviceId: string, destinationId: AudioDestinationId = 'air') =>
      send(TYPES.device, { deviceId, destinationId }),
    setBusLevel: (sourceId: AudioBus, level: number) => send(TYPES.level, { sourceId, level }),
    setBusMuted: (sourceId: AudioBus, muted: boolean) => send(TYPES.mute, { sourceId, muted }),
    setBusEnabled: (sourceId: AudioBus, enabled: boolean) => send(TYPES.busEnabled, { sourceId, enabled }),
    setDestinationEnabled: (destinationId: AudioDestinationId, enabled: boolean) =>
      send(TYPES.destinationEnabled, { destinationId, enabled }),
    setDestinationBus: (destinationId: AudioDestinationId, bus: SourceAudioBus, enabled: boolean) =>
      send(TYPES.destinationBus, { destinationId, bus, enabled }),
    getProcessingContext: runtime.getProcessingContext,
    getDestinationStream: (id: AudioDestinationId): MediaStream | null => runtime.getDestinationStream(id) ?? null,
    setStreamSceneMode,
    restoreProfile: (profile: unknown) => send(TYPES.restoreProfile, { profile }),
    resetSend: (sourceId: string, destinationId: AudioDestinationId) => send(TYPES.sendReset, { sourceId, destinationId }),
    setSend: (sourceId: string, destinationId: AudioDestinationId, enabled: boolean, gainDb: number) =>
      send(TYPES.send, { sourceId, destinationId, enabled, gainDb }),
    configureDestination: (destinationId: AudioDestinationId, configuration: object) =>
      send(TYPES.destinationConfigure, { destinationId, configuration }),
    setStreamMix: (mix: Partial<StreamAudioMix>) => send(TYPES.streamMix, { mix }),
    setSourceLevel: (materialId: string, level: number) => send(TYPES.level, { sourceId: `video:${materialId}`, level }),
    setSourceMuted: (materialId: string, muted: boolean) => send(TYPES.mute, { sourceId: `video:${materialId}`, muted }),
    /** For what is heard with a program without being brought there by a take. */
    sources,
    prepareSceneActivation,
    prepareCaptureStream: captures.prepareCaptureStream,
    bindCaptureStream: captures.bindCaptureStream,
    releasePreparedCapture: captures.releasePreparedCapture,
    releaseCapture: captures.releaseCapture,
    followCaptureStream: captures.followCaptureStream,
    readCompositionCaptureSource: captures.readCompositionCaptureSource,
    async dispose(): Promise<void> {
      disposed = true
      await queue.whenIdle()
      endings.abort()
      for (const end of unsubscribe) end()
      elements.dispose()
      await captures.dispose()
      sources.clear()
      await graph.dispose()
    },
  })
}

export type AudioGraphController = ReturnType<typeof createAudioGraphController>
