import type { ImageSource, PreparedImage } from '#ports/image/image-sources.ts'

export interface PrepareAheadOptions {
  readonly source: ImageSource
  /** How many are ready or on their way before they are asked for. */
  readonly ahead?: number
  /** Whoever asks later gets the file as it is by then. */
  readonly keptMs?: number
}

/** Many pictures that are asked for one after another are prepared side by side: each is ready when its turn comes. */
export function createPrepareAhead({ source, ahead = 3, keptMs = 5_000 }: PrepareAheadOptions) {
  let expected: readonly string[] = []
  const early = new Map<string, Promise<PreparedImage>>()
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Nothing more of what was expected will be asked for. */
  function forget(): void {
    clearTimeout(timer)
    expected = []
    for (const image of early.values()) image.then(({ dispose }) => dispose()).catch(() => undefined)
    early.clear()
  }

  function prepareNext(): void {
    clearTimeout(timer)
    while (early.size < ahead && expected.length > 0) {
      const [location = '', ...later] = expected
      expected = later
      if (early.has(location)) continue
      const image = source.prepare(location)
      // Whoever asks for it hears of it.
      image.catch(() => undefined)
      early.set(location, image)
    }
    if (early.size > 0) timer = setTimeout(forget, keptMs)
  }

  return Object.freeze({
    /** These will be asked for soon, in this order. */
    expect(locations: readonly string[]): void {
      expected = [...expected, ...locations]
      prepareNext()
    },
    async prepare(location: string): Promise<PreparedImage> {
      const image = early.get(location)
      if (!image) return source.prepare(location)
      early.delete(location)
      prepareNext()
      return image
    },
    forget,
  })
}

export type PrepareAhead = ReturnType<typeof createPrepareAhead>
