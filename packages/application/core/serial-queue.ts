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
  })
}

export type SerialQueue = ReturnType<typeof createSerialQueue>
