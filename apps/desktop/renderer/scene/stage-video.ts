import { ownField } from '#contracts/core/shape.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import { finiteOr } from '#domain/presentation/picture-transform.ts'
import type { StagePresentation } from './stage-presentation.ts'

/** What a film on a stage tells the page while it plays. */
export interface VideoClock {
  readonly surface: DirectionStage
  readonly materialId: string
  readonly position: number
  readonly playing: boolean
}

export const VIDEO_CLOCK = 'lyr-video-clock'

/** The last picture of a film comes a little before its end. */
const LAST_PICTURE = 0.02
const LARGEST_DRIFT = 0.15

const stageVideos = new WeakSet<HTMLVideoElement>()

/** A browser may refuse to play; there is nothing the studio could do about it. */
export async function playVideo(video: HTMLVideoElement): Promise<void> {
  await video.play().catch(() => undefined)
}

/** Without its source a video element gives its decoder back at once. */
export function unloadVideo(video: HTMLVideoElement): void {
  video.pause()
  video.srcObject = null
  video.removeAttribute('src')
  video.load()
}

export function startPosition(video: HTMLVideoElement, { position = 0 }: { readonly position?: number }): number {
  return video.duration > 0 ? Math.min(position, video.duration) : position
}

/** Brings a film to where it should be. A small drift is left alone: every jump can be seen. */
export function synchronizeVideo(
  video: HTMLVideoElement,
  state: { readonly position?: number; readonly playing?: boolean },
): void {
  const position = startPosition(video, state)
  if (Math.abs(video.currentTime - position) > LARGEST_DRIFT) video.currentTime = position
  if (state.playing) void playVideo(video)
  else video.pause()
}

function tellClock(video: HTMLVideoElement): void {
  const { videoSurface: surface, materialId } = video.dataset
  if (!surface) return
  const detail = { surface, materialId, position: video.currentTime, playing: !video.paused }
  video.ownerDocument.dispatchEvent(new CustomEvent(VIDEO_CLOCK, { detail }))
}

/** Ends a film where its material ends, which may be before the end of the file. */
function holdToTrim(video: HTMLVideoElement): void {
  const end = Number(video.dataset['trimEnd']) || video.duration
  if (video.loop || !(end > 0) || video.currentTime < end - LAST_PICTURE) return
  if (video.dataset['loop'] === 'true') {
    video.currentTime = Number(video.dataset['trimStart'])
    void playVideo(video)
  } else video.pause()
}

function follow(video: HTMLVideoElement): void {
  if (stageVideos.has(video)) return
  stageVideos.add(video)
  video.addEventListener('error', () =>
    console.error('[LYR2 VIDEO ELEMENT ERROR]', video.error?.code, video.error?.message, video.currentSrc),
  )
  video.addEventListener('timeupdate', () => {
    holdToTrim(video)
    tellClock(video)
  })
  for (const name of ['pause', 'play']) video.addEventListener(name, () => tellClock(video))
}

/** Plays a film on a stage as its material says: trimmed, looping, and heard only through the mixer. */
export function configureStageVideo(
  frame: HTMLElement,
  video: HTMLVideoElement,
  presentation: StagePresentation,
  materialId: string | null,
): void {
  const { settings, duration = 0, hasAudio } = presentation
  const trimStart = finiteOr(ownField(settings, 'trimStart'), 0)
  const trimEnd = finiteOr(ownField(settings, 'trimEnd'), duration)
  const loop = ownField(settings, 'loop') === true
  const surface: DirectionStage = frame.id === 'programFrame' ? 'program' : 'preview'
  Object.assign(video.dataset, { videoSurface: surface, materialId, trimStart, trimEnd, loop })
  video.loop = loop && trimStart === 0 && trimEnd >= (video.duration || duration) - LAST_PICTURE
  video.muted = surface !== 'program' || video.dataset['audioGraphBound'] !== 'true'
  video.volume = 1
  follow(video)
  if (surface === 'program') {
    const detail = { surface, materialId, element: video, settings, hasAudio }
    video.ownerDocument.dispatchEvent(new CustomEvent('lyr-program-video-audio', { detail }))
  }
}

/** Silences a film that something else takes the place of. */
export function releaseStageVideo(video: HTMLVideoElement): void {
  const { videoSurface, materialId } = video.dataset
  video.pause()
  if (videoSurface !== 'program') return
  video.ownerDocument.dispatchEvent(new CustomEvent('lyr-program-video-release', { detail: { materialId, element: video } }))
}
