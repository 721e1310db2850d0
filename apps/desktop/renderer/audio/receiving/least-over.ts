/** Milliseconds. Live sound of which so much too much lies in store for a moment only comes late: the oldest is left out. */
export const MOMENT = 100
export const MOST_PILED = 15

/** Tells the least there was in store, once for every so many frames played. In between it says 0. */
export function leastOver(frames: number) {
  let least = Infinity
  let seen = 0

  function reset(): void {
    ;[least, seen] = [Infinity, 0]
  }

  return {
    reset,
    of(store: number, length: number): number {
      least = Math.min(least, store)
      seen += length
      if (seen < frames) return 0
      const found = least
      reset()
      return found
    },
  }
}
