import { HURRY, MOST_OFF } from './file-sound.ts'

/** Each single time that is told of a picture says little, so many count together. */
const NEWS = 20
/** Seconds by which sound may still be beside its picture when it has come near enough. */
const LEAST_OFF = 0.005
/** So many seconds behind, sound jumps to its picture. */
const MOST_LAG = 0.08
/** Milliseconds between two jumps: each can be heard. */
const JUMP_PAUSE = 8_000
/** Seconds; however near the next news are, so much of it remains. */
const LOST = 1000

/** Keeps sound with a picture that has a clock of its own: it hurries or waits unheard, and jumps where that isn't enough. */
export function createPictureStep() {
  /** Seconds by which it has been behind its picture of late. */
  let lag = 0
  let rate = 1
  let jumpedAt = -Infinity

  return {
    /** Answers how fast sound has to go on that was so many seconds behind its picture just now. */
    follow(behind: number): number {
      // When the operator jumps, the picture is there first.
      lag += (Math.min(2 * MOST_LAG, Math.max(-2 * MOST_LAG, behind)) - lag) / NEWS
      rate = Math.abs(lag) > (rate === 1 ? MOST_OFF : LEAST_OFF) ? 1 + Math.sign(lag) * HURRY : 1
      return rate
    },
    /** Whoever is told so brings it to its picture. */
    hasToJump(): boolean {
      if (lag < MOST_LAG || performance.now() - jumpedAt < JUMP_PAUSE) return false
      lag = 0
      jumpedAt = performance.now()
      return true
    },
    /** It begins where its picture is. */
    begin: () => void (lag = 0),
    /** Its picture has gone on without it: it jumps there at the next news. */
    lose(): void {
      lag = LOST
      jumpedAt = -Infinity
    },
  }
}
