import { keepTidy } from '../page/tidy-up.ts'
import { type ExchangeFile, createExchangeFile, strideOf, type PictureSize } from './exchange-file.ts'
import type { PaintedPiece } from './painted-pieces.ts'

/** A page that has not painted for so long gives back what it needs only for that. */
const REST_MS = 2_000
/** Titles lie over a program. They stand for a while, and have to begin to fade as soon as they are hidden. */
const TITLE_REST_MS = 30_000

/** Writes what the page paints into the file that native code reads. */
let file: ExchangeFile
let size: PictureSize
let stride: number
let restMs = REST_MS
let canvas: Canvas | undefined
/** Where the picture painted last shows something. Nothing before the first one, whose rest lies nowhere yet. */
let former: readonly PaintedPiece[] | undefined
let resting: ReturnType<typeof setTimeout> | undefined

/** The picture painted last. */
interface Canvas {
  readonly picture: Uint8Array<ArrayBuffer>
  /** The same, with room behind it: the browser counts the last row of a piece as a whole one. */
  readonly pixels: Uint8Array<ArrayBuffer>
}

interface Painting {
  readonly frame: VideoFrame
  readonly pieces: readonly PaintedPiece[]
}

interface Beginning extends PictureSize {
  readonly mark: string
  readonly transparent: boolean
}

const offsetOf = ({ x, y }: PaintedPiece) => y * stride + x * 4

const rowsOf = ({ y, height }: PaintedPiece) => ({ top: y, bottom: y + height })

function openCanvas(): Canvas {
  const pixels = new Uint8Array(stride * (size.height + 1))
  return { pixels, picture: pixels.subarray(0, stride * size.height) }
}

function clear({ picture }: Canvas, piece: PaintedPiece): void {
  for (let row = 0; row < piece.height; row++) {
    const start = offsetOf(piece) + row * stride
    picture.fill(0, start, start + piece.width * 4)
  }
}

async function begin({ mark, transparent, width, height }: Beginning): Promise<void> {
  size = { width, height }
  if (transparent) restMs = TITLE_REST_MS
  stride = strideOf(size.width)
  file = await createExchangeFile(mark, stride * size.height)
}

async function paint({ frame, pieces }: Painting): Promise<void> {
  clearTimeout(resting)
  const own = (canvas ??= openCanvas())
  const { pixels, picture } = own
  if (JSON.stringify(pieces) !== JSON.stringify(former)) for (const piece of former ?? []) clear(own, piece)
  for (const piece of pieces) {
    const { width, height, top } = piece
    const rect = { x: 0, y: top, width, height }
    await frame.copyTo(pixels, { format: 'BGRA', rect, layout: [{ offset: offsetOf(piece), stride }] })
  }
  frame.close()
  file.write(picture, size, former && [...former, ...pieces].map(rowsOf))
  former = pieces
  resting = setTimeout(() => (canvas = undefined), restMs)
}

self.onmessage = async ({ data }: MessageEvent<Painting | Beginning>) => {
  if ('mark' in data) await begin(data)
  else await paint(data)
  // Ready for the next one.
  self.postMessage(null)
}

keepTidy()
