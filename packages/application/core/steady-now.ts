/** Milliseconds since 1970 by a clock that never jumps, whatever becomes of the time of day. For whatever measures how long something takes. */
export const steadyNow = (): number => Math.round(performance.timeOrigin + performance.now())

/** Two readings of one instant never agree to the millisecond. */
const NOISE_MS = 20

/**
 * Answers by how much the time of day has jumped against the steady clock. Another process knows only the time of day: it gets
 * steady times moved by this.
 */
export function watchTimeOfDay(): () => number {
  let known = 0
  return () => {
    const jumped = Date.now() - steadyNow()
    if (Math.abs(jumped - known) > NOISE_MS) known = jumped
    return known
  }
}
