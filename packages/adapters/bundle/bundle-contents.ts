import { createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { extname, isAbsolute, join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { fileExtension, MATERIAL_EXTENSIONS } from '#contracts/material/file-extensions.ts'
import { ASSET_FOLDER, createFolderNames } from './archive-names.ts'
import { CHUNK_BYTES } from './bundle-limits.ts'
import { ASSET_PREFIX, pathFields } from './bundle-paths.ts'

const MEDIA = new Set<string>([...MATERIAL_EXTENSIONS, 'tif', 'tiff'])
const isMedia = (path: string) => MEDIA.has(fileExtension(path))

/** A file on this machine and its name in the pack. */
export interface BundleFile {
  readonly path: string
  readonly entry: string
  readonly size: number
}

export interface BundleContents {
  readonly files: readonly BundleFile[]
  /** Names of whole folders in the pack, because one may be empty. */
  readonly folders: readonly string[]
  /** Single files and whole folders. */
  readonly count: number
}

function unavailable(cause?: unknown): never {
  throw new Error('Невозможно собрать переносной комплект: один из используемых файлов недоступен.', { cause })
}

/**
 * Finds all media that a manifest names and makes it name them by their place in the pack. Files with the same content
 * go in once. Nothing is copied here: the pack is written straight from the files.
 */
export async function collectBundleContents(manifest: object, signal: AbortSignal): Promise<BundleContents> {
  const files: BundleFile[] = []
  const folders: string[] = []
  /** What the manifest names itself. */
  const entries = new Set<string>()
  /** Absolute path to the name in the pack. */
  const taken = new Map<string, string>()
  /** The same for the files inside taken folders. */
  const inFolders = new Map<string, string>()

  async function take(path: string): Promise<string> {
    const known = taken.get(path)
    if (known !== undefined) return known
    const found = await stat(path).catch(unavailable)
    if (!found.isFile() && !found.isDirectory()) throw new Error('Материал не является файлом или папкой.')
    const entry = found.isFile() ? await takeFile(path, found.size) : `${ASSET_FOLDER}folder-${randomUUID()}`
    taken.set(path, entry)
    entries.add(entry)
    if (found.isDirectory()) await takeFolder(path, entry)
    return entry
  }

  async function takeFile(path: string, size: number): Promise<string> {
    if (!isMedia(path)) throw new Error('В наборе указан файл неизвестного типа.')
    const hash = createHash('sha256')
    await pipeline(createReadStream(path, { highWaterMark: CHUNK_BYTES }), hash, { signal }).catch(unavailable)
    const entry = `${ASSET_FOLDER}${hash.digest('hex')}${extname(path).toLowerCase()}`
    if (!entries.has(entry)) files.push({ path, entry, size })
    return entry
  }

  async function takeFolder(folder: string, entry: string): Promise<void> {
    signal.throwIfAborted()
    folders.push(entry)
    const nameOf = createFolderNames()
    for (const item of await readdir(folder, { withFileTypes: true }).catch(unavailable)) {
      if (item.isSymbolicLink()) throw new Error('Папка материалов содержит ссылку: перенесите исходные файлы.')
      const path = join(folder, item.name)
      if (item.isDirectory()) await takeFolder(path, `${entry}/${nameOf(path)}`)
      else if (item.isFile() && isMedia(path)) {
        const inside = `${entry}/${nameOf(path)}`
        files.push({ path, entry: inside, size: (await stat(path).catch(unavailable)).size })
        inFolders.set(path, inside)
      }
    }
  }

  /** A chosen picture is named by its place in its folder, so the folder goes in first. */
  async function takePicture(path: string, folder: string): Promise<string> {
    if (!path.startsWith(folder.endsWith(sep) ? folder : folder + sep))
      throw new Error('Фотография находится за пределами папки материалов.')
    await take(folder)
    return inFolders.get(path) ?? unavailable()
  }

  for (const { path, folder, replace } of pathFields(manifest)) {
    if (!isAbsolute(path)) continue
    const entry = folder === undefined ? await take(resolve(path)) : await takePicture(resolve(path), resolve(folder))
    replace(ASSET_PREFIX + entry)
  }
  return { files, folders, count: entries.size }
}
