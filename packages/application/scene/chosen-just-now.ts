import { settlesWithin } from '../core/patiently.ts'
import { sceneError } from './scene-failure.ts'
import { superseded } from './scene-transactions.ts'

/** Later the operator has seen that his choice isn't there yet, and means what he sees. */
const JUST_NOW_MS = 2000
/** Later nobody expects any more that the program changes by itself. */
const LONGEST_WAIT_MS = 20_000

/** A press on TAKE right after one on a card means that card, though it is still on its way to Preview. */
export function createChosenJustNow() {
  let arrival: Promise<unknown> | undefined
  /** Whether a take still means that card. */
  let isMeant = () => true
  let giveWay: (error: unknown) => void = () => {}

  function forgetAll(): void {
    giveWay(superseded())
    arrival = undefined
  }

  /** `comesAnew`: whether Preview shows the material as it was before. As long as it does, that is what a take means. */
  function choose<Result>(
    assignment: Promise<Result>,
    { isAutomatic = false, comesAnew = (): boolean => false } = {},
  ): Promise<Result> {
    forgetAll()
    if (isAutomatic) return assignment
    const replaced = new Promise<never>((_resolve, reject) => (giveWay = reject))
    const own = Promise.race([assignment, replaced])
    const forget = () => {
      clearTimeout(timer)
      if (arrival === own) arrival = undefined
    }
    const isSeen = comesAnew()
    const timer = isSeen ? undefined : setTimeout(forget, JUST_NOW_MS)
    // Whoever presses TAKE after a card that could not come at once still means it, not what has been on Preview before.
    own.then(forget, isSeen ? forget : () => undefined)
    arrival = own
    isMeant = isSeen ? comesAnew : () => true
    return assignment
  }

  async function wait(awaited: Promise<unknown>): Promise<void> {
    if (!(await settlesWithin(awaited, LONGEST_WAIT_MS)))
      throw sceneError('SCENE_SOURCE_NOT_READY', 'Источник материала ещё не готов.')
  }

  return Object.freeze({
    choose,
    forgetAll,
    /** Nothing when there is nothing to wait for. Fails when the card does or takes too long, and when another one is pressed. */
    arrival: () => (arrival && isMeant() ? wait(arrival) : undefined),
  })
}
