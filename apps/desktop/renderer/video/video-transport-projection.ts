import type { Material } from '#contracts/project/project-document.ts'
import type { FootageDescriptor } from '#contracts/video/footage-descriptor.ts'
import type { VideoPlaybackState } from '#contracts/video/video-event.ts'
import { videoSettingsOf } from '#contracts/video/video-settings.ts'
import { sourcePositionAtFootageTime } from '#domain/video/footage-timeline.ts'
import type { TimeTransport } from '../scene/stage-transport-state.ts'

/** What a stage's film does, in the time of what plays there. */
export interface VideoRuntime extends VideoPlaybackState {
  readonly materialId: string
  readonly duration: number
  readonly footage: FootageDescriptor | null
}

export interface VideoTransport extends TimeTransport {
  readonly min: number
  readonly max: number
  readonly runtimePosition?: number
  readonly runtimeDuration?: number
}

export interface KnownVideo {
  readonly material: Pick<Material, 'id'> & { readonly settings?: Material['settings'] }
  readonly frame?: { readonly duration?: number } | null | undefined
}

/** A film's place on the bar under its stage, always in seconds of the file. */
export function projectVideoTransport(
  materialId: string | null,
  video: KnownVideo | undefined,
  runtime: VideoRuntime | null,
): VideoTransport | null {
  if (materialId === null || !video) return null
  const settings = videoSettingsOf(video.material.settings)
  const start = Number(settings.trimStart) || 0
  const end = settings.trimEnd ?? video.frame?.duration ?? 0
  const range = { materialId, min: start, max: end, duration: end }
  if (runtime?.materialId !== materialId) return { ...range, position: start, playing: false }

  const { position, playing, duration, footage, trimPreview } = runtime
  const runtimes = { playing, runtimePosition: position }
  if (footage && !trimPreview) {
    const source = sourcePositionAtFootageTime(position, footage)
    const [min, max] = end > start ? [start, end] : [footage.sourceStart, footage.sourceEnd]
    return {
      ...range,
      ...runtimes,
      min,
      max,
      duration: max,
      position: source?.position ?? min,
      direction: source?.direction ?? 'forward',
      pingPong: true,
      runtimeDuration: duration || source?.duration || max - min,
    }
  }
  if (settings.pingPong && !trimPreview && end > start) {
    const length = end - start
    const passed = Math.max(0, position) % (2 * length)
    const isBack = passed > length
    return {
      ...range,
      ...runtimes,
      position: isBack ? end - (passed - length) : start + passed,
      direction: isBack ? 'reverse' : 'forward',
      pingPong: true,
      runtimeDuration: duration || 2 * length,
    }
  }
  const last = trimPreview ? duration : end || duration
  const first = trimPreview ? 0 : start
  return { ...range, ...runtimes, position, min: first, max: last, duration: last, runtimeDuration: duration || last }
}
