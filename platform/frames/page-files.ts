import { renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { isRecord, isText } from '#contracts/core/shape.ts'
import type { Channels, Page, Unsubscribe } from '../shell.ts'
import { findPageFile } from './find-page-file.ts'
import { FrameChannel } from './frame-messages.ts'

const reportFailure = (error: unknown) => console.error('[LYR2 FRAMES] The file of a page can not be used', error)

type Opened = (path: string) => void

/** So long after somebody was done with a file its page has let go of it, too. */
const LET_GO_MS = 10_000

/**
 * Takes a page's file out of the browser's sight. The browser counts it until the page lets go of it, and looks then how large it has
 * become. Were it missing it would be counted for good, so an empty one lies in its place until then.
 */
function takeAway(place: string) {
  const path = `${place}.taken`
  renameSync(place, path)
  writeFileSync(place, '')
  const { mtimeMs } = statSync(place)

  /** A browser that was started anew begins to count its files anew, and may have one there by now. */
  function leavePlace(): void {
    if (statSync(place, { throwIfNoEntry: false })?.mtimeMs === mtimeMs) rmSync(place, { force: true })
  }
  return {
    path,
    /** Whoever has it open keeps it; its memory goes with the last of them. */
    remove(): void {
      rmSync(path, { force: true })
      setTimeout(leavePlace, LET_GO_MS).unref()
    },
  }
}

/** The files through which pages and native code exchange pictures, each known by its page and its road. */
export function createPageFiles(channels: Pick<Channels, 'on'>) {
  const taken = new Map<string, ReturnType<typeof takeAway>>()
  const listeners = new Map<string, Opened>()
  const keyOf = (page: Page, road: string) => `${page.id} ${road}`

  function forget(key: string): void {
    taken.get(key)?.remove()
    taken.delete(key)
  }

  async function arrive(page: Page, mark: string, road: string): Promise<void> {
    const place = await findPageFile(page.storageFolder(), mark).catch(() => undefined)
    if (place === undefined) return console.warn('[LYR2 FRAMES] The file of a page is missing', road)
    const key = keyOf(page, road)
    // A page that has loaded anew brings a new file.
    forget(key)
    const file = takeAway(place)
    taken.set(key, file)
    if (page.isDestroyed()) forget(key)
    else listeners.get(key)?.(file.path)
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
    const known = taken.get(key)
    if (known) opened(known.path)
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
