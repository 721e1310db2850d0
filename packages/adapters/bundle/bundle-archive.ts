import { isUtf8 } from 'node:buffer'
import { createWriteStream } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Transform } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { getFileNameLowLevel, openPromise, type Entry, type ZipFile } from 'yauzl'
import { errorCode } from '#contracts/core/coded-error.ts'
import { ASSET_FOLDER, createEntryNames, isAssetEntry, MANIFEST_ENTRY, MAX_ENTRIES } from './archive-names.ts'

const MAX_NAME_BYTES = 8 * 1024 * 1024
/** The most that a zip archive's compression can save: whoever claims more has entries that share their data. */
const MOST_COMPRESSION = 1032

const FILE_TYPE = 0o170000
const LINK = 0o120000
const REGULAR = 0o100000
const FOLDER = 0o040000

const badNames = () => new Error('Архив содержит недопустимые пути.')

/** What the file system says is told as it is; everything else that fails here is the archive's fault. */
function damaged(cause?: unknown): Error {
  if (cause instanceof Error && /^(E[A-Z]+|ABORT_ERR)$/.test(errorCode(cause) ?? '')) return cause
  return new Error('Архив набора повреждён.', { cause })
}

/** An entry whose name and kind are safe to unpack. Folders end with a slash. */
export interface ArchiveEntry {
  readonly name: string
  readonly record: Entry
}

export const openArchive = (path: string): Promise<ZipFile> =>
  openPromise(path, { autoClose: false, decodeStrings: false }).catch((error: unknown) => {
    throw damaged(error)
  })

/** Lists an archive, or refuses all of it. Nothing is unpacked before every entry has been looked at. */
export async function listEntries(archive: ZipFile, signal: AbortSignal): Promise<readonly ArchiveEntry[]> {
  if (archive.entryCount > MAX_ENTRIES) throw badNames()
  const entries: ArchiveEntry[] = []
  const names = createEntryNames()
  let nameBytes = 0
  let size = 0
  for await (const record of recordsOf(archive)) {
    signal.throwIfAborted()
    const name = nameOf(record)
    nameBytes += record.fileNameRaw.length
    size += record.uncompressedSize
    if (nameBytes > MAX_NAME_BYTES || !isBundleEntry(name) || !names.claim(name)) throw badNames()
    requirePlainKind(record, name.endsWith('/'))
    entries.push({ name, record })
  }
  if (size > archive.fileSize * MOST_COMPRESSION) throw damaged()
  return entries
}

async function* recordsOf(archive: ZipFile): AsyncGenerator<Entry> {
  try {
    yield* archive.eachEntry()
  } catch (error) {
    throw damaged(error)
  }
}

/** Some systems write names in UTF-8 without saying so. */
function nameOf({ generalPurposeBitFlag, fileNameRaw, extraFields }: Entry): string {
  const flags = isUtf8(fileNameRaw) ? generalPurposeBitFlag | 0x800 : generalPurposeBitFlag
  return getFileNameLowLevel(flags, fileNameRaw, extraFields, true)
}

const isBundleEntry = (name: string) =>
  name === MANIFEST_ENTRY || name === ASSET_FOLDER || isAssetEntry(name.endsWith('/') ? name.slice(0, -1) : name)

function requirePlainKind(record: Entry, isFolder: boolean): void {
  const type = (record.externalFileAttributes >>> 16) & FILE_TYPE
  if (type === LINK) throw new Error('Архив содержит недопустимые ссылки.')
  if (type !== 0 && type !== (isFolder ? FOLDER : REGULAR)) throw new Error('Недопустимый объект внутри набора.')
  if (record.isEncrypted()) throw new Error('Набор защищён паролем. Сохраните его без пароля.')
  if (!record.canDecodeFileData()) throw new Error('Набор сжат неизвестным способом.')
}

/** The content of an entry in memory. */
export async function readEntry(archive: ZipFile, { record }: ArchiveEntry): Promise<Buffer> {
  try {
    const content = await buffer(await archive.openReadStreamPromise(record))
    if (crc32(content) !== record.crc32) throw new Error('The checksum is wrong')
    return content
  } catch (error) {
    throw damaged(error)
  }
}

/** Writes all entries into a new folder and returns when they are safe on the disk. */
export async function unpackEntries(
  archive: ZipFile,
  entries: readonly ArchiveEntry[],
  folder: string,
  signal: AbortSignal,
): Promise<void> {
  for (const { name, record } of entries) {
    const path = join(folder, name)
    await mkdir(name.endsWith('/') ? path : dirname(path), { recursive: true, mode: 0o700 })
    if (name.endsWith('/')) continue
    try {
      const target = createWriteStream(path, { flags: 'wx', mode: 0o600, flush: true })
      await pipeline(await archive.openReadStreamPromise(record), checkSum(record.crc32), target, { signal })
    } catch (error) {
      throw damaged(error)
    }
  }
}

/** Lets everything through and fails at the end when it was not what was packed. */
function checkSum(expected: number): Transform {
  let sum = 0
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      sum = crc32(chunk, sum)
      done(null, chunk)
    },
    flush: (done) => done(sum === expected ? null : new Error('The checksum is wrong')),
  })
}
