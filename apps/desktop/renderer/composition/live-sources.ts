import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'

export interface LiveSourcesOptions {
  readonly listSources: () => Promise<readonly CaptureSourceEntry[]>
  readonly onChange: () => void
  readonly onError: (error: unknown) => void
  readonly signal: AbortSignal
}

/** The cameras, screens and windows that are connected, as they were when somebody looked last. */
export function createLiveSources({ listSources, onChange, onError, signal }: LiveSourcesOptions) {
  let sources: readonly CaptureSourceEntry[] = []
  let refreshes = 0
  let isRefreshing = false

  async function refresh(): Promise<void> {
    const own = (refreshes += 1)
    const isLatest = () => own === refreshes && !signal.aborted
    isRefreshing = true
    onChange()
    try {
      const found = await listSources()
      if (isLatest()) sources = [...new Map(found.filter(({ id }) => id).map((source) => [source.id, source])).values()]
    } catch (error) {
      if (isLatest()) onError(error)
    } finally {
      if (isLatest()) {
        isRefreshing = false
        onChange()
      }
    }
  }

  return Object.freeze({ all: () => sources, refresh, isRefreshing: () => isRefreshing })
}
