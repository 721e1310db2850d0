import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { ownField } from '#contracts/core/shape.ts'
import { DIRECTION_STAGES, isDirectionStage, type DirectionStage } from '#contracts/output/directions.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import {
  createVideoPlaybackCommand,
  createVideoPrepareCommand,
  createVideoRemoveCommand,
  createVideoSeekCommand,
  createVideoSettingsCommand,
} from '#contracts/video/create-video-command.ts'
import type { FootageDescriptor } from '#contracts/video/footage-descriptor.ts'
import type { VideoEvent, VideoPlaybackEvent, VideoPositionEvent } from '#contracts/video/video-event.ts'
import { changedStages } from '#domain/scene/changed-stages.ts'
import { isUnknownMaterial } from '../material/is-unknown-material.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import type { VideoMaterialActions } from '../project/project-shell-view.ts'
import type { StageTransports, TimeTransport } from '../scene/stage-transport-state.ts'
import { projectVideoTransport, type VideoRuntime } from './video-transport-projection.ts'

export interface VideoLibraryView {
  renderVideos(entries: readonly MaterialCardEntry[]): void
  renderVideoTransport(stages: StageTransports<TimeTransport>): void
  applyVideoPlayback(surface: DirectionStage, runtime: VideoRuntime, stages: StageTransports<TimeTransport>): void
  bindVideoActions(actions: VideoMaterialActions): void
}

export interface VideoLibraryOptions {
  readonly view: VideoLibraryView
  readonly commandPort: { handle(command: object): Promise<unknown> }
  readonly events: { subscribe(listener: (event: VideoEvent) => void): () => void }
  readonly sceneEvents: { subscribe(listener: (event: SceneEvent) => void): () => void }
  readonly idFactory: () => string
  readonly now: () => string
}

type Action = Parameters<typeof createVideoPlaybackCommand>[0]['action']
type SeekPurpose = NonNullable<Parameters<typeof createVideoSeekCommand>[0]['purpose']>

const PREPARING = 'Подготовка VIDEO…'
const FAILED = 'VIDEO недоступно'

function runtimeOf(presentation: MaterialPresentation | null | undefined): VideoRuntime | null {
  if (presentation?.kind !== 'video') return null
  const number = (field: string) => Number(ownField(presentation, field)) || 0
  return {
    materialId: String(ownField(presentation, 'materialId')),
    position: number('position'),
    duration: number('duration'),
    playing: presentation.playing === true,
    trimPreview: ownField(presentation, 'trimPreview') === true,
    footage: (ownField(presentation, 'footage') as FootageDescriptor | null | undefined) ?? null,
  }
}

/** Keeps the cards of the project's films and the bars of those on Preview and Program. */
export function createVideoLibraryController({ view, commandPort, events, sceneEvents, idFactory, now }: VideoLibraryOptions) {
  const entries = new Map<string, MaterialCardEntry>()
  const runtimes: Record<DirectionStage, VideoRuntime | null> = { preview: null, program: null }
  let shown: Readonly<Record<DirectionStage, string | null>> = { preview: null, program: null }
  let warming: Promise<unknown> = Promise.resolve()
  let disposed = false

  const stamp = (): CommandStamp => ({ commandId: idFactory(), createdAt: now() })
  const send = (command: object) => commandPort.handle(command)

  const transportOf = (surface: DirectionStage) => {
    const materialId = shown[surface]
    return projectVideoTransport(materialId, materialId === null ? undefined : entries.get(materialId), runtimes[surface])
  }
  const transports = () => ({ preview: transportOf('preview'), program: transportOf('program') })
  const drawTransports = () => view.renderVideoTransport(transports())

  function draw(): void {
    view.renderVideos([...entries.values()])
    drawTransports()
  }

  /** One after another, so that opening a project does not start all decoders at once. */
  function warmUp(materialId: string): void {
    warming = warming
      .then(() =>
        disposed || !entries.has(materialId) ? undefined : send(createVideoPrepareCommand({ ...stamp(), materialId })),
      )
      .catch((error: unknown) => console.error('[LYR2 VIDEO BACKGROUND PREPARE FAILED]', error))
  }

  function followPlayback({ type, surface, material, state, ...event }: VideoPlaybackEvent | VideoPositionEvent): void {
    if (!isDirectionStage(surface) || shown[surface] !== material.id) return
    const before = runtimes[surface]
    const kept = before?.materialId === material.id ? before : { duration: 0, footage: null }
    const runtime: VideoRuntime = {
      ...kept,
      ended: false,
      trimPreview: false,
      ...state,
      materialId: material.id,
      duration: state.duration ?? kept.duration,
    }
    runtimes[surface] = runtime
    if (type === 'video.position.changed.v1' && ownField(event, 'purpose') === 'clock-observation') drawTransports()
    else view.applyVideoPlayback(surface, runtime, transports())
  }

  function follow(event: VideoEvent): void {
    switch (event.type) {
      case 'video.library.reset.v1':
        entries.clear()
        break
      case 'video.removed.v1':
        entries.delete(event.materialId)
        break
      case 'video.preparing.v1':
        entries.set(event.materialId, {
          material: { id: event.materialId, name: PREPARING },
          status: 'preparing',
          location: event.location,
        })
        break
      case 'video.failed.v1':
        entries.set(event.materialId, {
          material: { id: event.materialId, name: FAILED },
          status: 'failed',
          error: event.error,
          location: entries.get(event.materialId)?.location,
        })
        break
      case 'video.ready.v1':
        entries.set(event.material.id, { material: event.material, frame: event.frame, status: 'ready' })
        warmUp(event.material.id)
        break
      case 'video.thumbnail.ready.v1':
      case 'video.thumbnail.unavailable.v1':
      case 'video.settings.changed.v1': {
        const { material, frame } = event
        entries.set(material.id, { material, frame: { ...entries.get(material.id)?.frame, ...frame }, status: 'ready' })
        break
      }
      case 'video.playback.changed.v1':
      case 'video.position.changed.v1':
        followPlayback(event)
        return
      default:
        return
    }
    draw()
  }

  function followScene(event: SceneEvent): void {
    const scene = 'scene' in event ? event.scene : undefined
    if (!scene || typeof scene !== 'object') return
    const { previewMaterialId, programMaterialId } = scene as {
      previewMaterialId: string | null
      programMaterialId: string | null
    }
    shown = { preview: previewMaterialId, program: programMaterialId }
    if (event.type === 'scene.program.committed.v1')
      for (const stage of changedStages(event)) runtimes[stage] = runtimeOf(event[`${stage}Presentation`])
    else if (event.type === 'scene.preview.changed.v1') runtimes.preview = runtimeOf(event.presentation)
    else if (event.type === 'scene.surface.refreshed.v1') runtimes[event.surface] = runtimeOf(event.presentation)
    for (const surface of DIRECTION_STAGES) if (runtimes[surface]?.materialId !== shown[surface]) runtimes[surface] = null
    drawTransports()
  }

  async function transport(surface: DirectionStage, action: string): Promise<void> {
    const materialId = transportOf(surface)?.materialId
    if (materialId !== undefined)
      await send(createVideoPlaybackCommand({ ...stamp(), materialId, surface, action: action as Action }))
  }

  async function seek(surface: DirectionStage, positionSeconds: number, purpose: SeekPurpose = 'playback'): Promise<void> {
    const materialId = transportOf(surface)?.materialId
    if (materialId !== undefined)
      await send(createVideoSeekCommand({ ...stamp(), materialId, surface, positionSeconds, purpose }))
  }

  async function toggle(materialId: string, setting: 'loop' | 'muted'): Promise<void> {
    const material = entries.get(materialId)?.material
    if (!material) return
    const isOn = Boolean(ownField(ownField(material, 'settings'), setting))
    await send(createVideoSettingsCommand({ ...stamp(), materialId, patch: { [setting]: !isOn } }))
  }

  const endings = [events.subscribe(follow), sceneEvents.subscribe(followScene)]
  view.bindVideoActions({
    transport,
    seek,
    async observe(surface, position, playing) {
      const runtime = runtimes[surface]
      if (runtime) runtimes[surface] = { ...runtime, position, playing }
      drawTransports()
      await seek(surface, position, 'clock-observation').catch(() => undefined)
    },
    prepare: (materialId) => send(createVideoPrepareCommand({ ...stamp(), materialId })),
    async remove(materialId) {
      try {
        await send(createVideoRemoveCommand({ ...stamp(), materialId }))
      } catch (error) {
        if (isUnknownMaterial(error) && entries.delete(materialId)) draw()
      }
    },
    toggleLoop: (materialId) => toggle(materialId, 'loop'),
    toggleMute: (materialId) => toggle(materialId, 'muted'),
  })

  return Object.freeze({
    dispose(): void {
      disposed = true
      for (const end of endings) end()
    },
  })
}
