/** Runs tasks one after another in the order they were given; a task that fails holds up nobody. */
export function createSerialQueue() {
  let tail: Promise<unknown> = Promise.resolve()

  return Object.freeze({
    run<Result>(task: () => Promise<Result> | Result): Promise<Result> {
      const result = tail.then(task)
      tail = result.catch(() => {})
      return result
    },
    /** Settles when everything given so far has settled. Never fails. */
    async whenIdle(): Promise<void> {
      await tail
    },
    /** Settles when nothing is left, tasks given meanwhile included: for whoever closes. Never fails. */
    async whenEmpty(): Promise<void> {
      let last: Promise<unknown>
      do {
        last = tail
        await last
      } while (last !== tail)
    },
  })
}

export type SerialQueue = ReturnType<typeof createSerialQueue>
