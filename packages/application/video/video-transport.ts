import { codedError } from '#contracts/core/coded-error.ts'
import { isPreviewMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type {
  ShownVideoPlayback,
  VideoEvent,
  VideoPlaybackEvent,
  VideoPlaybackState,
  VideoPositionEvent,
  VideoSupersededAnswer,
} from '#contracts/video/video-event.ts'
import { hasRunToEnd, isAtEnd } from '#domain/media/run-to-end.ts'
import { footageTimeAtSourcePosition, sourcePositionAtFootageTime } from '#domain/video/footage-timeline.ts'
import type { MaterialOperationScope } from '../core/material-operation-scope.ts'
import type { VideoClock, VideoFailureContext } from './native-video-source-owner.ts'
import { rangeOf, sourceRange, type ReadyVideo } from './video-resource.ts'
import type { VideoDecoders, VideoSurfaces } from './video-surfaces.ts'

export type VideoAction = 'restart' | 'previous' | 'play' | 'pause' | 'next'
export type VideoSeekPurpose = 'playback' | 'trim-preview' | 'trim-preview-end' | 'clock-observation'

export interface VideoSeek {
  readonly materialId: string
  readonly surface: MaterialSurface
  readonly positionSeconds: number
  readonly purpose: VideoSeekPurpose
}

export interface VideoTransportOptions {
  readonly decoders: VideoDecoders | undefined
  readonly surfaces: VideoSurfaces
  readonly scope: MaterialOperationScope
  /** Throws when the film is not ready. */
  readonly need: (materialId: string) => ReadyVideo
  readonly find: (materialId: string) => ReadyVideo | undefined
  /** Shows the film anew on one surface. */
  readonly refreshSurface: (materialId: string, surface: MaterialSurface) => Promise<unknown>
  readonly publish: (event: VideoEvent) => void
}

const LONGEST_STEP = 10
const SHORTEST_STEP = 0.25
const USUAL_STEP = 5

const clamp = (value: number, from: number, to: number) => Math.min(Math.max(value, from), to)

/** What a film's buttons, its bar and its decoder's clock do to it. */
export function createVideoTransport({ decoders, surfaces, scope, need, find, refreshSurface, publish }: VideoTransportOptions) {
  /** The newest order for each film on each surface, until its decoder has carried it out. */
  const orders = new Map<string, symbol>()
  const keyOf = (surface: MaterialSurface, materialId: string) => `${surface} ${materialId}`

  /** Answers where the film really is then, if it has a decoder. */
  async function steer(
    surface: MaterialSurface,
    materialId: string,
    change: { position?: number; playing?: boolean },
  ): Promise<number | undefined> {
    const sourceId = surfaces.shown(surface, materialId)?.nativeSourceId
    if (sourceId === undefined || !decoders) return undefined
    if (decoders.has(sourceId)) return (await decoders.control(sourceId, change))?.['time-pos']
    // Its decoder has fallen, and the last picture stands: a new one goes on from there.
    await refreshSurface(materialId, surface)
    return undefined
  }

  /**
   * Has an order carried out, and answers how the film stands then. The clock may tell of a picture from before the order, or
   * from between two of them: only the decoder's answer to the newest is sure to belong to it.
   */
  async function carryOut(
    surface: MaterialSurface,
    materialId: string,
    asked: VideoPlaybackState,
    work: () => Promise<number | undefined>,
  ): Promise<VideoPlaybackState> {
    const key = keyOf(surface, materialId)
    const own = Symbol(key)
    orders.set(key, own)
    let reached: number | undefined
    let isNewest = false
    try {
      reached = await work()
    } finally {
      isNewest = orders.get(key) === own
      if (isNewest) orders.delete(key)
    }
    const state = surfaces.states[surface].get(materialId) ?? asked
    if (!isNewest || reached === undefined) return state
    const arrived = { ...state, position: reached }
    surfaces.setState(surface, materialId, arrived)
    return arrived
  }

  async function playback({
    materialId,
    surface,
    action,
  }: {
    readonly materialId: string
    readonly surface: MaterialSurface
    readonly action: VideoAction
  }): Promise<VideoPlaybackEvent> {
    const video = need(materialId)
    const range = rangeOf(video)
    const { base, end } = range
    const length = end - base
    // Some files don't tell how long they are.
    const last = length > 0 ? end : Infinity
    const step = length > 0 ? clamp(length / 20, SHORTEST_STEP, LONGEST_STEP) : USUAL_STEP
    const before: VideoPlaybackState = surfaces.states[surface].get(materialId) ?? { position: base, playing: false }
    const { ended: _ended, ...moved } = before
    const startsAgain = action === 'play' && !before.playing && hasRunToEnd(before, range)
    const next: VideoPlaybackState = {
      play: { ...moved, playing: true, position: startsAgain ? base : before.position },
      pause: { ...before, playing: false },
      restart: { ...moved, position: base },
      previous: { ...moved, position: Math.max(base, before.position - step) },
      next: { ...moved, position: Math.min(last, before.position + step) },
    }[action]

    const isMoved = next.position !== before.position || action === 'restart'
    const change = { playing: next.playing, ...(isMoved && { position: next.position }) }
    surfaces.setState(surface, materialId, next)
    const reached = await carryOut(surface, materialId, next, () => steer(surface, materialId, change))
    const state = { ...reached, duration: end }
    const event = { type: 'video.playback.changed.v1', material: video.material, surface, state, command: action } as const
    publish(event)
    return event
  }

  function toFootageTime({ resource }: ReadyVideo, position: number): number {
    const { footage } = resource
    if (!footage) return position
    return footageTimeAtSourcePosition(position, footage) ?? Math.max(0, position - footage.sourceStart)
  }

  function inRange(video: ReadyVideo, position: number): number {
    const { start, end } = sourceRange(video.settings, video.resource.probe)
    const own = clamp(position, start, end)
    return video.settings.pingPong ? toFootageTime(video, own) : own
  }

  function refuseTrim(surface: MaterialSurface, message: string): void {
    if (!isPreviewMaterialSurface(surface)) throw codedError('VIDEO_TRIM_PREVIEW_SURFACE_INVALID', message)
  }

  /** The state after a seek, and whether the surface has to show something else than before. */
  function target(video: ReadyVideo, { surface, positionSeconds, purpose }: VideoSeek, before: VideoPlaybackState) {
    const { trimPreview = false, ended: _ended, ...rest } = before
    const { duration } = video.resource.probe
    const { trimPreview: _trim, ...plain } = { ...rest, trimPreview }
    switch (purpose) {
      case 'trim-preview': {
        refuseTrim(surface, 'Просмотр диапазона разрешён только в предпросмотре.')
        const state = { position: clamp(positionSeconds, 0, duration), playing: false, trimPreview: true }
        return { state, refreshes: true }
      }
      case 'trim-preview-end': {
        refuseTrim(surface, 'Редактируется только предпросмотр.')
        const position = trimPreview ? inRange(video, positionSeconds) : before.position
        return { state: { ...plain, position }, refreshes: true }
      }
      case 'clock-observation': {
        const limit = trimPreview ? duration : rangeOf(video).end
        return { state: { ...before, position: clamp(positionSeconds, 0, limit) }, refreshes: false }
      }
      case 'playback':
        return { state: { ...plain, position: inRange(video, positionSeconds) }, refreshes: trimPreview }
    }
  }

  async function seek(wish: VideoSeek): Promise<VideoPositionEvent | VideoSupersededAnswer> {
    const { materialId, surface, purpose } = wish
    const token = scope.begin()
    const video = need(materialId)
    const before = surfaces.states[surface].get(materialId) ?? { position: rangeOf(video).base, playing: false }
    const { state, refreshes } = target(video, wish, before)
    surfaces.setState(surface, materialId, state)
    let reached = state
    if (refreshes) {
      await refreshSurface(materialId, surface)
      if (!scope.current(token)) return { type: 'video.settings.superseded.v1', materialId }
      surfaces.setState(surface, materialId, state)
    } else if (purpose === 'playback')
      reached = await carryOut(surface, materialId, state, () => steer(surface, materialId, { position: state.position }))

    const footage = video.settings.pingPong && !reached.trimPreview ? video.resource.footage : undefined
    const shown: ShownVideoPlayback = {
      ...reached,
      sourcePosition: footage
        ? (sourcePositionAtFootageTime(reached.position, footage)?.position ?? reached.position)
        : reached.position,
      duration: footage?.duration ?? video.resource.probe.duration,
    }
    const event = { type: 'video.position.changed.v1', material: video.material, surface, purpose, state: shown } as const
    publish(event)
    return event
  }

  function observeNativeClock({ sourceId, materialId, surface, state }: VideoClock): void {
    const video = find(materialId)
    const shown = surfaces.shown(surface, materialId)
    if (!state.ready || state.seekPending || !video || shown?.nativeSourceId !== sourceId) return
    if (orders.has(keyOf(surface, materialId))) return
    // One surface after the other gets the film as it was changed. Until then its decoder tells a place of the former range.
    if (video.resource.arriving > 0 && shown.revision !== video.resource.playedRevision) return
    const before = surfaces.states[surface].get(materialId)
    const position = Number.isFinite(state['time-pos']) ? state['time-pos'] : 0
    const { end } = rangeOf(video)
    const picture = 1 / (state['estimated-vf-fps'] > 0 ? state['estimated-vf-fps'] : 30)
    const loops = shown.queueVideoLoop?.enabled ?? (video.settings.loop || video.settings.pingPong)
    const isOver = state.eofReached ?? isAtEnd(position, { end, picture })
    const ended = !loops && state.paused && (before?.ended === true || (before?.playing === true && isOver))
    const playing = !state.paused
    if (before?.position === position && before.playing === playing && (before.ended ?? false) === ended) return

    const next = { ...before, position, playing, ended }
    surfaces.setState(surface, materialId, next)
    const { material } = video
    publish({ type: 'video.position.changed.v1', material, surface, purpose: 'clock-observation', state: next })
    if (surface === 'program' && ended && before?.ended !== true)
      publish({ type: 'video.playback.ended.v1', materialId, surface })
  }

  /** A film whose decoder has fallen stands still, and must not be said to play. */
  function observeNativeLoss({ sourceId = '', materialId = '', surface }: VideoFailureContext): void {
    const video = find(materialId)
    if (!video || !surface || decoders?.has(sourceId)) return
    const state = surfaces.states[surface].get(materialId)
    if (!state?.playing || surfaces.shown(surface, materialId)?.nativeSourceId !== sourceId) return
    const next = { ...state, playing: false }
    surfaces.setState(surface, materialId, next)
    const { material } = video
    // A pause for whoever follows no clock, too, as those who play the sound of a further output.
    publish({ type: 'video.playback.changed.v1', material, surface, state: next, command: 'pause' })
  }

  return Object.freeze({ playback, seek, observeNativeClock, observeNativeLoss })
}
