import { fileExtension } from '#contracts/material/file-extensions.ts'
import { openMedia, type MediaFile } from '../files/media-files.ts'

const BOX_HEAD = 16
/** Files are not made of more of them at the top. */
const MOST_BOXES = 4096
const MATROSKA_SEGMENT = 0x18538067

/**
 * Where the last box ends by its own word. One of size 0 goes to the end of the file, whatever that is. Some cameras write notes of
 * their own behind the boxes: only those with pictures or sound tell what lacks.
 */
async function endOfBoxes(file: MediaFile, size: number): Promise<number> {
  const head = Buffer.alloc(BOX_HEAD)
  let at = 0
  for (let box = 0; box < MOST_BOXES && at + 8 <= size; ++box) {
    const isLarge = (await file.read(head, at)) === BOX_HEAD && head.readUInt32BE(0) === 1
    const length = isLarge ? Number(head.readBigUInt64BE(8)) : head.readUInt32BE(0)
    if (length < 8 || (at + length > size && head.toString('latin1', 4, 8) !== 'mdat')) return size
    at += length
  }
  return at
}

/** A number of Matroska: the zeros before its first bit tell how many bytes it has. Nothing when the size is not known. */
function sizeAt(bytes: Buffer, at: number): { readonly value: number | undefined; readonly next: number } {
  const length = Math.clz32(bytes[at] ?? 0) - 23
  const mask = 2 ** (8 - length) - 1
  const digits = bytes.subarray(at, at + length)
  const isUnknown = digits.every((digit, index) => (index === 0 ? (digit & mask) === mask : digit === 0xff))
  const value = digits.reduce((sum, digit, index) => sum * 256 + (index === 0 ? digit & mask : digit), 0)
  return { value: isUnknown ? undefined : value, next: at + length }
}

async function endOfSegment(file: MediaFile, size: number): Promise<number> {
  const head = Buffer.alloc(256)
  await file.read(head, 0)
  const { value: headLength = 0, next } = sizeAt(head, 4)
  const segment = next + headLength
  if (segment + 12 > head.length || head.readUInt32BE(segment) !== MATROSKA_SEGMENT) return size
  const { value, next: content } = sizeAt(head, segment + 4)
  return value === undefined ? size : content + value
}

const READERS: Readonly<Record<string, typeof endOfBoxes>> = {
  mp4: endOfBoxes,
  mov: endOfBoxes,
  m4v: endOfBoxes,
  mkv: endOfSegment,
  webm: endOfSegment,
}

/** The share of a film that is not there yet although its head speaks of it: somebody is still copying it, or stopped to. */
export async function missingPart(path: string): Promise<number> {
  const readEnd = READERS[fileExtension(path)]
  if (!readEnd) return 0
  const file = await openMedia(path)
  try {
    const { size } = await file.stat()
    const end = await readEnd(file, size)
    return end > size ? 1 - size / end : 0
  } finally {
    file.close()
  }
}
