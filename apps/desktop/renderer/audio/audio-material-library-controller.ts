import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import {
  createAudioMaterialClockCommand,
  createAudioMaterialImportCommand,
  createAudioMaterialPlaybackCommand,
  createAudioMaterialRemoveCommand,
  createAudioMaterialSeekCommand,
  createAudioMaterialSettingsCommand,
} from '#contracts/material/audio-material-command.ts'
import type { AudioMaterialEvent, AudioTransportEvent } from '#contracts/material/audio-material-event.ts'
import { directionSurface, type DirectionId, type DirectionStage } from '#contracts/output/directions.ts'
import { MATERIAL_SURFACES, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import type { AudioMaterialActions } from '../project/project-shell-view.ts'
import type { StageTransports, TimeTransport } from '../scene/stage-transport-state.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { createAudioPlayer, type AudioPlayer, type AudioPlayerOptions } from './audio-player.ts'
import { createAudioPreparations, type AudioPreparations, type AudioPreparationsOptions } from './audio-preparations.ts'
import { createAudioSurfaces } from './audio-surfaces.ts'
import type { AudioGraphRuntime } from './graph/audio-graph-runtime.ts'
import { type FileLoopOptions, openFileLoop } from './loops/open-file-loop.ts'
import { brokenOff, hasEnded, READ_AGAIN_MS } from './sound-element.ts'

export interface AudioMaterialLibraryOptions {
  readonly document: Document
  readonly view: {
    renderAudioMaterials(entries: readonly MaterialCardEntry[]): void
    renderAudioTransport(stages: StageTransports<TimeTransport>): void
    bindAudioMaterialActions(actions: AudioMaterialActions): void
  }
  readonly commandPort: { handle(command: object): Promise<unknown> }
  readonly events: { subscribe(listener: (event: AudioMaterialEvent) => void): () => void }
  readonly sceneEvents: { subscribe(listener: () => void): () => void }
  readonly window: Window
  readonly runtime: Pick<
    AudioGraphRuntime,
    'pauseMediaElement' | 'seekMediaElement' | 'replaceMediaSound' | 'getProcessingContext'
  >
  readonly requestLoop: FileLoopOptions['request']
  readonly preparation: AudioPreparationsOptions['bridge']
  readonly getDirection: () => DirectionId
  readonly idFactory: () => string
  readonly now: () => string
}

type Action = Parameters<typeof createAudioMaterialPlaybackCommand>[0]['action']

const PREPARING = 'Подготовка аудио…'
const FAILED = 'Аудио недоступно'
const OBSERVED = ['loadedmetadata', 'timeupdate', 'play', 'pause', 'ended'] as const

/** Plays the project's sound files on every surface, and keeps their cards and bars. */
export function createAudioMaterialLibraryController(options: AudioMaterialLibraryOptions) {
  const { document, window, view, commandPort, events, sceneEvents, runtime, requestLoop, preparation } = options
  const { getDirection, idFactory, now } = options
  const entries = new Map<string, MaterialCardEntry>()
  let disposed = false

  const send = (command: object) => commandPort.handle(command)
  const stamp = () => ({ commandId: idFactory(), createdAt: now() })

  function report(surface: MaterialSurface, error: unknown): void {
    reportRuntimeError(document, {
      source: 'audioMaterial',
      code: errorCode(error) ?? 'AUDIO_MATERIAL_PLAYBACK_FAILED',
      message: errorMessage(error),
      surface,
    })
  }

  const surfaces = createAudioSurfaces({
    createPlayer,
    preparations: (): AudioPreparations => preparations,
    loudnessOf(materialId) {
      const { volume, muted } = entries.get(materialId)?.material.settings ?? {}
      return { ...(volume !== undefined && { volume }), ...(muted !== undefined && { muted }) }
    },
    changed: drawTransport,
    observe,
  })
  const preparations = createAudioPreparations({
    bridge: preparation,
    createPlayer,
    installed: (surface) => surfaces.places[surface].player,
  })

  function createPlayer(surface: MaterialSurface, materialId: string, location: string): AudioPlayer {
    const openLoop: AudioPlayerOptions['openLoop'] = (signal, onError) =>
      openFileLoop({
        context: runtime.getProcessingContext(),
        window,
        request: requestLoop,
        source: { materialId },
        signal,
        onError,
      })
    const name = entries.get(materialId)?.material.name
    const player = createAudioPlayer({ document, surface, materialId, name, location, runtime, openLoop })
    for (const name of OBSERVED) player.element.addEventListener(name, () => observe(surface, player))
    player.element.addEventListener('error', () => void breakOff(surface, player))
    return player
  }

  /** A file that breaks off has ended. One that repeats goes on as soon as it can be read again. */
  async function breakOff(surface: MaterialSurface, player: AudioPlayer): Promise<void> {
    const { element, materialId } = player
    // Whoever opens a file hears by himself that it can't be read.
    if (surfaces.places[surface].player !== player || element.readyState === element.HAVE_NOTHING || element.paused) return
    const { name = '', settings } = entries.get(materialId)?.material ?? {}
    if (!player.isSafe()) report(surface, brokenOff(name))
    observe(surface, player)
    if (settings?.['loop'] !== true) return
    const isWanted = surfaces.begin(surface)
    while (element.error && isWanted()) {
      await new Promise((resolve) => setTimeout(resolve, READ_AGAIN_MS))
      if (!isWanted()) return
      await player
        .revive()
        .then(() => element.play())
        .catch(() => undefined)
    }
  }

  function observe(surface: MaterialSurface, player: AudioPlayer): void {
    const isInstalled = () => !disposed && surfaces.places[surface].player === player
    if (!isInstalled() || surfaces.isHolding()) return
    const { element, materialId } = player
    const ended = hasEnded(element) && !player.isSafe()
    const state = { position: player.position() || 0, duration: player.duration(), playing: !element.paused && !ended }
    surfaces.setTransport(surface, { materialId, ...state })
    drawTransport()
    send(createAudioMaterialClockCommand({ ...stamp(), materialId, surface, ...state, ended })).catch((error: unknown) => {
      if (isInstalled()) report(surface, error)
    })
  }

  const surfaceOf = (stage: DirectionStage) => directionSurface(getDirection(), stage)
  const transportOf = (stage: DirectionStage) => surfaces.places[surfaceOf(stage)].transport

  function drawTransport(): void {
    if (disposed || surfaces.isHolding()) return
    view.renderAudioTransport({
      preview: deepCopy(transportOf('preview') ?? null),
      program: deepCopy(transportOf('program') ?? null),
    })
  }

  function draw(): void {
    view.renderAudioMaterials([...entries.values()])
    drawTransport()
  }

  async function followTransport(event: AudioTransportEvent): Promise<void> {
    const { surface, material, state, action } = event
    const { player } = surfaces.places[surface]
    if (player?.materialId !== material.id) return
    const isCurrent = surfaces.begin(surface)
    surfaces.setTransport(surface, { materialId: material.id, ...state })
    const { element } = player
    try {
      await player.metadata
      if (!isCurrent()) return
      if (!state.playing || action === 'restart') await runtime.pauseMediaElement(element, { stillWanted: isCurrent })
      if (!isCurrent()) return
      const isMoved = event.type === 'audio-material.position.changed.v1' || action === 'stop' || action === 'restart'
      if (isMoved) await runtime.seekMediaElement(element, () => player.moveTo(state.position))
      if (state.playing) await player.revive()
      if (state.playing && isCurrent()) await element.play()
    } catch (error) {
      if (isCurrent()) report(surface, error)
    }
  }

  function follow(event: AudioMaterialEvent): void {
    if ('purpose' in event) return
    switch (event.type) {
      case 'audio-material.library.reset.v1':
        entries.clear()
        for (const surface of MATERIAL_SURFACES) surfaces.release(surface)
        break
      case 'audio-material.ready.v1':
      case 'audio-material.settings.changed.v1':
        entries.set(event.material.id, { material: event.material, status: 'ready' })
        surfaces.setLoudness(event.material.id).catch((error: unknown) => report('program', error))
        break
      case 'audio-material.removed.v1':
        entries.delete(event.materialId)
        for (const surface of MATERIAL_SURFACES)
          if (surfaces.places[surface].player?.materialId === event.materialId) surfaces.release(surface)
        break
      case 'audio-material.preparing.v1':
        entries.set(event.materialId, { material: { id: event.materialId, name: PREPARING }, status: 'preparing' })
        break
      case 'audio-material.failed.v1': {
        const { materialId, error } = event
        entries.set(materialId, { material: { id: materialId, name: FAILED }, status: 'failed', error })
        break
      }
      case 'audio-material.playback.changed.v1':
      case 'audio-material.position.changed.v1':
        void followTransport(event)
        break
      default:
        return
    }
    draw()
  }

  async function transport(stage: DirectionStage, action: string): Promise<unknown> {
    const materialId = transportOf(stage)?.materialId
    if (materialId === undefined) return null
    const surface = surfaceOf(stage)
    return send(createAudioMaterialPlaybackCommand({ ...stamp(), materialId, surface, action: action as Action }))
  }

  /** Commands name the stage; which direction's it is, is known to those who get them. */
  const toggle = (materialId: string, name: 'loop' | 'muted') =>
    send(
      createAudioMaterialSettingsCommand({
        ...stamp(),
        materialId,
        patch: { [name]: entries.get(materialId)?.material.settings?.[name] !== true },
      }),
    )

  view.bindAudioMaterialActions({
    remove: (materialId) => send(createAudioMaterialRemoveCommand({ ...stamp(), materialId })),
    playback: transport,
    async seek(stage, position) {
      const materialId = transportOf(stage)?.materialId
      if (materialId === undefined) return null
      return send(createAudioMaterialSeekCommand({ ...stamp(), materialId, surface: surfaceOf(stage), position }))
    },
    toggleLoop: (materialId) => toggle(materialId, 'loop'),
    toggleMute: (materialId) => toggle(materialId, 'muted'),
  })
  const unsubscribe = [events.subscribe(follow), sceneEvents.subscribe(drawTransport)]

  return Object.freeze({
    prepareSceneActivation: surfaces.prepareSceneActivation,
    readCompositionTrackSource: surfaces.readCompositionTrackSource,
    transport,
    importFrom: (location: string) => send(createAudioMaterialImportCommand({ ...stamp(), location, catalogScope: 'studio' })),
    async dispose(): Promise<void> {
      disposed = true
      for (const end of unsubscribe) end()
      surfaces.dispose()
      await preparations.dispose()
    },
  })
}

export type AudioMaterialLibraryController = ReturnType<typeof createAudioMaterialLibraryController>
