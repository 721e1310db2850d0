import { createHash, randomUUID } from 'node:crypto'
import { constants, copyFile, lstat, mkdir, readFile, rm, rmdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { inParallel } from '../files/in-parallel.ts'
import { flushFile, flushFolder, writeNewFile } from '../files/private-files.ts'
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
  readonly from: string
  readonly to: string
  readonly digest: string | null
}

const MAX_OVERLAY_IMAGE_BYTES = 32 * 1024 * 1024
const UNAVAILABLE_FOLDER = new Set([
  'ENOENT',
  'ENOTDIR',
  'EACCES',
  'EPERM',
  'IMAGE_FOLDER_EMPTY',
  'IMAGE_FOLDER_ITEM_UNAVAILABLE',
])

/** All that one save copies into the assets folder: nothing is written before `copy`, and `remove` takes all of it back. */
export function createAssetBatch(assetFolder: string, imageFolders: ImageFolderLister) {
  const folder = join(assetFolder, randomUUID())
  const planned = new Map<string, Asset | null>()
  const copies: Copy[] = []
  let sources = 0

  /** Gives media their place in the batch, one for all who mean the same. Null when a folder has no pictures to give. */
  async function place(media: Media): Promise<Asset | null> {
    const key = JSON.stringify([media.path, media.isFolder, media.itemPaths, media.digest])
    let asset = planned.get(key)
    if (asset === undefined) planned.set(key, (asset = await plan(media)))
    return asset
  }

  async function plan({ path, isFolder, itemPaths, digest }: Media): Promise<Asset | null> {
    if (!isFolder) {
      const location = join(folder, String(++sources), assetName(path))
      copies.push({ from: path, to: location, digest })
      return { location }
    }
    const pictures = await listPictures(path, itemPaths)
    if (pictures === null) return null
    const location = join(folder, String(++sources))
    const targets = pictures.map((from, index) => {
      const to = join(location, String(index + 1), assetName(from))
      copies.push({ from, to, digest: null })
      return to
    })
    return { location, itemPaths: targets }
  }

  async function listPictures(path: string, itemPaths: readonly string[] | null): Promise<string[] | null> {
    try {
      return (await imageFolders.list(path, { itemPaths })).items.map((item) => item.location)
    } catch (error) {
      if (UNAVAILABLE_FOLDER.has(errorCode(error) ?? '')) return null
      throw error
    }
  }

  /** Returns when every copy, and every folder that names one, is safe on the disk. */
  async function copy(): Promise<void> {
    if (copies.length === 0) return
    await makeFolder(assetFolder)
    if (!(await lstat(assetFolder)).isDirectory()) throw new Error('Каталог файлов проекта не может быть ссылкой.')
    await inParallel(copies, copyMedia)
    const parents = new Set(copies.map(({ to }) => dirname(dirname(to))))
    for (const path of [...parents, folder, assetFolder]) await flushFolder(path)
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

async function copyMedia({ from, to, digest }: Copy): Promise<void> {
  await makeFolder(dirname(to))
  if (digest === null) {
    await copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    await flushFile(to)
  } else await writeNewFile(to, await readOverlayImage(from, digest))
  await flushFolder(dirname(to))
}

async function readOverlayImage(path: string, digest: string): Promise<Uint8Array> {
  const image = (await stat(path)).size <= MAX_OVERLAY_IMAGE_BYTES ? await readFile(path) : null
  if (image === null || createHash('sha256').update(image).digest('hex') !== digest)
    throw codedError('OVERLAY_ASSET_CORRUPTED', 'Сохранённое изображение оверлея повреждено.')
  return image
}
