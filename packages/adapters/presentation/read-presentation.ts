import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import { crc32 } from 'node:zlib'
import { fromRandomAccessReaderPromise, openPromise, RandomAccessReader, type Entry, type ZipFile } from 'yauzl'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import { PRESENTATION_ROUTES, type PresentationAnalysis } from '#contracts/presentation/presentation-analysis.ts'
import {
  classifyPresentation,
  isSlideEntry,
  readSlideTraits,
  type SlideTraits,
} from '#domain/presentation/classify-presentation.ts'
import { openMedia } from '../files/media-files.ts'
import { whileHeard } from '../files/within-reach.ts'

const MAX_ENTRIES = 30_000
const MAX_SLIDES = 2_000
const MAX_PART_BYTES = 8 * 1024 * 1024
const MAX_TEXT_BYTES = 64 * 1024 * 1024

const PRESENTATION = 'ppt/presentation.xml'
const RELATIONS = 'ppt/_rels/presentation.xml.rels'
const HEADER_BYTES = 512
const ARCHIVE = { autoClose: false, decodeStrings: false }
/** So begins what stands at the end of an archive, and so long it is. */
const ARCHIVE_END = Buffer.from('PK\u0005\u0006')
const ARCHIVE_END_BYTES = 22
/** So far from the end of a file offices look for that. */
const ARCHIVE_TAIL_BYTES = 64 * 1024
/** Old decks and locked new ones are files of this kind, not archives. */
const COMPOUND_FILE = Buffer.from('d0cf11e0a1b11ae1', 'hex')
/** A deck with a password lies in a compound file, under a name of its own. */
const LOCKED = Buffer.from('EncryptedPackage', 'utf16le')
/** In an old deck the width and the height of its slides stand behind this. */
const SLIDE_SIZE = Buffer.from('0100e90328000000', 'hex')

const tooLarge = () => codedError('PPTX_PACKAGE_LIMIT', 'Презентация превышает допустимый размер подготовки.')
const tooMuchText = () => codedError('PPTX_PACKAGE_LIMIT', 'Слишком большой объём структуры презентации.')

/** Decks in the format before 2007 are told nothing about until a program has opened them. */
const LEGACY: PresentationAnalysis = Object.freeze({
  format: 'ppt-legacy',
  slideCount: 0,
  slideCountPending: true,
  complexity: 'complex',
  route: PRESENTATION_ROUTES.live,
  requiresReadOnly: true,
  hasAudio: true,
  hasVideo: true,
  reasons: ['формат PowerPoint 97–2003'],
})

/** Reads what a slide show consists of, without unpacking its pictures and films. */
export async function readPresentation(path: string): Promise<PresentationAnalysis> {
  const header = await readHeader(path)
  const isCompound = header.subarray(0, COMPOUND_FILE.length).equals(COMPOUND_FILE)
  if (fileExtension(path) === 'ppt') {
    if (header.length < HEADER_BYTES || (isCompound && !isCompoundHeader(header))) throw deckFaults.damaged('PPT_PACKAGE_INVALID')
    if (isCompound) return whileHeard(path, async () => ({ ...LEGACY, ...(await readLegacyShape(path)) }))
  }
  return whileHeard(path, async () => {
    if (isCompound && (await find(path, LOCKED))) throw deckFaults.locked()
    const archive = await openPromise(path, ARCHIVE)
      .catch((error: unknown) => openLonger(path, error))
      .catch(refuseDamaged)
    try {
      return await readPackage(archive)
    } finally {
      archive.close()
    }
  })
}

/** Whether it has fonts of its own. The list of its entries tells, and is read as it stands: decks may have thousands. */
export const bringsLetters = (path: string): Promise<boolean> =>
  whileHeard(path, async () => {
    const { size } = await stat(path)
    const end = await buffer(createReadStream(path, { start: Math.max(0, size - ARCHIVE_TAIL_BYTES) }))
    const mark = end.lastIndexOf(ARCHIVE_END)
    if (mark < 0) return false
    const [length, start] = [end.readUInt32LE(mark + 12), end.readUInt32LE(mark + 16)]
    return (await buffer(createReadStream(path, { start, end: start + length - 1 }))).includes('.fntdata')
  }).catch(() => false)

/** Some sites add a line break, or a whole page, to every file that they send. The office passes over what follows an archive. */
async function openLonger(path: string, error: unknown): Promise<ZipFile> {
  const { size } = await stat(path)
  const start = Math.max(0, size - ARCHIVE_TAIL_BYTES)
  const end = (await buffer(createReadStream(path, { start }))).lastIndexOf(ARCHIVE_END)
  if (end < 0) throw error
  const reader = new (class extends RandomAccessReader {
    override _readStreamForRange(from: number, to: number) {
      return createReadStream(path, { start: from, end: to - 1 })
    }
  })()
  return fromRandomAccessReaderPromise(reader, start + end + ARCHIVE_END_BYTES, ARCHIVE)
}

async function readHeader(path: string): Promise<Buffer> {
  const file = await openMedia(path)
  try {
    const header = Buffer.alloc(HEADER_BYTES)
    return header.subarray(0, await file.read(header, 0))
  } finally {
    file.close()
  }
}

const isCompoundHeader = (header: Buffer): boolean =>
  header.readUInt16LE(28) === 0xfffe && [9, 12].includes(header.readUInt16LE(30))

/** So many bytes of the file from this mark on, or nothing. */
async function find(path: string, mark: Buffer, length = mark.length): Promise<Buffer | undefined> {
  let last = Buffer.alloc(0)
  for await (const chunk of createReadStream(path)) {
    const part = Buffer.concat([last, chunk as Buffer])
    const start = part.indexOf(mark)
    if (start >= 0 && start + length <= part.length) return part.subarray(start, start + length)
    last = part.subarray(-length)
  }
  return undefined
}

/** Most old decks are narrower than today's displays. */
async function readLegacyShape(path: string): Promise<Pick<PresentationAnalysis, 'aspectRatio'>> {
  const found = await find(path, SLIDE_SIZE, SLIDE_SIZE.length + 8)
  const [width = 0, height = 0] = found ? [found.readInt32LE(8), found.readInt32LE(12)] : []
  return width > 0 && height > 0 ? { aspectRatio: width / height } : {}
}

/** What the file system says is told as it is; everything else that fails here is the deck's fault. */
function refuseDamaged(cause: unknown): never {
  if (/^E[A-Z]+$/.test(errorCode(cause) ?? '')) throw cause
  throw deckFaults.damaged('PPTX_PACKAGE_INVALID', cause)
}

async function readPackage(archive: ZipFile): Promise<PresentationAnalysis> {
  if (archive.entryCount > MAX_ENTRIES) throw tooLarge()
  const records = await list(archive).catch(refuseDamaged)
  const entries = [...records.keys()]
  const presentation = records.get(PRESENTATION)
  const relations = records.get(RELATIONS)
  const slideRecords = [...records].filter(([name]) => isSlideEntry(name))
  if (!presentation || slideRecords.length === 0)
    throw codedError('PPTX_PACKAGE_INVALID', 'В файле не найдены слайды презентации.')
  if (slideRecords.length > MAX_SLIDES) throw tooLarge()
  const parts = [presentation, ...(relations ? [relations] : []), ...slideRecords.map(([, record]) => record)]
  // The archive is held to the sizes that it claims.
  const textBytes = parts.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0)
  if (textBytes > MAX_TEXT_BYTES || parts.some(({ uncompressedSize }) => uncompressedSize > MAX_PART_BYTES)) throw tooMuchText()

  const presentationXml = await readText(archive, presentation)
  const relationsXml = relations ? await readText(archive, relations) : ''
  const slides = new Map<string, SlideTraits>()
  for (const [name, record] of slideRecords) slides.set(name, readSlideTraits(await readText(archive, record)))
  return classifyPresentation({ entries, presentationXml, relationsXml, slides })
}

async function list(archive: ZipFile): Promise<ReadonlyMap<string, Entry>> {
  const records = new Map<string, Entry>()
  for await (const record of archive.eachEntry()) records.set(record.fileNameRaw.toString(), record)
  return records
}

async function readText(archive: ZipFile, record: Entry): Promise<string> {
  try {
    const content = await buffer(await archive.openReadStreamPromise(record))
    if (crc32(content) !== record.crc32) throw new Error('The checksum is wrong')
    return content.toString()
  } catch (error) {
    return refuseDamaged(error)
  }
}
