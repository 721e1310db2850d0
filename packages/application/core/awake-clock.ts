/** Milliseconds between two readings. After more than that this process has stood still itself. */
const LONGEST_PAUSE = 500

/**
 * Tells for how many milliseconds this process has been awake, by readings that follow each other closely while somebody is
 * waited for. A machine that slept gave nobody a chance to answer, and must not cost anybody his sound.
 */
export function createAwakeClock(now: () => number): () => number {
  let awake = 0
  let last = now()
  return () => {
    const time = now()
    awake += Math.min(LONGEST_PAUSE, time - last)
    last = time
    return awake
  }
}
