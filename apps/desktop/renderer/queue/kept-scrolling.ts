import type { ShowQueue, ShowQueueStep } from '#contracts/queue/show-queue.ts'

const middleOf = (part: Element) => part.getBoundingClientRect().top + part.clientHeight / 2
const isInSight = (row: Element, list: Element) => Math.abs(middleOf(row) - middleOf(list)) < list.clientHeight / 2

/** Leaves the lists where the operator has scrolled them when they are drawn anew, but brings the next step on air into sight. */
export function createKeptScrolling(pane: HTMLElement) {
  /** The step that ran and the one that was chosen when the steps were drawn last. */
  let running: string | undefined
  let chosen: string | undefined
  let shown: string | undefined

  /** While a queue goes on by itself, the operator may have scrolled away to read what comes later. */
  function isFollowed(): boolean {
    const row = pane.querySelector('.is-running')
    return running === undefined || !row?.parentElement || isInSight(row, row.parentElement)
  }

  /** Nobody can scroll in the middle of a show, nor for each step that he adds. */
  function bringIntoSight(list: Element, queue: ShowQueue | undefined, step: ShowQueueStep | undefined, follows: boolean): void {
    // Another queue begins with its first step, wherever the one before was scrolled to.
    if (queue?.id !== shown) list.scrollTop = 0
    shown = queue?.id
    const row = list.querySelector<HTMLElement>('.is-running')
    const id = row?.dataset['stepId']
    if (row && follows && id !== running) list.scrollTop += middleOf(row) - middleOf(list)
    else if (step && step.id !== chosen && step === queue?.steps.at(-1)) list.scrollTop = list.scrollHeight
    running = id
    chosen = step?.id
  }

  return Object.freeze({
    /** Whoever goes on by hand wants to see where he is, however far he has scrolled. */
    expectNext: () => void (running = undefined),
    /** Asked before the drawing; the answer scrolls the new lists after it. */
    keep() {
      const follows = isFollowed()
      const scrolled = [...pane.querySelectorAll('.module-body > *')].map(({ scrollTop }) => scrollTop)
      return (steps: Element, queue: ShowQueue | undefined, step: ShowQueueStep | undefined): void => {
        for (const [index, part] of [...pane.querySelectorAll('.module-body > *')].entries())
          part.scrollTop = scrolled[index] ?? 0
        bringIntoSight(steps, queue, step, follows)
      }
    },
  })
}
