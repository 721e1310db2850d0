import { randomUUID } from 'node:crypto'
import { access, mkdir, open, readFile, rm, stat, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { unsupportedBundle, validateStudioBundle, type StudioBundle } from '#contracts/bundle/studio-bundle.ts'
import { lookAt } from '../files/media-files.ts'
import { isAssetEntry, MANIFEST_ENTRY } from './archive-names.ts'
import { listEntries, openArchive, readEntry, unpackEntries, type ArchiveEntry } from './bundle-archive.ts'
import { MAX_MANIFEST_BYTES, noSpace, packingLimit, tooLarge } from './bundle-limits.ts'
import { ASSET_PREFIX, pathFields } from './bundle-paths.ts'

const LISTING_LIMIT_MS = 15_000

export interface OpenedBundle {
  readonly document: StudioBundle
  /** Where a pack's media lie from now on. */
  readonly directory: string | null
}

export interface ReadOptions {
  /** Gets a folder for each pack that is opened. */
  readonly assetDirectory: string
  readonly signal?: AbortSignal
}

/**
 * Reads a set with links, or a pack whose media are then unpacked into a folder of their own below `assetDirectory`.
 * Whatever fails, nothing stays behind.
 */
export async function readStudioBundle(file: string, { assetDirectory, signal }: ReadOptions): Promise<OpenedBundle> {
  const opened = (await isArchive(file)) ? await readPack(file, assetDirectory, packingLimit(signal)) : await readSet(file)
  await keepOwnFolder(opened.document)
  return opened
}

async function readSet(file: string): Promise<OpenedBundle> {
  if ((await stat(file)).size > MAX_MANIFEST_BYTES) throw tooLarge()
  const document = parseManifest(await readFile(file))
  if (pathFields(document).some(({ path }) => path.startsWith(ASSET_PREFIX)))
    throw new Error('В наборе отсутствуют вложенные материалы.')
  return { document, directory: null }
}

/** Recordings go on where they went before when this machine does not have the folder of the one that made the set. */
async function keepOwnFolder({ parts: { settings } }: StudioBundle): Promise<void> {
  const recording = settings?.recording
  if (!recording) return
  const isThere = await lookAt(recording.directory).then(
    (found) => found.isDirectory(),
    () => false,
  )
  if (!isThere) Reflect.set(recording, 'directory', '')
}

async function isArchive(path: string): Promise<boolean> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(2), 0, 2, 0)
    return bytesRead === 2 && buffer.toString('latin1') === 'PK'
  } finally {
    await file.close()
  }
}

function parseManifest(content: Buffer): StudioBundle {
  let manifest: unknown
  try {
    manifest = JSON.parse(content.toString())
  } catch (error) {
    throw unsupportedBundle(error)
  }
  return validateStudioBundle(manifest)
}

async function readPack(file: string, assetDirectory: string, signal: AbortSignal): Promise<OpenedBundle> {
  const archive = await openArchive(file)
  try {
    const listing = createOperationBoundary({ timeoutMs: LISTING_LIMIT_MS })
    const entries = await listing.run((limit) => listEntries(archive, limit.signal), { signal })
    const manifest = entries.find(({ name }) => name === MANIFEST_ENTRY)
    if (!manifest) throw unsupportedBundle()
    if (manifest.record.uncompressedSize > MAX_MANIFEST_BYTES) throw tooLarge()
    const document = parseManifest(await readEntry(archive, manifest))

    await mkdir(assetDirectory, { recursive: true, mode: 0o700 })
    await requireSpace(assetDirectory, entries)
    const directory = join(assetDirectory, randomUUID())
    try {
      await mkdir(directory, { mode: 0o700 })
      await unpackEntries(archive, entries, directory, signal)
      await findAssets(document, directory)
    } catch (error) {
      await rm(directory, { recursive: true, force: true })
      throw error
    }
    return { document, directory }
  } finally {
    archive.close()
  }
}

async function requireSpace(folder: string, entries: readonly ArchiveEntry[]): Promise<void> {
  const { bavail, bsize } = await statfs(folder)
  const size = entries.reduce((sum, { record }) => sum + record.uncompressedSize, 0)
  if (size > bavail * bsize) throw noSpace()
}

/** Makes the manifest name the unpacked files by their place on this machine. */
async function findAssets(document: StudioBundle, directory: string): Promise<void> {
  for (const { path, replace } of pathFields(document)) {
    if (!path.startsWith(ASSET_PREFIX)) continue
    const name = path.slice(ASSET_PREFIX.length)
    if (!isAssetEntry(name)) throw new Error('Неверная ссылка на материал набора.')
    const location = join(directory, name)
    await access(location)
    replace(location)
  }
}
