import { toNumber } from '#contracts/core/to-number.ts'
import type { FootageDescriptor } from '#contracts/video/footage-descriptor.ts'

export type FootageDirection = 'forward' | 'reverse'

export interface FootageClock {
  /** Seconds per frame. */
  readonly step: number
  readonly frames: number
  readonly cycle: number
  /** Seconds of one cycle, there and back. */
  readonly duration: number
  /** Source seconds of the first and the last forward frame. */
  readonly start: number
  readonly last: number
}

type MaybeDescriptor = Partial<FootageDescriptor> | null | undefined

const isFrameCount = (value: unknown): value is number => Number.isInteger(value) && toNumber(value) >= 1

function finite(value: unknown): number {
  const number = toNumber(value)
  return Number.isFinite(number) ? number : 0
}

/** Nothing when the descriptor cannot be played by. */
export function footageClock(descriptor: MaybeDescriptor): FootageClock | null {
  const { frameRate, forwardFrameCount: frames, cycleFrameCount: cycle, sourceStart } = descriptor ?? {}
  const step = Number(frameRate?.denominator) / Number(frameRate?.numerator)
  const isRate = Number.isFinite(step) && step > 0 && Number(frameRate?.numerator) > 0
  if (!isRate || !isFrameCount(frames) || !isFrameCount(cycle)) return null
  const start = finite(sourceStart)
  return { step, frames, cycle, duration: cycle * step, start, last: start + (frames - 1) * step }
}

/** Where in the source a decoder stands that reports the proxy's own time. */
export function sourcePositionAtFootageTime(
  time: unknown,
  descriptor: MaybeDescriptor,
): { position: number; direction: FootageDirection; duration: number } | null {
  const clock = footageClock(descriptor)
  if (!clock) return null
  const { step, frames, cycle, duration, start } = clock
  const frame = (Math.max(0, finite(time)) / step) % cycle
  const direction = frame > frames - 1 ? 'reverse' : 'forward'
  const offset = direction === 'reverse' ? cycle - frame : frame
  return { position: start + offset * step, direction, duration }
}

/** The proxy's time that shows a source position while playing in the given direction. */
export function footageTimeAtSourcePosition(
  position: unknown,
  descriptor: MaybeDescriptor,
  direction: FootageDirection = 'forward',
): number | null {
  const clock = footageClock(descriptor)
  if (!clock) return null
  const offset = Math.min(Math.max(0, finite(position) - clock.start), clock.last - clock.start)
  return direction === 'reverse' && offset > 0 ? clock.duration - offset : offset
}
