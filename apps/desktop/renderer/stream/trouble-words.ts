import { SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { followCaptureProblems, problemOnStage } from '../capture/capture-problems.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'

export interface TroubleWordsOptions {
  readonly document: Document
  readonly signal: AbortSignal
  readonly stages: readonly HTMLElement[]
  /** Names the open project and, where there are several outputs, the one that is worked on. */
  readonly getSession: () => string
  /** Shows the words, or that there are none any more. */
  readonly paint: () => void
  readonly onError: (error: unknown) => void
}

/** Whether something ended because the operator pressed something else meanwhile. */
export const hasGivenWay = (error: unknown): boolean => failureCode(error) === SCENE_SUPERSEDED

/** What is said of a press that failed for a source. Once one is back it may be true no longer. */
const SOURCE_AWAY = userFacingError('CAPTURE_SOURCE_UNAVAILABLE')

/** What went wrong is said beside the stages of a workspace until the operator presses something there. */
export function createTroubleWords({ document, signal, stages, getSession, paint, onError }: TroubleWordsOptions) {
  let text = ''
  /** What the words are about, where news of it can make them untrue. */
  let subject: string | undefined

  const problems = followCaptureProblems(document, signal, ({ problem }) => {
    if (problem === '' && text.endsWith(SOURCE_AWAY)) text = ''
    paint()
  })

  function takeBack(): void {
    text = ''
    paint()
  }
  // Why a page did not come to a stage is known to whoever turns on there.
  for (const stage of stages) stage.addEventListener('click', takeBack, { signal })

  function say(error: unknown, about?: string): void {
    if (signal.aborted) return
    text = userFacingError(error)
    subject = about
    paint()
    onError(error)
  }

  /** What a press does may fail at once or later. It is told only where the operator asked: elsewhere it would be untrue. */
  function run(act: () => unknown): void {
    const session = getSession()
    void (async () => act())().catch((error: unknown) => {
      // What gave way to his next press is no trouble.
      if (hasGivenWay(error)) return
      if (session === getSession()) say(error)
      else onError(error)
    })
  }

  function press(act: () => unknown): void {
    takeBack()
    run(act)
  }

  return {
    text: () => text,
    /** What is wrong with what a stage shows: the last picture of a lost source looks like any other. */
    problemOn: (shown: Parameters<typeof problemOnStage>[2]) => problemOnStage(document, problems, shown),
    say,
    takeBack,
    /** Takes the words back if they are about this. */
    settle(about: string): void {
      if (subject === about) takeBack()
    },
    run,
    press,
    onPress: (button: HTMLElement, act: () => unknown) => button.addEventListener('click', () => press(act), { signal }),
  }
}

export type TroubleWords = ReturnType<typeof createTroubleWords>
