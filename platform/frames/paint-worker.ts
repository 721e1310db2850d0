import { type ExchangeFile, createExchangeFile, strideOf, type PictureSize } from './exchange-file.ts'
import type { PaintedPiece } from './painted-pieces.ts'

/** Writes what the page paints into the file that native code reads. */
let file: ExchangeFile
let size: PictureSize
let picture: Uint8Array<ArrayBuffer>
/** The same, with room behind it: the browser counts the last row of a piece as a whole one. */
let pixels: Uint8Array<ArrayBuffer>
let stride: number
let former: readonly PaintedPiece[] = []
let isFirst = true

interface Painting {
  readonly frame: VideoFrame
  readonly pieces: readonly PaintedPiece[]
}

const offsetOf = ({ x, y }: PaintedPiece) => y * stride + x * 4

const rowsOf = ({ y, height }: PaintedPiece) => ({ top: y, bottom: y + height })

function clear(piece: PaintedPiece): void {
  for (let row = 0; row < piece.height; row++) {
    const start = offsetOf(piece) + row * stride
    picture.fill(0, start, start + piece.width * 4)
  }
}

async function begin(mark: string, wanted: PictureSize): Promise<void> {
  size = wanted
  stride = strideOf(size.width)
  file = await createExchangeFile(mark, stride * size.height)
  pixels = new Uint8Array(stride * (size.height + 1))
  picture = pixels.subarray(0, stride * size.height)
}

self.onmessage = async ({ data }: MessageEvent<Painting | ({ readonly mark: string } & PictureSize)>) => {
  if ('mark' in data) await begin(data.mark, data)
  else {
    const { frame, pieces } = data
    if (JSON.stringify(pieces) !== JSON.stringify(former)) former.forEach(clear)
    const changed = [...former, ...pieces]
    former = pieces
    for (const piece of pieces) {
      const { width, height, top } = piece
      const rect = { x: 0, y: top, width, height }
      await frame.copyTo(pixels, { format: 'BGRA', rect, layout: [{ offset: offsetOf(piece), stride }] })
    }
    frame.close()
    // The first picture has none before it, whose rest it could keep.
    file.write(picture, size, isFirst ? undefined : changed.map(rowsOf))
    isFirst = false
  }
  // Ready for the next one.
  self.postMessage(null)
}
