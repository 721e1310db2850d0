import type { ClipStatus, DecoderStart, DecoderStatus } from '#contracts/video/decoder-protocol.ts'
import { videoFrameRate } from '#domain/video/video-frame-rate.ts'

/** How far the length of the frames may differ from the length of the file, in seconds. */
const TOLERANCE = 0.001
/** Many films have a little more sound than pictures. */
export const USUAL_EXCESS = 0.1

/** What is asked of a decoder, as far as it decides how it repeats. */
type PlayedRange = Omit<DecoderStart, 'width' | 'height' | 'position' | 'sourceId' | 'receiver' | 'silent'>
type PlayedFile = Pick<PlayedRange, 'duration' | 'firstPicture' | 'frameCount' | 'frameRate'>

/** A file, or a part of it, that repeats as one continuous video, so that no loop ever shows a seam. */
export interface ContinuousTimeline {
  readonly input: string
  /** Seconds of the file between which it plays, and the length of one pass: some files have a little more than that. */
  readonly start: number
  readonly end: number
  readonly cycle: number
  /** Of the file as it was probed. */
  readonly duration: number
  /** Whether the file is exactly as long as its pictures. */
  readonly isExact: boolean
  readonly looping: boolean
  /** The pass in which it ends; null while it loops. */
  readonly stopCycle: number | null
}

function secondsPerPicture({ frameRate }: PlayedFile): number {
  const { numerator, denominator } = videoFrameRate(frameRate)
  return denominator / numerator
}

/** Seconds that the pictures last, where the file tells their number. */
const picturesOf = (range: PlayedFile): number =>
  range.frameCount !== null && Number.isInteger(range.frameCount) && range.frameCount > 0
    ? range.frameCount * secondsPerPicture(range)
    : Number.NaN

function timelineOf(
  { location, duration, clockStart = 0, loopProperties }: PlayedRange,
  { start = 0, end = duration, cycle, isExact = false }: Partial<ContinuousTimeline> & Pick<ContinuousTimeline, 'cycle'>,
): ContinuousTimeline {
  const input = `edl://!lyr_repeat;%${new TextEncoder().encode(location).length}%${location},${clockStart + start},${cycle}`
  const looping = isRepeated(loopProperties)
  return { input, start, end, cycle, duration, isExact, looping, stopCycle: looping ? null : 0 }
}

const isPartRepeated = (properties: PlayedRange['loopProperties']) => properties?.['ab-loop-count'] === 'inf'

export const isRepeated = (properties: PlayedRange['loopProperties']) =>
  properties?.['loop-file'] === 'inf' || isPartRepeated(properties)

const isPlainFile = ({ location, duration, trimPreview, settings }: PlayedRange) =>
  !trimPreview && !settings?.pingPong && location.startsWith('/') && Number.isFinite(duration) && duration > 0

const isWholeFile = (range: PlayedRange) => isPlainFile(range) && range.trimStart === 0 && range.trimEnd === range.duration

/** Nothing where only a part of the file plays, or where the file's frames and its length disagree. */
export function continuousTimelineOf(start: PlayedRange): ContinuousTimeline | null {
  const cycle = picturesOf(start)
  const isExact = Math.abs(cycle - start.duration) <= TOLERANCE
  return isWholeFile(start) && isExact && /\.(mp4|mov|m4v)$/i.test(start.location)
    ? timelineOf(start, { cycle, isExact: true })
    : null
}

/** When the last picture of a file is over. */
function lastOf(file: PlayedFile): number {
  const { duration, firstPicture = 0 } = file
  const pictures = firstPicture + picturesOf(file)
  return Math.abs(pictures - duration) <= USUAL_EXCESS ? pictures : duration
}

/** Seconds after which a whole file begins anew. */
export const secondsOfRound = (file: PlayedFile): number => lastOf(file) - (file.firstPicture ?? 0)

/**
 * For anything else that repeats: the player itself would stand still at every turn until pictures and sound have started anew.
 * What a file has in sound before its first picture and beyond its last one is left out.
 */
export function repeatedTimelineOf(range: PlayedRange): ContinuousTimeline | null {
  const { loopProperties, firstPicture = 0 } = range
  const last = lastOf(range)
  // A part that began exactly with a picture would, round after round, drift to the one after it.
  const justBefore = (picture: number) => Math.max(0, picture - secondsPerPicture(range) / 4)
  if (isPartRepeated(loopProperties)) {
    const from = Number(loopProperties?.['ab-loop-a'])
    const end = Math.min(Number(loopProperties?.['ab-loop-b']), last)
    return isPlainFile(range) && end > from ? timelineOf(range, { start: justBefore(from), end, cycle: end - from }) : null
  }
  return loopProperties?.['loop-file'] === 'inf' && isWholeFile(range)
    ? timelineOf(range, { start: justBefore(firstPicture), cycle: secondsOfRound(range) })
    : null
}

const playedOf = (status: DecoderStatus) => (Number.isFinite(status['time-pos']) ? Math.max(0, status['time-pos']) : 0)

export const cycleOf = (status: DecoderStatus, { cycle }: ContinuousTimeline) => Math.floor(playedOf(status) / cycle)

/** The decoder's status as if the file had been played once. */
export function clipStatusOf(status: DecoderStatus, timeline: ContinuousTimeline | null): ClipStatus {
  if (!timeline) return status
  const { start, end, cycle, duration, isExact, stopCycle } = timeline
  const current = cycleOf(status, timeline)
  const folded = start + playedOf(status) - current * cycle
  // At the very end the fold would lead back to the beginning.
  const isOver = stopCycle !== null && (status.eofReached || current > stopCycle)
  const position = isOver ? end : Math.min(Math.max(folded, start), end)
  return { ...status, 'time-pos': position, duration, ...(isExact && { continuousTimeline: true }) }
}
