import { fileExtension } from '#contracts/material/file-extensions.ts'
import { openMedia, type MediaFile } from '../files/media-files.ts'

/** What a copy for the page's players is made of: other samples, or the same ones behind a head that is right. */
export type PlayableCopyKind = 'wav' | 'flac' | 'mp4'

const LOOK_BYTES = 64 * 1024
/** Rates are compared at so many places of a file. */
const PLACES = 5

/** Whether the page's players need a copy of a file: they don't know its kind, or would take its length and its places for others. */
export async function playableCopyKind(path: string): Promise<PlayableCopyKind | undefined> {
  const extension = fileExtension(path)
  if (extension === 'aif' || extension === 'aiff') return 'wav'
  // These never tell their length: players guess it from how they begin.
  if (extension === 'aac') return 'mp4'
  const find = { m4a: isAppleLossless, mp4: isAppleLossless, mp3: hidesLength, wav: isPackedWave }[extension]
  if (!find) return undefined
  const file = await openMedia(path)
  try {
    if (!(await find(file, (await file.stat()).size))) return undefined
    return extension === 'mp3' ? 'mp4' : 'flac'
  } finally {
    file.close()
  }
}

async function readAt(file: MediaFile, position: number, length = LOOK_BYTES): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  return bytes.subarray(0, await file.read(bytes, position))
}

async function isAppleLossless(file: MediaFile, size: number): Promise<boolean> {
  for (let at = 0; at + 16 <= size;) {
    const head = await readAt(file, at, 16)
    if (head.length < 16) return false
    // What tells the kind of sound stands before all tables.
    if (head.toString('latin1', 4, 8) === 'moov') return /stsd.{12}alac/s.test((await readAt(file, at)).toString('latin1'))
    const length = head.readUInt32BE(0)
    const whole = length === 1 ? Number(head.readBigUInt64BE(8)) : length
    if (whole < 8) return false
    at += whole
  }
  return false
}

/** What the page's players know in WAV files: whole numbers, floats, two kinds of telephones, mp3, and newer heads of these. */
const PLAYED_WAVES = [1, 3, 6, 7, 0x55, 0xfffe]

/** Dictaphones pack their samples in ways that the page's players don't know. */
async function isPackedWave(file: MediaFile): Promise<boolean> {
  const bytes = await readAt(file, 0)
  const at = bytes.indexOf('fmt ')
  return at >= 0 && at + 10 <= bytes.length && !PLAYED_WAVES.includes(bytes.readUInt16LE(at + 8))
}

interface Mp3Frame {
  readonly at: number
  readonly length: number
  readonly bitrate: number
}

/** In kbit/s, of version 1 and of the later ones. */
const BITRATES = [
  [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
] as const
const SAMPLE_RATES = [44_100, 48_000, 32_000] as const

function frameAt(bytes: Buffer, at: number): Mp3Frame | undefined {
  if (at + 4 > bytes.length) return undefined
  const head = bytes.readUInt32BE(at)
  const version = (head >>> 19) & 3
  const isThirdLayer = head >>> 21 === 0x7ff && ((head >>> 17) & 3) === 1
  const bitrate = BITRATES[version === 3 ? 0 : 1][((head >>> 12) & 15) - 1]
  const sampleRate = SAMPLE_RATES[(head >>> 10) & 3]
  if (!isThirdLayer || version === 1 || !bitrate || !sampleRate) return undefined
  const perBit = version === 3 ? 144_000 : 72_000
  const rate = sampleRate / { 3: 1, 2: 2, 0: 4 }[version as 0 | 2 | 3]
  return { at, bitrate, length: Math.floor((perBit * bitrate) / rate) + ((head >>> 9) & 1) }
}

/** The frames that follow each other in these bytes; a single one may be chance. */
function framesIn(bytes: Buffer): readonly Mp3Frame[] {
  for (let start = 0; start < bytes.length; ++start) {
    const frames: Mp3Frame[] = []
    for (let frame = frameAt(bytes, start); frame; frame = frameAt(bytes, frame.at + frame.length)) frames.push(frame)
    if (frames.length > 2) return frames
  }
  return []
}

/** Without a table at its beginning, or with one for a file that was longer, an mp3 of variable rate is a guess. */
async function hidesLength(file: MediaFile, size: number): Promise<boolean> {
  const tag = await readAt(file, 0, 10)
  const isTagged = tag.toString('latin1', 0, 3) === 'ID3' && tag.length === 10
  const begin = isTagged ? 10 + [6, 7, 8, 9].reduce((sum, index) => sum * 128 + (tag[index] ?? 0), 0) : 0
  const bytes = await readAt(file, begin)
  const frames = framesIn(bytes)
  const [first] = frames
  if (!first) return false

  const head = bytes.subarray(first.at, first.at + first.length)
  const table = Math.max(head.indexOf('Xing'), head.indexOf('Info'))
  if (table >= 0) {
    const flags = head.readUInt32BE(table + 4)
    const told = flags & 2 ? head.readUInt32BE(table + (flags & 1 ? 12 : 8)) : 0
    return told > size - begin - first.at + first.length
  }
  if (head.includes('VBRI')) return false
  const bitrates = new Set(frames.map(({ bitrate }) => bitrate))
  for (let place = 1; place < PLACES && bitrates.size === 1; ++place)
    for (const { bitrate } of framesIn(await readAt(file, begin + Math.floor(((size - begin) * place) / PLACES))))
      bitrates.add(bitrate)
  return bitrates.size > 1
}
