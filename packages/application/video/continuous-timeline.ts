import type { ClipStatus, DecoderStart, DecoderStatus } from '#contracts/video/decoder-protocol.ts'

/** How far the length of the frames may differ from the length of the file, in seconds. */
const TOLERANCE = 0.001
/** Many films have a little more sound than pictures. */
const USUAL_EXCESS = 0.1

/** What is asked of a decoder, as far as it decides how it repeats. */
type PlayedRange = Omit<DecoderStart, 'width' | 'height' | 'position' | 'sourceId' | 'receiver' | 'silent'>

/** A whole file that repeats as one continuous video, so that no loop ever shows a seam. */
export interface ContinuousTimeline {
  readonly input: string
  /** Length of one pass, and of the file as it was probed. */
  readonly cycle: number
  readonly duration: number
  /** Whether the file is exactly as long as its pictures. */
  readonly isExact: boolean
  readonly looping: boolean
  /** The pass in which it ends; null while it loops. */
  readonly stopCycle: number | null
}

/** Seconds that the pictures last, where the file tells their number. */
function picturesOf({ frameCount, frameRate }: PlayedRange): number {
  const [numerator = Number.NaN, denominator = 1] = String(frameRate).split('/').map(Number)
  return frameCount !== null && Number.isInteger(frameCount) && frameCount > 0
    ? frameCount / (numerator / denominator)
    : Number.NaN
}

function timelineOf({ location, duration, loopProperties }: PlayedRange, cycle: number, isExact: boolean): ContinuousTimeline {
  const looping = loopProperties?.['loop-file'] === 'inf'
  const input = `edl://!lyr_repeat;%${new TextEncoder().encode(location).length}%${location},0,${cycle}`
  return { input, cycle, duration, isExact, looping, stopCycle: looping ? null : 0 }
}

function isWholeFile({ location, duration, trimStart, trimEnd, trimPreview, settings }: PlayedRange): boolean {
  if (trimPreview || settings?.pingPong || trimStart !== 0 || trimEnd !== duration) return false
  return location.startsWith('/') && Number.isFinite(duration) && duration > 0
}

/** Nothing where only a part of the file plays, or where the file's frames and its length disagree. */
export function continuousTimelineOf(start: PlayedRange): ContinuousTimeline | null {
  const cycle = picturesOf(start)
  const isExact = Math.abs(cycle - start.duration) <= TOLERANCE
  return isWholeFile(start) && isExact && /\.(mp4|mov|m4v)$/i.test(start.location) ? timelineOf(start, cycle, true) : null
}

/**
 * For any other file that repeats as a whole: the player itself would stand still at every turn until the sound has started
 * anew. What a file has in sound beyond its last picture is left out.
 */
export function repeatedTimelineOf(start: PlayedRange): ContinuousTimeline | null {
  if (!isWholeFile(start) || start.loopProperties?.['loop-file'] !== 'inf') return null
  const cycle = picturesOf(start)
  return timelineOf(start, Math.abs(cycle - start.duration) <= USUAL_EXCESS ? cycle : start.duration, false)
}

const playedOf = (status: DecoderStatus) => (Number.isFinite(status['time-pos']) ? Math.max(0, status['time-pos']) : 0)

export const cycleOf = (status: DecoderStatus, { cycle }: ContinuousTimeline) => Math.floor(playedOf(status) / cycle)

/** The decoder's status as if the file had been played once. */
export function clipStatusOf(status: DecoderStatus, timeline: ContinuousTimeline | null): ClipStatus {
  if (!timeline) return status
  const { cycle, duration, looping, isExact } = timeline
  const folded = playedOf(status) - cycleOf(status, timeline) * cycle
  // At the very end the fold would lead back to the beginning.
  const position = !looping && status.eofReached ? duration : Math.min(Math.max(folded, 0), duration)
  return { ...status, 'time-pos': position, duration, ...(isExact && { continuousTimeline: true }) }
}
