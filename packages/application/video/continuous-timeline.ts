import type { ClipStatus, DecoderStart, DecoderStatus } from '#contracts/video/decoder-protocol.ts'

/** How far the length of the frames may differ from the length of the file, in seconds. */
const TOLERANCE = 0.001

/** A whole file that repeats as one continuous video, so that no loop ever shows a seam. */
export interface ContinuousTimeline {
  readonly input: string
  /** Length of one pass, and of the file as it was probed. */
  readonly cycle: number
  readonly duration: number
  readonly looping: boolean
  /** The pass in which it ends; null while it loops. */
  readonly stopCycle: number | null
}

/** Nothing where only a part of the file plays, or where the file's frames and its length disagree. */
export function continuousTimelineOf(start: DecoderStart): ContinuousTimeline | null {
  const { location, duration, frameCount, frameRate, trimStart, trimEnd } = start
  if (start.trimPreview || start.settings?.pingPong || trimStart !== 0 || trimEnd !== duration) return null
  if (!/^\/.*\.(mp4|mov|m4v)$/is.test(location)) return null
  if (!(Number.isFinite(duration) && duration > 0 && frameCount !== null && Number.isInteger(frameCount) && frameCount > 0))
    return null
  const [numerator = Number.NaN, denominator = 1] = String(frameRate).split('/').map(Number)
  const cycle = frameCount / (numerator / denominator)
  if (!Number.isFinite(cycle) || Math.abs(cycle - duration) > TOLERANCE) return null
  const looping = start.loopProperties?.['loop-file'] === 'inf'
  const input = `edl://!lyr_repeat;%${new TextEncoder().encode(location).length}%${location},0,${cycle}`
  return { input, cycle, duration, looping, stopCycle: looping ? null : 0 }
}

const playedOf = (status: DecoderStatus) => (Number.isFinite(status['time-pos']) ? Math.max(0, status['time-pos']) : 0)

export const cycleOf = (status: DecoderStatus, { cycle }: ContinuousTimeline) => Math.floor(playedOf(status) / cycle)

/** The decoder's status as if the file had been played once. */
export function clipStatusOf(status: DecoderStatus, timeline: ContinuousTimeline | null): ClipStatus {
  if (!timeline) return status
  const { cycle, duration, looping } = timeline
  const folded = playedOf(status) - cycleOf(status, timeline) * cycle
  // At the very end the fold would lead back to the beginning.
  const position = !looping && status.eofReached ? duration : Math.min(Math.max(folded, 0), duration)
  return { ...status, 'time-pos': position, duration, continuousTimeline: true }
}
