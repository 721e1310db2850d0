import { codedError } from '#contracts/core/coded-error.ts'
import { openMedia, type MediaFile } from '../files/media-files.ts'

export interface ImageDimensions {
  readonly width: number
  readonly height: number
}

const HEADER_BYTES = 32
const MAX_JPEG_MARKERS = 65_536
/** Any number of these may stand before a marker; no camera writes many. */
const MAX_FILL_BYTES = 65_536
const FILL_BLOCK_BYTES = 4_096

/** The size of a picture from the first bytes of its file, before any decoder touches it. */
export async function readImageHeaderDimensions(path: string): Promise<ImageDimensions> {
  const file = await openMedia(path)
  try {
    const header = await readAt(file, 0, HEADER_BYTES)
    const format = FORMATS.find(({ matches }) => matches(header))
    const size = await format?.read(header, file)
    if (size && isLength(size.width) && isLength(size.height)) return size
  } finally {
    file.close()
  }
  throw codedError('IMAGE_HEADER_INVALID', 'Не удалось прочитать размер изображения.')
}

/** Whether the file is a HEIC or its like, whatever its name. Only a decoder knows how large these are. */
export async function isPhonePhoto(path: string): Promise<boolean> {
  const file = await openMedia(path)
  try {
    return text(await readAt(file, 4, 4), 0, 4) === 'ftyp'
  } finally {
    file.close()
  }
}

const isLength = (value: number): boolean => Number.isSafeInteger(value) && value > 0

/** Fewer bytes than asked for at the end of the file. */
async function readAt(file: MediaFile, position: number, length: number): Promise<Buffer> {
  const buffer = Buffer.alloc(length)
  return buffer.subarray(0, await file.read(buffer, position))
}

type Size = ImageDimensions | undefined

interface Format {
  readonly matches: (header: Buffer) => boolean
  readonly read: (header: Buffer, file: MediaFile) => Size | Promise<Size>
}

const text = (bytes: Buffer, start: number, end: number): string => bytes.toString('latin1', start, end)

const FORMATS: readonly Format[] = [
  {
    matches: (header) => header.length >= 24 && text(header, 0, 8) === '\x89PNG\r\n\x1a\n',
    read: (header) => ({ width: header.readUInt32BE(16), height: header.readUInt32BE(20) }),
  },
  {
    matches: (header) => header.length >= 10 && ['GIF87a', 'GIF89a'].includes(text(header, 0, 6)),
    read: (header) => ({ width: header.readUInt16LE(6), height: header.readUInt16LE(8) }),
  },
  { matches: (header) => header.length >= 26 && text(header, 0, 2) === 'BM', read: readBmp },
  {
    matches: (header) => header.length >= 25 && text(header, 0, 4) === 'RIFF' && text(header, 8, 12) === 'WEBP',
    read: readWebp,
  },
  { matches: (header) => header.length >= 2 && header.readUInt16BE(0) === 0xffd8, read: (_header, file) => readJpeg(file) },
]

function readBmp(header: Buffer): Size {
  const headerSize = header.readUInt32LE(14)
  if (headerSize === 12) return { width: header.readUInt16LE(18), height: header.readUInt16LE(20) }
  // A bitmap stored from the top down has a negative height.
  if (headerSize >= 40) return { width: header.readInt32LE(18), height: Math.abs(header.readInt32LE(22)) }
  return undefined
}

function readWebp(header: Buffer): Size {
  const chunk = text(header, 12, 16)
  if (chunk === 'VP8X' && header.length >= 30)
    return { width: 1 + header.readUIntLE(24, 3), height: 1 + header.readUIntLE(27, 3) }
  // The two highest bits say how the picture is to be scaled.
  if (chunk === 'VP8 ' && header.length >= 30 && header.readUIntBE(23, 3) === 0x9d012a)
    return { width: header.readUInt16LE(26) & 0x3fff, height: header.readUInt16LE(28) & 0x3fff }
  if (chunk === 'VP8L' && header[20] === 0x2f) {
    const packed = header.readUInt32LE(21)
    return { width: 1 + (packed & 0x3fff), height: 1 + ((packed >>> 14) & 0x3fff) }
  }
  return undefined
}

const END_OF_IMAGE = 0xd9
const START_OF_SCAN = 0xda
const isStartOfFrame = (marker: number): boolean => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
const isAlone = (marker: number): boolean => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)

async function readJpeg(file: MediaFile): Promise<Size> {
  let position = 2
  for (let count = 0; count < MAX_JPEG_MARKERS; count++) {
    const found = await findMarker(file, position)
    if (!found || found.marker === END_OF_IMAGE || found.marker === START_OF_SCAN) return undefined
    position = found.end
    if (isAlone(found.marker)) continue
    // The length counts its own two bytes; after it stand the precision, the height and the width.
    const segment = await readAt(file, position, 7)
    if (segment.length < 2 || segment.readUInt16BE(0) < 2) return undefined
    if (isStartOfFrame(found.marker))
      return segment.length < 7 ? undefined : { width: segment.readUInt16BE(5), height: segment.readUInt16BE(3) }
    position += segment.readUInt16BE(0)
  }
  return undefined
}

/** The next marker, behind its fill bytes. Photo programs leave a few stray bytes before it, and every decoder passes over them. */
async function findMarker(file: MediaFile, start: number): Promise<{ marker: number; end: number } | undefined> {
  // Blocks overlap: a marker has two bytes.
  for (let position = start; position < start + MAX_FILL_BYTES; position += FILL_BLOCK_BYTES - 1) {
    const block = await readAt(file, position, FILL_BLOCK_BYTES)
    const index = block.findIndex((byte, at) => byte === 0xff && ![undefined, 0, 0xff].includes(block[at + 1]))
    if (index >= 0) return { marker: block.readUInt8(index + 1), end: position + index + 2 }
    if (block.length < FILL_BLOCK_BYTES) return undefined
  }
  return undefined
}
