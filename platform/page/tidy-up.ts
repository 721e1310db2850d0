const { gc } = globalThis as { gc?: (options: object) => Promise<void> }

/**
 * Makes the browser free what is of no more use. By itself it waits for long where a few small objects stand for much memory, as
 * pictures and sound do.
 */
export const tidyUp = (): void => void gc?.({ type: 'major', execution: 'async' })

const TIDY_EVERY_MS = 10_000

/** For a thread that goes through many small messages or accesses to files all evening: each leaves a little behind. */
export const keepTidy = (): void => void setInterval(tidyUp, TIDY_EVERY_MS)
