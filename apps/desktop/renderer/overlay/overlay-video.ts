import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { steadyNow } from '#application/core/steady-now.ts'
import { withinRound } from '../toolkit/within-round.ts'

type Clip = Pick<OverlayLayer, 'trimStart' | 'trimEnd' | 'duration' | 'loop' | 'startedAt' | 'effectRevision'>

/** What the range of a clip ends before, so that no picture after it is ever seen. */
const END_MARGIN = 0.015
const LAST_PICTURE = 0.02
/** Whatever takes longer is a jump. */
const LONGEST_PICTURE = 0.1

/** Each start and turn costs a picture some time. Behind or ahead by more than so many seconds, it runs so much faster or slower. */
const MOST_OFF = 0.03
const HURRY = 0.05
/** Seconds by which it is ahead before a turn, to be behind by less after it. */
const LEAD = 0.05
/** Seconds. Where a busy machine takes more from it, the next round begins later in the clip. */
const MOST_LAG = 0.1
/** What is further off is in step again within a second: many clips are hardly longer. */
const GREAT_HURRY = 0.25

interface Following {
  clip: Clip
  startKey: string
  /** By the page's own clock, which never jumps; 0 for never. */
  startedAt: number
  /** Seconds for which each picture stays; 0 until two were seen. */
  pictureLength: number
}

const followed = new WeakMap<HTMLVideoElement, Following>()

const clipEnd = ({ trimEnd, duration }: Clip): number => (trimEnd ?? duration) || Infinity

/** Where a clip has to be at a moment, since it was started for all pages at once. */
export function overlayVideoPosition(clip: Clip, now: number): number {
  const { trimStart, loop, startedAt } = clip
  const elapsed = startedAt > 0 ? Math.max(0, now - startedAt) / 1000 : 0
  const span = clipEnd(clip) - trimStart
  const isRound = loop && Number.isFinite(span) && span > 0
  return trimStart + (isRound ? elapsed % span : Math.min(elapsed, Math.max(0, span - LAST_PICTURE)))
}

const play = (video: HTMLVideoElement) => void video.play().catch(() => undefined)

/** Seconds by which a clip is behind. Its sound knows nothing of it: both keep to the time since it was shown. */
function lagOf({ clip, startedAt }: Following, position: number): number {
  if (startedAt <= 0) return 0
  const range = { start: clip.trimStart, end: clipEnd(clip) }
  const lag = range.start + (steadyNow() - startedAt) / 1000 - position
  if (!clip.loop) return lag
  return range.end > range.start && range.end < Infinity ? withinRound(lag + LEAD, range) : 0
}

function holdRange(video: HTMLVideoElement, following: Following, position = video.currentTime): void {
  const { clip } = following
  if (position < clipEnd(clip) - END_MARGIN) return
  if (!clip.loop) return video.pause()
  const lag = lagOf(following, position)
  video.currentTime = clip.trimStart + (lag > MOST_LAG ? lag : 0)
  play(video)
}

function keepInStep(video: HTMLVideoElement, following: Following, position: number): void {
  const lag = lagOf(following, position)
  // In a hurry the last picture of a range may be left out, and the first behind it be seen.
  const isLast = clipEnd(following.clip) - position < LONGEST_PICTURE
  // Each change of its speed costs pictures: one that plays once keeps to it until it is in step.
  if (!following.clip.loop && !isLast && (video.playbackRate - 1) * lag > 0) return
  const hurry = Math.abs(lag) > MOST_LAG ? GREAT_HURRY : HURRY
  const rate = Math.abs(lag) > MOST_OFF && !isLast ? 1 + Math.sign(lag) * hurry : 1
  if (video.playbackRate !== rate) video.playbackRate = rate
}

/**
 * The element's own notices come four times a second: too late to hide what lies behind the range. A picture is seen before it
 * is told of, so the range ends with its last one, not with the first behind it.
 */
function watchPictures(video: HTMLVideoElement, following: Following, former = 0): void {
  video.requestVideoFrameCallback((_, { mediaTime }) => {
    if (followed.get(video) !== following) return
    const length = mediaTime - former
    if (length > 0 && length < (following.pictureLength || LONGEST_PICTURE)) following.pictureLength = length
    // One that repeats by itself does so without a gap.
    if (!video.loop) holdRange(video, following, mediaTime + following.pictureLength)
    keepInStep(video, following, mediaTime)
    watchPictures(video, following, mediaTime)
  })
}

/** Lets the clip of an overlay run in step with all other pages that show it. */
export function followOverlayVideo(video: HTMLVideoElement, clip: Clip): void {
  video.loop = clip.loop && clip.trimStart === 0 && clip.trimEnd === null
  const startKey = String([clip.startedAt || clip.effectRevision, clip.trimStart, clip.trimEnd])
  const known = followed.get(video)
  if (known) known.clip = clip
  if (known?.startKey === startKey) return

  const following = known ?? { clip, startKey, startedAt: 0, pictureLength: 0 }
  following.startKey = startKey
  following.startedAt = clip.startedAt && clip.startedAt + steadyNow() - Date.now()
  if (!known) {
    followed.set(video, following)
    video.addEventListener('timeupdate', () => holdRange(video, following))
    watchPictures(video, following)
  }
  const start = () => {
    if (following.startKey !== startKey) return
    video.currentTime = overlayVideoPosition(following.clip, Date.now())
    play(video)
  }
  if (video.readyState >= video.HAVE_CURRENT_DATA) start()
  else video.addEventListener('loadeddata', start, { once: true })
}

/** Stops a clip that nobody sees. The next time it is followed it starts afresh. */
export function releaseOverlayVideo(video: HTMLVideoElement): void {
  const following = followed.get(video)
  if (following) following.startKey = ''
  video.pause()
}

/** Puts a clip that nobody sees where it begins: the next time it is shown, nothing else of it may flash up. */
export async function rewindOverlayVideo(video: HTMLVideoElement, { trimStart }: Pick<Clip, 'trimStart'>): Promise<void> {
  if (video.isConnected || (video.currentTime === trimStart && !video.seeking)) return
  const arrived = new Promise((resolve) => video.addEventListener('seeked', resolve, { once: true }))
  video.currentTime = trimStart
  await arrived
}
