import type { MediaClockSample } from '#contracts/media/encoded-packets.ts'

/**
 * The same instant as this page's own clock, `timeOrigin + now()`, has it. That one goes on from the time of day at which the
 * page was opened and never jumps; the time of day does, when the machine has slept or its clock is corrected. Here the two are
 * compared once, so nothing that happens to the time of day later moves what is stamped.
 */
export function pageClockSample({ tickUs, wallUs }: MediaClockSample): MediaClockSample {
  const correctionMs = Date.now() - (performance.timeOrigin + performance.now())
  return { tickUs, wallUs: wallUs - Math.round(correctionMs * 1000) }
}
