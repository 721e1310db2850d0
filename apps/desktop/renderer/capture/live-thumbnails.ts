import type { CaptureThumbnailSource } from '../material/capture-thumbnail-reader.ts'

export interface ThumbnailPicture {
  readonly url: string
  /** It costs little to look again soon. */
  readonly near: boolean
}

export interface LiveThumbnailsOptions {
  readonly isHidden: () => boolean
  readonly read: (source: CaptureThumbnailSource, isCurrent: () => boolean) => Promise<ThumbnailPicture>
  /** Nobody sees the source any more. */
  readonly onIdle: (source: CaptureThumbnailSource) => void
  readonly now?: () => number
}

interface Entry {
  source: CaptureThumbnailSource
  readonly listeners: Set<(url: string) => void>
  due: number
  url: string
}

const TICK_MS = 250
const NEAR_MS = 500
const FAR_MS = 2000
const NOTHING_MS = 5000

function keyOf({ id, kind, browserSlot, browserUrl }: CaptureThumbnailSource): string {
  return kind === 'browser' && browserSlot ? JSON.stringify([kind, browserSlot, browserUrl]) : JSON.stringify([kind, id])
}

/** Looks at one visible source after another, so that twenty of them cost hardly more than one. */
export function createLiveThumbnails({ isHidden, read, onIdle, now = () => performance.now() }: LiveThumbnailsOptions) {
  const entries = new Map<string, Entry>()
  let timer: ReturnType<typeof setInterval> | undefined
  let isWorking = false
  let lastKey = ''
  let closed = false

  /** The first whose time has come, beginning after the one that was served last. */
  function nextDue(): readonly [string, Entry] | undefined {
    const all = [...entries]
    const start = all.findIndex(([key]) => key === lastKey) + 1
    return [...all.slice(start), ...all.slice(0, start)].find(([, { due }]) => due <= now())
  }

  async function serve(key: string, entry: Entry): Promise<void> {
    const isCurrent = () => !closed && entries.get(key) === entry
    const { url, near } = await read(entry.source, isCurrent).catch(() => ({ url: '', near: false }))
    if (!isCurrent()) return
    entry.due = now() + (url === '' ? NOTHING_MS : near ? NEAR_MS : FAR_MS)
    if (url === '' || url === entry.url) return
    entry.url = url
    for (const listener of [...entry.listeners]) listener(url)
  }

  async function tick(): Promise<void> {
    if (closed || isWorking || isHidden()) return
    const next = nextDue()
    if (!next) return
    isWorking = true
    lastKey = next[0]
    try {
      await serve(...next)
    } finally {
      isWorking = false
    }
  }

  function stopIfIdle(): void {
    if (entries.size > 0) return
    clearInterval(timer)
    timer = undefined
  }

  return Object.freeze({
    subscribe(source: CaptureThumbnailSource, listener: (url: string) => void): () => void {
      const key = keyOf(source)
      const entry: Entry = entries.get(key) ?? { source, listeners: new Set(), due: 0, url: '' }
      entries.set(key, entry)
      if (source.materialId !== undefined) entry.source = { ...entry.source, ...source }
      entry.listeners.add(listener)
      if (entry.url !== '') listener(entry.url)
      if (timer === undefined) {
        timer = setInterval(() => void tick(), TICK_MS)
        void tick()
      }
      return () => {
        if (!entry.listeners.delete(listener) || entry.listeners.size > 0 || entries.get(key) !== entry) return
        entries.delete(key)
        onIdle(entry.source)
        stopIfIdle()
      }
    },
    dispose(): void {
      closed = true
      entries.clear()
      stopIfIdle()
    },
  })
}
