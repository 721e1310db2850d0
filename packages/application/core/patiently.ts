import { isFileSilence } from '#contracts/material/file-silence.ts'

/** For what the operator rather waits for than goes without: asks again when a silent place is heard in time. */
export async function patiently<Answer>(ask: () => Promise<Answer>, limitMs = 10_000): Promise<Answer> {
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      // Counted from the beginning of the silence: what is asked later does not wait once more.
      if (!isFileSilence(error) || !(await settlesWithin(error.heard, error.since + limitMs - performance.now()))) throw error
    }
  }
}

export async function settlesWithin(work: Promise<unknown>, ms: number): Promise<boolean> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<false>((resolve) => {
    timer = setTimeout(resolve, ms, false)
  })
  try {
    return await Promise.race([work.then(() => true), limit])
  } finally {
    clearTimeout(timer)
  }
}
