import { rmSync } from 'node:fs'
import { isRecord, isText } from '#contracts/core/shape.ts'
import type { Channels, Page, Unsubscribe } from '../shell.ts'
import { findPageFile } from './find-page-file.ts'
import { FrameChannel } from './frame-messages.ts'

const reportFailure = (error: unknown) => console.error('[LYR2 FRAMES] The file of a page can not be used', error)

type Opened = (path: string) => void

/** The files through which pages and native code exchange pictures, each known by its page and its road. */
export function createPageFiles(channels: Pick<Channels, 'on'>) {
  const paths = new Map<string, string>()
  const listeners = new Map<string, Opened>()
  const keyOf = (page: Page, road: string) => `${page.id} ${road}`

  function forget(key: string): void {
    const path = paths.get(key)
    paths.delete(key)
    // Whoever has the file open keeps it; its memory goes with the last of them.
    if (path !== undefined) rmSync(path, { force: true })
  }

  async function arrive(page: Page, mark: string, road: string): Promise<void> {
    const path = await findPageFile(page.storageFolder(), mark).catch(() => undefined)
    if (path === undefined) return console.warn('[LYR2 FRAMES] The file of a page is missing', road)
    const key = keyOf(page, road)
    // A page that has loaded anew brings a new file.
    forget(key)
    paths.set(key, path)
    if (page.isDestroyed()) forget(key)
    else listeners.get(key)?.(path)
  }
  // One after another: of two files for the same road the later one counts, however long the search took.
  let arrivals = Promise.resolve()
  channels.on(FrameChannel.File, ({ page }, notice) => {
    if (!isRecord(notice)) return
    const { mark, road } = notice
    if (isText(mark) && isText(road)) arrivals = arrivals.then(() => arrive(page, mark, road)).catch(reportFailure)
  })

  /** Calls back with the file of that road, now or once it is there, and again when the page brings another one. */
  function follow(page: Page, road: string, opened: Opened): Unsubscribe {
    const key = keyOf(page, road)
    listeners.set(key, opened)
    const known = paths.get(key)
    if (known !== undefined) opened(known)
    const end = () => {
      if (listeners.get(key) !== opened) return
      listeners.delete(key)
      forget(key)
      silence()
    }
    const silence = page.on('destroyed', end)
    return end
  }

  return { follow }
}

export type PageFiles = ReturnType<typeof createPageFiles>
