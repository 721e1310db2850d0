/** Between two looks, and how many of them make one value: single ones are always a little off. */
const LOOK_MS = 200
const LOOKS = 5
/** A graph that has just begun tells nonsense of its delay for a while. */
const FIRST_VALUES = 3
/** Milliseconds. Nothing else sets a device back so far. */
const LEAST = 12

/**
 * Tells whenever the device of a graph had nothing to play, and for how many milliseconds: its time stands still then. Answers how
 * to end it.
 */
export function noticeDryDevice(context: AudioContext, tell: (milliseconds: number) => void): () => void {
  const looks: number[] = []
  let values = 0
  let before = Infinity

  function look(): void {
    const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
    if (contextTime === 0 || context.state !== 'running') return
    looks.push(performanceTime - contextTime * 1000)
    if (looks.length < LOOKS) return
    const behind = looks.splice(0).toSorted((a, b) => a - b)[LOOKS >> 1] ?? 0
    const later = behind - before
    if (++values > FIRST_VALUES && later > LEAST) tell(later)
    before = behind
  }

  const timer = setInterval(look, LOOK_MS)
  return () => clearInterval(timer)
}
