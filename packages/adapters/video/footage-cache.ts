import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm, stat, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'
import type { FootageDescriptor } from '#contracts/video/footage-descriptor.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { flushFile, swapFile } from '../files/private-files.ts'
import { openPrivateFolder } from '../files/private-folder.ts'

export const FOOTAGE_VERSION = 6
const MIN_FREE_BYTES = 128 * 1024 * 1024
const WORK_PREFIX = '.prepare-'
const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000

/** The side file beside a proxy. */
export interface FootageRecord extends FootageDescriptor {
  readonly version: typeof FOOTAGE_VERSION
  readonly key: string
  readonly bytes: number
  /** Seconds of one cycle. */
  readonly duration: number
  readonly requestedStart: number
  readonly requestedEnd: number
}

export interface FootageCacheOptions {
  readonly directory: string
  readonly maxBytes: number
  /** Proxies that somebody plays or waits for are never evicted. */
  readonly isInUse: (key: string) => boolean
}

/** Finished proxies in one private folder, each with its side file; the ones written first make room for new ones. */
export function createFootageCache({ directory, maxBytes, isInUse }: FootageCacheOptions) {
  // Two proxies finishing together must not count on the same free room.
  const publications = createSerialQueue()
  const location = (key: string) => join(directory, `${key}.mp4`)
  const sideFile = (key: string) => `${location(key)}.json`

  async function listProxies() {
    const keys = (await readdir(directory)).flatMap((name) => /^([0-9a-f]{64})\.mp4$/.exec(name)?.[1] ?? [])
    const proxies = keys.map(async (key) => {
      // Another trim may have removed it since the folder was read.
      const file = await stat(location(key)).catch(() => undefined)
      return file ? [{ key, bytes: file.size, writtenAt: file.mtimeMs }] : []
    })
    return (await Promise.all(proxies)).flat().toSorted((a, b) => a.writtenAt - b.writtenAt)
  }

  /** Makes room for a new file, which may take the place of an older one with the same key. */
  async function trim(extraBytes = 0, replacedKey?: string): Promise<void> {
    await openPrivateFolder(directory)
    const proxies = (await listProxies()).filter(({ key }) => key !== replacedKey)
    let total = proxies.reduce((sum, { bytes }) => sum + bytes, extraBytes)
    for (const { key, bytes } of proxies) {
      if (total <= maxBytes) break
      if (isInUse(key)) continue
      await rm(location(key), { force: true })
      await rm(sideFile(key), { force: true })
      total -= bytes
    }
    if (total > maxBytes)
      throw codedError(
        'VIDEO_FOOTAGE_CACHE_BUDGET',
        'Для подготовки футажа недостаточно места в кэше. Закройте неиспользуемые материалы или сократите диапазон.',
      )
  }

  /** The side record of a stored proxy whose file is the one it was written for. */
  async function find(key: string): Promise<FootageRecord | undefined> {
    try {
      const record = JSON.parse(await readFile(sideFile(key), 'utf8')) as FootageRecord
      const { size } = await stat(location(key))
      return record.version === FOOTAGE_VERSION && record.key === key && record.bytes === size ? record : undefined
    } catch {
      return undefined
    }
  }

  /** A folder for the files of one build, gone when the build ends. */
  async function withWorkFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
    await removeAbandonedWork()
    const folder = join(directory, WORK_PREFIX + randomUUID())
    await mkdir(folder, { mode: 0o700 })
    try {
      const { bavail, bsize } = await statfs(directory)
      if (bavail * bsize < MIN_FREE_BYTES)
        throw codedError('VIDEO_FOOTAGE_DISK_FULL', 'На диске недостаточно свободного места для футажа.')
      return await work(folder)
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }

  /** A studio that was killed while it built leaves up to a gigabyte behind. */
  async function removeAbandonedWork(): Promise<void> {
    const folders = (await readdir(directory)).filter((name) => name.startsWith(WORK_PREFIX))
    for (const path of folders.map((name) => join(directory, name))) {
      const folder = await stat(path).catch(() => undefined)
      if (folder && Date.now() - folder.mtimeMs > ABANDONED_AFTER_MS) await rm(path, { recursive: true, force: true })
    }
  }

  function publish(file: string, record: FootageRecord, signal: AbortSignal): Promise<void> {
    return publications.run(async () => {
      await trim(record.bytes, record.key)
      signal.throwIfAborted()
      await flushFile(file)
      await rename(file, location(record.key))
      await swapFile(sideFile(record.key), JSON.stringify(record))
    })
  }

  return Object.freeze({ location, trim, find, withWorkFolder, publish })
}
