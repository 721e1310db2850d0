import { createHash, randomUUID } from 'node:crypto'
import { constants, copyFile, lstat, mkdir, open, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { patiently } from '#application/core/patiently.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { freeBytes } from '../files/free-bytes.ts'
import { inParallel } from '../files/in-parallel.ts'
import { lookAt, openMedia, readMedia } from '../files/media-files.ts'
import { flushFile, flushFolder, writeNewFile } from '../files/private-files.ts'
import { shareOf, withinReach } from '../files/within-reach.ts'
import { assetName } from './asset-name.ts'

/** Lists the pictures of a folder, or checks the chosen ones. */
export interface ImageFolderLister {
  list(
    folder: string,
    options: { readonly itemPaths: readonly string[] | null },
  ): Promise<{ readonly items: readonly { readonly location: string }[] }>
}

/** A file, or the pictures of a folder, as a project refers to it. */
export interface Media {
  readonly path: string
  readonly isFolder: boolean
  /** The chosen pictures of a folder; null means all. */
  readonly itemPaths: readonly string[] | null
  /** The SHA-256 that an overlay's own picture must have. */
  readonly digest: string | null
}

/** Where the copy of some media lies, and for a folder the copies of its pictures. */
export interface Asset {
  readonly location: string
  readonly itemPaths?: readonly string[]
}

interface Copy {
  readonly asset: Asset
  /** For a picture of a folder: where that was, and on which disk. */
  readonly folder?: { readonly path: string; readonly dev: number }
  readonly from: string
  readonly to: string
  readonly digest: string | null
}

interface CopiedAssets {
  readonly lost: ReadonlySet<Asset>
  readonly deleted: ReadonlyMap<Asset, readonly string[]>
}

const MAX_OVERLAY_IMAGE_BYTES = 32 * 1024 * 1024
const PART_BYTES = 4 * 1024 * 1024
/** Recordings end on a disk with half as much. */
const KEPT_FREE_BYTES = 128 * 1024 * 1024
/** So long a photo may still be coming into its folder: without it the others would not be saved either. */
const ARRIVAL_MS = 5_000
const ARRIVAL_LOOK_MS = 200

/** All that one save copies into the assets folder: nothing is written before `copy`, and `remove` takes all of it back. */
export function createAssetBatch(assetFolder: string, imageFolders: ImageFolderLister) {
  const folder = join(assetFolder, randomUUID())
  const planned = new Map<string, Asset | null>()
  const copies: Copy[] = []
  let sources = 0
  let expectedBytes = 0

  /** Gives media their place in the batch, one for all who mean the same. Null when a folder has no pictures to give. */
  async function place(media: Media): Promise<Asset | null> {
    const key = JSON.stringify([media.path, media.isFolder, media.itemPaths, media.digest])
    let asset = planned.get(key)
    if (asset === undefined) planned.set(key, (asset = await plan(media)))
    return asset
  }

  async function plan({ path, isFolder, itemPaths, digest }: Media): Promise<Asset | null> {
    if (!isFolder) {
      const asset = { location: join(folder, String(++sources), assetName(path)) }
      copies.push({ asset, from: path, to: asset.location, digest })
      return asset
    }
    // Whatever is wrong with one folder, it must not keep the work unsaved.
    const listing = await imageFolders.list(path, { itemPaths }).catch(() => null)
    const found = await lookAt(path).catch(() => null)
    if (listing === null || found === null) return null
    const source = { path, dev: found.dev }
    const location = join(folder, String(++sources))
    const from = listing.items.map((item) => item.location)
    const asset = { location, itemPaths: from.map((picture, index) => join(location, String(index + 1), assetName(picture))) }
    for (const [index, to] of asset.itemPaths.entries())
      copies.push({ asset, folder: source, from: from[index] ?? '', to, digest: null })
    return asset
  }

  /**
   * Asked before each file, with its size, and before each part of it: what doesn't fit must not end a recording on the same
   * disk. Whoever brings little may have the last of it.
   */
  async function requireRoom(fileBytes = 0): Promise<void> {
    expectedBytes += fileBytes
    if (expectedBytes > KEPT_FREE_BYTES && (await freeBytes(assetFolder)) < KEPT_FREE_BYTES) throw codedError('ENOSPC', 'ENOSPC')
  }

  /**
   * Returns when every copy, and every folder that names one, is safe on the disk. Answers which media could not be read, and
   * nothing is left of those; and the names of pictures that were deleted from their folder: their places stay empty.
   */
  async function copy(signal: AbortSignal): Promise<CopiedAssets> {
    const lost = new Set<Asset>()
    const deleted = new Map<Asset, readonly string[]>()
    if (copies.length === 0) return { lost, deleted }
    await makeFolder(assetFolder)
    if (!(await lstat(assetFolder)).isDirectory()) throw new Error('Каталог файлов проекта не может быть ссылкой.')
    const copyOne = async (one: Copy): Promise<void> => {
      if (lost.has(one.asset)) return
      await copyMedia(one, requireRoom, signal).catch(async (error: unknown) => {
        if (!(error instanceof UnreadableMedia)) throw error
        if (await isDeleted(one, error)) deleted.set(one.asset, [...(deleted.get(one.asset) ?? []), basename(one.from)])
        else lost.add(one.asset)
      })
    }
    // A share that falls silent meanwhile may keep one thread, and no more.
    await inParallel(copies, copyOne, shareOf(assetFolder) === undefined ? undefined : 1)
    const kept = copies.filter(({ asset }) => !lost.has(asset))
    if (kept.length === 0) await remove()
    else for (const { location, itemPaths } of lost) await rm(itemPaths ? location : dirname(location), { recursive: true })
    const parents = new Set(kept.map(({ to }) => dirname(dirname(to))))
    for (const path of [...parents, ...(kept.length > 0 ? [folder, assetFolder] : [])]) await flushFolder(path)
    return { lost, deleted }
  }

  async function remove(): Promise<void> {
    await rm(folder, { recursive: true, force: true })
    // The folder above stays when earlier saves have copies there.
    await rmdir(assetFolder).catch(() => {})
  }

  return Object.freeze({ place, copy, remove })
}

/** Makes a private folder with its parents. The system's own way to do so answers "not found" for a disk without room. */
async function makeFolder(path: string): Promise<void> {
  const make = () =>
    mkdir(path, { mode: 0o700 }).catch((error: unknown) => {
      if (errorCode(error) !== 'EEXIST') throw error
    })
  try {
    await make()
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error
    await makeFolder(dirname(path))
    await make()
  }
}

/** The disk of the project is not to blame. */
class UnreadableMedia extends Error {}

const reading = <Answer>(ask: () => Promise<Answer>): Promise<Answer> =>
  patiently(ask).catch((cause: unknown) => {
    throw new UnreadableMedia(errorMessage(cause), { cause })
  })

/** A picture that is gone while its folder is still there. With the folder its whole disk may be gone, and come back. */
async function isDeleted({ folder }: Copy, { cause }: UnreadableMedia): Promise<boolean> {
  if (!folder || errorCode(cause) !== 'ENOENT') return false
  return lookAt(folder.path).then(
    ({ dev }) => dev === folder.dev,
    () => false,
  )
}

type RequireRoom = (fileBytes?: number) => Promise<void>

async function copyMedia(one: Copy, requireRoom: RequireRoom, signal: AbortSignal): Promise<void> {
  const { from, to, digest } = one
  signal.throwIfAborted()
  await makeFolder(dirname(to))
  if (digest !== null) await writeNewFile(to, await readOverlayImage(from, digest))
  else if (await isCloned(from, to)) await flushFile(to)
  else await copyWhole(one, requireRoom, signal)
  await flushFolder(dirname(to))
}

/** A clone takes neither time nor room, where the file system can make one. */
async function isCloned(from: string, to: string): Promise<boolean> {
  if (shareOf(from) !== shareOf(to)) return false
  try {
    await withinReach(from, () => copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE))
    return true
  } catch (error) {
    // It may still be made: nobody else must write there.
    if (isFileSilence(error)) throw new UnreadableMedia(error.message, { cause: error })
    return false
  }
}

/** The project would keep half a film for good, although the other half comes the next minute. */
async function copyWhole({ from, to, folder }: Copy, requireRoom: RequireRoom, signal: AbortSignal): Promise<void> {
  const end = performance.now() + (folder ? ARRIVAL_MS : 0)
  while (!(await copyInParts(from, to, requireRoom, signal))) {
    if (performance.now() > end) throw new UnreadableMedia(`Still being written: ${from}`)
    await rm(to)
    await pause(ARRIVAL_LOOK_MS)
  }
}

/** By hand, to tell a medium that can't be read from a disk that can't be written. False where the medium has changed meanwhile. */
async function copyInParts(from: string, to: string, requireRoom: RequireRoom, signal: AbortSignal): Promise<boolean> {
  const source = await reading(() => openMedia(from))
  try {
    const { mode, size, mtimeMs } = await reading(source.stat)
    await requireRoom(size)
    const target = await open(to, 'wx', mode)
    try {
      const part = Buffer.allocUnsafe(PART_BYTES)
      for (let position = 0, length; (length = await reading(() => source.read(part, position))) > 0; position += length) {
        signal.throwIfAborted()
        await requireRoom()
        await target.writeFile(part.subarray(0, length))
      }
      await target.sync()
      const now = await reading(source.stat)
      return now.size === size && now.mtimeMs === mtimeMs
    } finally {
      await target.close()
    }
  } finally {
    source.close()
  }
}

async function readOverlayImage(path: string, digest: string): Promise<Uint8Array> {
  const { size } = await reading(() => lookAt(path))
  const image = size <= MAX_OVERLAY_IMAGE_BYTES ? await reading(() => readMedia(path)) : null
  if (image === null || createHash('sha256').update(image).digest('hex') !== digest)
    throw new UnreadableMedia(`Not the picture of its overlay any more: ${path}`)
  return image
}
