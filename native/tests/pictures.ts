import { closeSync, openSync, readSync } from 'node:fs'
import { crc32, deflateSync } from 'node:zlib'
import type { TextureInfo } from '#contracts/frame/frame-texture.ts'

export type Colour = readonly [red: number, green: number, blue: number, alpha: number]

/** A PNG file made of what `colourAt` answers for each pixel. */
export function pngOf(width: number, height: number, colourAt: (x: number, y: number) => Colour): Buffer {
  const rows = Buffer.alloc(height * (1 + width * 4))
  for (let y = 0; y < height; y++) for (let x = 0; x < width; x++) rows.set(colourAt(x, y), y * (1 + width * 4) + 1 + x * 4)
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 6], 8)
  const chunk = (name: string, data: Uint8Array) => {
    const body = Buffer.concat([Buffer.from(name), data])
    const frame = Buffer.alloc(8)
    frame.writeUInt32BE(data.length, 0)
    frame.writeUInt32BE(crc32(body), 4)
    return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
  }
  const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows, { level: 1 })),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

export interface Picture {
  readonly width: number
  readonly height: number
  at(x: number, y: number): Colour
}

// How a provider's file is laid out: a header, then slots of equal size.
const HEADER_BYTES = 16_384
const SLOT_BYTES = (8192 * 4608 * 4 * 3) / 2

const strideOf = (width: number) => Math.ceil((width * 4) / 64) * 64

/** Some rows of a held texture, read straight from shared memory. */
export function rowsOf({ codedSize, handle }: TextureInfo, top: number, count: number): Buffer {
  const stride = strideOf(codedSize.width)
  const pixels = Buffer.alloc(stride * count)
  const file = openSync(`/dev/shm/${process.env['LYR_FRAME_RUN']}/${handle.provider}`, 'r')
  readSync(file, pixels, 0, pixels.length, HEADER_BYTES + handle.slot * SLOT_BYTES + top * stride)
  closeSync(file)
  return pixels
}

/** The pixels of a held texture. */
export function pictureOf(textureInfo: TextureInfo): Picture {
  const { width, height } = textureInfo.codedSize
  const stride = strideOf(width)
  const pixels = rowsOf(textureInfo, 0, height)
  return {
    width,
    height,
    at(x, y) {
      const [blue = 0, green = 0, red = 0, alpha = 0] = pixels.subarray(y * stride + x * 4)
      return [red, green, blue, alpha]
    },
  }
}
