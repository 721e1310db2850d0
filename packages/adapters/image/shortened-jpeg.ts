import sharp from 'sharp'

/** Of the rows, the last ones. Less than one row of blocks can't be lost. */
const MAX_MISSING = 0.02
const BLOCK_ROWS = 16

const COEFFICIENTS = 64
const LOOK = { width: 64, height: 400 } as const
/** Above the first missing row a look at the picture already differs, for it is smaller than the picture. */
const BLURRED_ROWS = 3
/** Holds no marker, and is short: decoders give up on a file with much of it. */
const NOISE = Buffer.from(Array.from({ length: 48 }, (_, index) => (index * index * 31 + index * 7) % 251))

/** Whether a JPEG file without its end still holds as good as all of its picture. */
export async function isNearlyWhole(file: Buffer, height: number): Promise<boolean> {
  if (!hasAllPasses(file)) return false
  // Decoders fill what is missing with something: where another end gives another picture, nothing came from the file.
  const [one, other] = await Promise.all([look(file), look(Buffer.concat([file, NOISE]))])
  const difference = one.findIndex((value, index) => value !== other[index])
  const present = difference < 0 ? LOOK.height : Math.floor(difference / LOOK.width)
  return present + BLURRED_ROWS >= LOOK.height * (1 - Math.max(MAX_MISSING, BLOCK_ROWS / height))
}

function look(file: Buffer): Promise<Buffer> {
  const picture = sharp(file, { failOn: 'none', limitInputPixels: false })
  return picture
    .resize({ ...LOOK, fit: 'fill', kernel: 'cubic' })
    .greyscale()
    .raw()
    .toBuffer()
}

/** A picture may come in several passes, each finer than the one before. Whether the last of them has begun. */
function hasAllPasses(file: Buffer): boolean {
  /** Of each component, the bits that its coefficients still lack. */
  const lacking = new Map<number, number[]>()
  for (const header of scanHeaders(file)) {
    const count = header.readUInt8(0)
    const [from = 0, to = 0, bits = 0] = header.subarray(1 + 2 * count)
    for (let index = 0; index < count; index++) {
      const component = header.readUInt8(1 + 2 * index)
      const own = lacking.get(component) ?? Array<number>(COEFFICIENTS).fill(1)
      lacking.set(component, own.fill(bits & 0x0f, from, to + 1))
    }
  }
  return lacking.size > 0 && [...lacking.values()].flat().every((bits) => bits === 0)
}

const START_OF_SCAN = 0xda

function* scanHeaders(file: Buffer): Generator<Buffer> {
  let position = file.indexOf(0xff)
  while (position >= 0 && position + 4 <= file.length) {
    const marker = file.readUInt8(position + 1)
    // Escaped bytes, fill bytes and lone markers have no length.
    const isSegment = marker >= 0xc0 && marker < 0xff && !(marker >= 0xd0 && marker <= 0xd9)
    const end = position + 2 + (isSegment ? file.readUInt16BE(position + 2) : 0)
    if (marker === START_OF_SCAN && end <= file.length) yield file.subarray(position + 4, end)
    position = file.indexOf(0xff, marker === 0xff ? position + 1 : end)
  }
}
