import { createSerialQueue } from '#application/core/serial-queue.ts'

/** Carries out orders one after another. Only the newest counts: what was ordered before doesn't begin, or fails untold. */
export function createOrders(report: (error: unknown) => void) {
  const queue = createSerialQueue()
  let newest = 0
  let isOver = false

  return {
    give(order: (isCurrent: () => boolean) => Promise<unknown>): void {
      const own = ++newest
      const isCurrent = () => !isOver && own === newest
      const outcome = queue.run(() => (isCurrent() ? order(isCurrent) : undefined))
      outcome.catch((error: unknown) => isCurrent() && report(error))
    },
    /** Settles when nothing is carried out any more. */
    async end(): Promise<void> {
      isOver = true
      await queue.whenIdle()
    },
  }
}
