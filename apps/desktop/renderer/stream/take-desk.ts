import { hasGivenWay, type TroubleWords } from './trouble-words.ts'

export interface TakeDeskOptions {
  readonly button: HTMLButtonElement
  /** What the button says while nothing is taken. */
  readonly label: string
  /** Names the open project and, where there are several outputs, the one that is worked on. */
  readonly getSession: () => string
  readonly words: Pick<TroubleWords, 'takeBack'>
  readonly paint: () => void
  /** From a take on the keys may turn the pages of what is live. */
  readonly offerKeys: () => void
}

/** How TAKE goes with what the operator chooses: right after a choice it means that choice, though it is still on its way. */
export function createTakeDesk({ button, label, getSession, words, paint, offerKeys }: TakeDeskOptions) {
  /** Where a take is on its way: no other output waits for it, and no other project. */
  const taking = new Set<string>()
  let choices = 0
  let underWay = 0
  /** What was chosen last, if it is a source that only becomes a material, and where that is waited for. */
  let picked: { readonly session: string; readonly added: Promise<unknown> } | undefined

  async function onItsWay<Answer>(choice: Promise<Answer>): Promise<Answer> {
    underWay += 1
    paint()
    try {
      return await choice
    } finally {
      underWay -= 1
      paint()
    }
  }

  function begin(added?: Promise<unknown>): number {
    picked = added && { session: getSession(), added }
    words.takeBack()
    return (choices += 1)
  }

  async function untilShown<Answer>(own: number, choice: Promise<Answer>): Promise<Answer | undefined> {
    try {
      return await onItsWay(choice)
    } catch (error) {
      if (own === choices && !hasGivenWay(error)) throw error
      return undefined
    }
  }

  return {
    /** Rises with everything that is chosen for Preview. */
    choices: () => choices,

    /** Answers nothing when the choice gave way to the operator's next one. */
    choose: <Answer>(choice: Promise<Answer>): Promise<Answer | undefined> => untilShown(begin(), choice),

    /** The same for a source, which can be assigned only once it is a material. A take right after the pick waits for that. */
    async pick<Added, Answer>(adding: Promise<Added>, assign: (added: Added) => Promise<Answer>): Promise<Answer | undefined> {
      const added = onItsWay(adding)
      const own = begin(added)
      try {
        return await untilShown(own, assign(await added))
      } finally {
        if (picked?.added === added) picked = undefined
      }
    },

    /** Whatever is chosen is on its way to the scene before the take. Answers whether the operator sees it live now. */
    async take(send: () => Promise<unknown>): Promise<boolean> {
      const session = getSession()
      if (taking.has(session)) return false
      taking.add(session)
      paint()
      try {
        if (picked?.session === session) await picked.added
        if (session !== getSession()) return false
        await send()
        if (session !== getSession()) return false
        offerKeys()
        return true
      } finally {
        taking.delete(session)
        paint()
      }
    },

    paintButton(hasNothingToTake: boolean): void {
      const isTaking = taking.has(getSession())
      button.textContent = isTaking ? 'Подготовка…' : label
      button.disabled = isTaking || (hasNothingToTake && underWay === 0)
    },
  }
}

export type TakeDesk = ReturnType<typeof createTakeDesk>
