const { gc } = globalThis as { gc?: (options: object) => Promise<void> }

/**
 * Makes the browser free what is of no more use. By itself it waits for long where a few small objects stand for much memory, as
 * pictures and sound do.
 */
export const tidyUp = (): void => void gc?.({ type: 'major', execution: 'async' })
