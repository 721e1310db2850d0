type Work = Promise<unknown>

/**
 * Decides which commands of the sampler wait for which. What concerns one pad happens one after another, other pads don't wait
 * for it; and whoever stops pads overtakes what was to play there.
 */
export function createPadPressOrder() {
  const pads = new Map<string, { readonly bankId: string; readonly work: Work }>()
  const clears = new Map<string, Work>()
  let stopAll: Work | undefined
  let editor: Work | undefined
  const running = new Set<Work>()
  /** Counts what was last wanted of each pad. */
  const intents = new Map<string, number>()

  const raise = (key: string) => intents.set(key, (intents.get(key) ?? 0) + 1)

  function after<Result>(earlier: readonly (Work | undefined)[], run: () => Promise<Result>): Promise<Result> {
    const work = Promise.allSettled(earlier.filter((work) => work !== undefined)).then(run)
    const end = () => void running.delete(work)
    running.add(work)
    work.then(end, end)
    return work
  }

  const padsOf = (bankId: string) => [...pads].filter(([, entry]) => entry.bankId === bankId)

  return {
    /** A trigger learns whether it is still wanted when it is about to sound. */
    pad<Result>(
      { key, bankId, isIntent }: { readonly key: string; readonly bankId: string; readonly isIntent: boolean },
      run: (isWanted: () => boolean) => Promise<Result>,
    ): Promise<Result> {
      if (isIntent) raise(key)
      const intent = intents.get(key)
      const work = after([pads.get(key)?.work, clears.get(bankId), stopAll], () => run(() => intents.get(key) === intent))
      const entry = { bankId, work }
      pads.set(key, entry)
      const end = () => {
        if (pads.get(key) === entry) pads.delete(key)
      }
      work.then(end, end)
      return work
    },
    clear<Result>(bankId: string, run: () => Promise<Result>): Promise<Result> {
      const own = padsOf(bankId)
      for (const [key] of own) raise(key)
      const work = after([...own.map(([, entry]) => entry.work), clears.get(bankId), stopAll], run)
      clears.set(bankId, work)
      return work
    },
    stopAll<Result>(keys: readonly string[], run: () => Promise<Result>): Promise<Result> {
      for (const key of new Set([...keys, ...pads.keys()])) raise(key)
      const work = after([...[...pads.values()].map((entry) => entry.work), ...clears.values(), stopAll, editor], run)
      stopAll = work
      return work
    },
    editor<Result>(run: () => Promise<Result>): Promise<Result> {
      const work = after([editor], run)
      editor = work
      return work
    },
    /** For what touches no pad that is there. */
    free: <Result>(run: () => Promise<Result>): Promise<Result> => after([], run),
    isBusy: (key: string): boolean => pads.has(key),
    async whenIdle(): Promise<void> {
      while (running.size > 0) await Promise.allSettled(running)
    },
  }
}
