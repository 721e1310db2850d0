/** Calls again and again at the pace that is wanted now, and not at all while nobody wants anything. */
export function createBeat(call: () => void) {
  let pace = 0
  let timer: NodeJS.Timeout | undefined
  return Object.freeze({
    isRunning: (): boolean => pace > 0,
    /** Milliseconds between two calls; 0 rests. */
    keep(wanted: number): void {
      if (wanted === pace) return
      pace = wanted
      clearInterval(timer)
      if (pace > 0) timer = setInterval(call, pace)
    },
  })
}
