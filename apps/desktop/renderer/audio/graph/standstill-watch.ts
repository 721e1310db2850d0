/** Milliseconds. Nothing else holds a graph up for so long. */
const LATE = 12
/** Milliseconds by which a standstill that the graph made up for is forgotten with each block: some 40 in a second. */
const FORGOTTEN = 0.1

/**
 * Asked with each block that a graph computes, and given the time of the machine and that of the graph in milliseconds, answers for
 * how long the graph stood still before it. It computes in bursts, so its time runs ahead and then waits.
 */
export function createStandstillWatch() {
  let most: number | undefined
  return (now: number, graphTime: number): number => {
    const behind = now - graphTime
    const before = most ?? behind
    most = Math.max(behind, before - FORGOTTEN)
    return behind - before > LATE ? behind - before : 0
  }
}
