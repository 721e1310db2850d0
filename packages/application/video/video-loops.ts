import type { DecoderProperties } from '#contracts/video/decoder-protocol.ts'

export interface VideoRange {
  readonly loop: boolean
  /** Seconds. */
  readonly trimStart: number
  readonly trimEnd: number
  readonly duration: number
}

const FRAME = 0.001

const isWholeFileLoop = ({ loop, trimStart, trimEnd, duration }: VideoRange): boolean =>
  loop && trimStart === 0 && Number.isFinite(duration) && trimEnd >= duration - FRAME

/** What makes a decoder repeat: the whole file without a seam, or a part of it. */
export function loopProperties(range: VideoRange): DecoderProperties {
  const none = { 'ab-loop-a': 'no', 'ab-loop-b': 'no', 'ab-loop-count': '0' }
  if (!range.loop) return { 'loop-file': 'no', ...none }
  if (isWholeFileLoop(range)) return { 'loop-file': 'inf', ...none }
  // The player looks at the range only while it may repeat: the count comes first.
  return { 'loop-file': 'no', 'ab-loop-count': 'inf', 'ab-loop-a': range.trimStart, 'ab-loop-b': range.trimEnd }
}
