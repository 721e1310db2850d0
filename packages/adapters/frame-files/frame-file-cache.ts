import { unlink } from 'node:fs/promises'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import type { FrameFile, FrameLease, RenderedFrame } from '#contracts/frame/frame-file.ts'

export interface FrameFileCacheOptions {
  readonly maxBytes?: number
  readonly maxEntries?: number
  /** How many times that the pages may take that are needed: there is nothing to show without them. */
  readonly needFactor?: number
  readonly removeFile?: (path: string) => Promise<void>
}

interface Entry {
  readonly key: string
  readonly owner: unknown
  readonly frame: FrameFile
  pinned: boolean
  leases: number
  retired: boolean
  /** Starts the deletion at its first call; later calls share it. */
  remove(): Promise<void>
  /** Settles with the deletion, whenever that begins. */
  readonly removed: Promise<void>
}

const isLimit = (value: number): boolean => Number.isSafeInteger(value) && value >= 1

/**
 * The files of rendered pages, within a budget of bytes and of files. The pages unused longest go first; one that its owner
 * needs or that somebody reads stays. What waits for its deletion counts until it is really gone.
 */
export function createFrameFileCache({
  maxBytes = 256 * 1024 * 1024,
  maxEntries = 256,
  needFactor = 1,
  removeFile = unlink,
}: FrameFileCacheOptions = {}) {
  if (!isLimit(maxBytes) || !isLimit(maxEntries)) throw new TypeError('PDF_CACHE_LIMIT_INVALID')

  /** The least recently used first. */
  const live = new Map<string, Entry>()
  const retired = new Set<Entry>()
  const queue = createSerialQueue()
  let bytes = 0
  let closed = false

  const hasRoomFor = (size: number, factor = 1): boolean =>
    bytes + size <= maxBytes * factor && live.size + retired.size < maxEntries * factor

  function createEntry(key: string, source: RenderedFrame, owner: unknown, pinned: boolean): Entry {
    let settle: (deletion: Promise<void>) => void = () => {}
    const removed = new Promise<void>((resolve) => (settle = resolve))
    // Whoever waits for it hears of a failure; it must not end the studio when nobody does.
    removed.catch(() => {})
    let deletion: Promise<void> | undefined
    const entry: Entry = {
      key,
      owner,
      pinned,
      leases: 0,
      retired: false,
      removed,
      remove() {
        if (!deletion) settle((deletion = deleteFile(entry)))
        return deletion
      },
      frame: Object.freeze({ ...source, acquire: () => acquire(entry) }),
    }
    return entry
  }

  async function deleteFile(entry: Entry): Promise<void> {
    const { runtimeLocation, stageLocation } = entry.frame
    for (const location of stageLocation === undefined ? [runtimeLocation] : [stageLocation, runtimeLocation])
      await removeFile(location).catch((error: unknown) => {
        if (errorCode(error) !== 'ENOENT') throw error
      })
    bytes -= entry.frame.byteLength
    retired.delete(entry)
  }

  /** Settles when the file is gone: at once, or after its last lease. */
  function retire(entry: Entry): Promise<void> {
    live.delete(entry.key)
    retired.add(entry)
    entry.retired = true
    return entry.leases === 0 ? entry.remove() : entry.removed
  }

  function acquire(entry: Entry): FrameLease {
    if (entry.retired || closed) throw new Error('PDF_FRAME_RETIRED')
    entry.leases += 1
    let held = true
    return Object.freeze({
      runtimeLocation: entry.frame.runtimeLocation,
      async release() {
        if (!held) return
        held = false
        entry.leases -= 1
        if (entry.retired && entry.leases === 0) await entry.remove()
      },
    })
  }

  function get(key: string): FrameFile | null {
    const entry = live.get(key)
    if (!entry) return null
    live.delete(key)
    live.set(key, entry)
    return entry.frame
  }

  function put(
    key: string,
    frame: RenderedFrame,
    { owner, pinned = false }: { readonly owner: unknown; readonly pinned?: boolean },
  ): Promise<FrameFile> {
    return queue.run(async () => {
      if (closed) throw new Error('PDF_CACHE_CLOSED')
      if (live.has(key)) throw new Error('PDF_CACHE_DUPLICATE')
      const size = frame.byteLength
      if (!isLimit(size) || size > maxBytes) throw codedError('PDF_CACHE_LIMIT', 'Недостаточно места в рабочем кэше PDF.')
      const byAge = [...live.values()]
      for (const entry of byAge) {
        if (hasRoomFor(size)) break
        if (!entry.pinned && entry.leases === 0) await retire(entry)
      }
      if (!hasRoomFor(size, needFactor)) throw codedError('PDF_CACHE_LIMIT', 'Рабочий кэш PDF занят используемыми страницами.')
      const entry = createEntry(key, frame, owner, pinned)
      bytes += size
      live.set(key, entry)
      return entry.frame
    })
  }

  /** Pins exactly these pages of the owner. */
  function retain(owner: unknown, keys: readonly string[]): void {
    const needed = new Set(keys)
    for (const entry of live.values()) if (entry.owner === owner) entry.pinned = needed.has(entry.key)
  }

  /** Settles when no file of the owner is left, which a reader may hold up. */
  const removeOwner = (owner: unknown): Promise<void> => removeWhere((entry) => entry.owner === owner)

  async function removeWhere(isMeant: (entry: Entry) => boolean): Promise<void> {
    const deletions = await queue.run(() => {
      const leaving = [...retired].filter(isMeant).map(({ removed }) => removed)
      return { all: [...leaving, ...[...live.values()].filter(isMeant).map(retire)] }
    })
    await Promise.all(deletions.all)
  }

  function dispose(): Promise<void> {
    closed = true
    return removeWhere(() => true)
  }

  const snapshot = () => ({
    bytes,
    entries: live.size,
    retired: retired.size,
    leases: [...live.values(), ...retired].reduce((sum, { leases }) => sum + leases, 0),
    maxBytes,
    maxEntries,
  })

  return Object.freeze({ get, put, retain, removeOwner, dispose, snapshot })
}

export type FrameFileCache = ReturnType<typeof createFrameFileCache>
