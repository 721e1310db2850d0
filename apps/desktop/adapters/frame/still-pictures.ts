import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { lookAt } from '#adapters/files/media-files.ts'
import type { PixelOrder } from '#adapters/image/write-pixels.ts'
import { createOnce } from '#application/core/once.ts'
import { runFolder } from '#native/load-component.ts'
import type { OutputView, Still } from '#native/output-view/index.ts'
import type { PictureReader } from './picture-reader.ts'

export interface StillPicturesOptions {
  readonly reader: Pick<PictureReader, 'read'>
  readonly view: Pick<OutputView, 'createStill'>
}

export type StillWish = Omit<PixelOrder, 'target'>

export interface StillPicture {
  readonly provider: FrameProviderHandle
  close(): Promise<void>
}

interface Entry {
  readonly still: Promise<Still>
  users: number
}

/** So many pictures that nobody shows any more stay for the way back. */
const SPARE = 4

/** Pictures out of files, where the cores can read them. No page is needed to show them. */
export function createStillPictures({ reader, view }: StillPicturesOptions) {
  const entries = new Map<string, Entry>()
  const folder = createOnce(makeFolder)
  let lastFile = 0
  let disposed = false

  async function makeFolder(): Promise<string> {
    await mkdir(runFolder(), { recursive: true, mode: 0o700 })
    return mkdtemp(join(runFolder(), 'stills-'))
  }

  async function make(wish: StillWish): Promise<Still> {
    const target = join(await folder.run(), String(++lastFile))
    try {
      const { width, height } = await reader.read('pixels', { ...wish, target })
      return await view.createStill({ path: target, width, height })
    } finally {
      await rm(target, { force: true })
    }
  }

  /** A file that was written anew is another picture. While its share is silent, the one that is known counts. */
  async function keyOf(wish: StillWish): Promise<string> {
    const name = JSON.stringify(wish)
    try {
      const { mtimeMs, size } = await lookAt(wish.path)
      return `${name} ${mtimeMs} ${size}`
    } catch (error) {
      const known = isFileSilence(error) && [...entries.keys()].findLast((key) => key.startsWith(`${name} `))
      if (known) return known
      throw error
    }
  }

  function drop(key: string, entry: Entry): void {
    if (entries.get(key) === entry) entries.delete(key)
    entry.still.then(
      (still) => still.release(),
      () => undefined,
    )
  }

  function dropOldest(): void {
    const unused = [...entries].filter(([, { users }]) => users === 0)
    for (const [key, entry] of unused.slice(0, Math.max(0, unused.length - SPARE))) drop(key, entry)
  }

  return Object.freeze({
    async open(wish: StillWish): Promise<StillPicture> {
      if (disposed) throw new Error('STILL_PICTURES_DISPOSED')
      const key = await keyOf(wish)
      const entry = entries.get(key) ?? { still: make(wish), users: 0 }
      // The last one used is the last to go.
      entries.delete(key)
      entries.set(key, entry)
      entry.users++
      let open = true
      const close = async () => {
        if (!open) return
        open = false
        entry.users--
        dropOldest()
      }
      try {
        const { handle } = await entry.still
        return Object.freeze({ provider: handle, close })
      } catch (error) {
        await close()
        drop(key, entry)
        throw error
      }
    },
    async dispose(): Promise<void> {
      disposed = true
      for (const [key, entry] of entries) drop(key, entry)
      const made = await folder.result()
      if (made !== undefined) await rm(made, { recursive: true, force: true })
    },
  })
}

export type StillPictures = ReturnType<typeof createStillPictures>
