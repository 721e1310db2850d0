/** A picture kept in reserve for so many beats of the screen was not needed. */
const LONGEST_RESERVE = 120

/**
 * Which picture to show at a beat of the screen: answers how many to go on, of those that wait. The screen's pace and the
 * pictures' own drift past each other; when they meet, two pictures come between two beats and then none. So the newest is kept
 * for the beat without one. When that beat doesn't come, the reserve is given up, since it makes everything late.
 */
export function createSteadyPace(): (waiting: number) => number {
  let reserved = 0
  return (waiting) => {
    reserved = waiting > 1 ? reserved + 1 : 0
    return reserved > 0 && reserved < LONGEST_RESERVE ? waiting - 1 : waiting
  }
}
