import { createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, extname, isAbsolute, join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { patiently } from '#application/core/patiently.ts'
import type { StudioBundle } from '#contracts/bundle/studio-bundle.ts'
import { ownField } from '#contracts/core/shape.ts'
import { AUDIO_EXTENSIONS, fileExtension, IMAGE_EXTENSIONS } from '#contracts/material/file-extensions.ts'
import { missingFilesText } from '#domain/project/missing-files-text.ts'
import { isMedium, passOverClosed } from '../files/media-files.ts'
import { ASSET_FOLDER, createFolderNames } from './archive-names.ts'
import { CHUNK_BYTES } from './bundle-limits.ts'
import { ASSET_PREFIX, pathFields, type PathField } from './bundle-paths.ts'

const unknownType = () => new Error('В наборе указан файл неизвестного типа.')
const isInside = (path: string, folder: string) => path.startsWith(folder.endsWith(sep) ? folder : folder + sep)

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

function refuse(paths: readonly string[], cause?: unknown): never {
  const refusal = 'Невозможно собрать переносной комплект: один из используемых файлов недоступен.'
  // On a line of their own: what files are called must not reach into the sentence.
  const names = missingFilesText(paths.map((path) => basename(path)))
  throw new Error(`${refusal}\n${names}`, { cause })
}

const reading = <Result>(path: string, work: Promise<Result>): Promise<Result> =>
  work.catch((cause: unknown) => refuse([path], cause))

const isThere = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  )

/** Names all of them before the first long read. Of a folder that is gone nobody has to read each picture. */
async function refuseMissing(fields: readonly PathField[]): Promise<void> {
  const missing = new Set<string>()
  for (const { path, folder } of fields)
    if (!(await isThere(path))) missing.add(folder === undefined || (await isThere(folder)) ? path : folder)
  if (missing.size > 0) refuse([...missing])
}

/**
 * What is taken from a folder, by its endings: pictures where it is a material, songs where a playlist was made of it. Nothing where
 * anything else names it: a set or project from elsewhere could have any folder of this machine packed, and nobody would see it.
 */
function endingsByFolder({ parts: { materials, player } }: StudioBundle): (folder: string) => readonly string[] {
  const foldersIn = (owners: unknown) => new Set(pathFields(owners).map(({ path }) => resolve(path)))
  const albums = materials?.workspace.materials.filter(({ kind }) => kind === 'image-folder') ?? []
  const pictures = foldersIn(albums.map(({ source: { lastKnownPath } }) => ({ lastKnownPath })))
  const songs = foldersIn(ownField(player, 'playlists'))
  return (folder) => [...(pictures.has(folder) ? IMAGE_EXTENSIONS : []), ...(songs.has(folder) ? AUDIO_EXTENSIONS : [])]
}

/**
 * Finds all media that a manifest names and makes it name them by their place in the pack. Files with the same content
 * go in once. Nothing is copied here: the pack is written straight from the files.
 */
export async function collectBundleContents(manifest: StudioBundle, signal: AbortSignal): Promise<BundleContents> {
  const endingsIn = endingsByFolder(manifest)
  const files: BundleFile[] = []
  const folders: string[] = []
  /** What the manifest names itself. */
  const entries = new Set<string>()
  /** Absolute path to the name in the pack. */
  const taken = new Map<string, string>()
  /** The same for the files inside taken folders. */
  const inFolders = new Map<string, string>()

  async function take(path: string): Promise<string> {
    const known = taken.get(path) ?? inFolders.get(path)
    if (known !== undefined) return known
    const found = await reading(path, stat(path))
    if (!found.isFile() && !found.isDirectory()) throw new Error('Материал не является файлом или папкой.')
    const entry = found.isFile() ? await takeFile(path, found.size) : `${ASSET_FOLDER}folder-${randomUUID()}`
    taken.set(path, entry)
    entries.add(entry)
    if (found.isDirectory()) await takeFolder(path, entry, endingsIn(path))
    return entry
  }

  async function takeFile(path: string, size: number): Promise<string> {
    const asking = patiently(() => isMedium(path))
    if (!(await reading(path, asking))) throw unknownType()
    const hash = createHash('sha256')
    await reading(path, pipeline(createReadStream(path, { highWaterMark: CHUNK_BYTES }), hash, { signal }))
    const entry = `${ASSET_FOLDER}${hash.digest('hex')}${extname(path).toLowerCase()}`
    if (!entries.has(entry)) files.push({ path, entry, size })
    return entry
  }

  async function takeFolder(folder: string, entry: string, endings: readonly string[]): Promise<void> {
    if (endings.length === 0) throw unknownType()
    signal.throwIfAborted()
    folders.push(entry)
    const nameOf = createFolderNames()
    for (const item of await reading(folder, readdir(folder, { withFileTypes: true }))) {
      if (item.isSymbolicLink()) throw new Error('Папка материалов содержит ссылку: перенесите исходные файлы.')
      const path = join(folder, item.name)
      if (item.isDirectory()) await takeFolder(path, `${entry}/${nameOf(path)}`, endings).catch(passOverClosed)
      else if (item.isFile() && endings.includes(fileExtension(path))) {
        const inside = `${entry}/${nameOf(path)}`
        files.push({ path, entry: inside, size: (await reading(path, stat(path))).size })
        inFolders.set(path, inside)
      }
    }
  }

  /** A chosen picture is named by its place in its folder, so the folder goes in first. */
  async function takePicture(path: string, folder: string): Promise<string> {
    await take(folder)
    return inFolders.get(path) ?? refuse([path])
  }

  const fields = pathFields(manifest).filter(({ path }) => isAbsolute(path))
  if (fields.some(({ path, folder }) => folder !== undefined && !isInside(resolve(path), resolve(folder))))
    throw new Error('Фотография находится за пределами папки материалов.')
  await refuseMissing(fields)
  for (const { path, folder, replace } of fields) {
    const entry = folder === undefined ? await take(resolve(path)) : await takePicture(resolve(path), resolve(folder))
    replace(ASSET_PREFIX + entry)
  }
  return { files, folders, count: entries.size }
}
