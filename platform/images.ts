import { spawn } from 'node:child_process'
import { crc32, deflateSync } from 'node:zlib'
import { codedError } from '#contracts/core/coded-error.ts'
import type { Images, StudioImage } from './shell.ts'

export interface Raster {
  readonly width: number
  readonly height: number
  /** Four bytes a pixel, rows top down. */
  readonly rgba: Uint8Array
}

/** Icons and thumbnails need no more; a photograph at full size would fill the main process. */
const WIDEST = 2_048

const rasters = new WeakMap<StudioImage, Raster>()

/** The pixels of a picture made here. */
export function rasterOf(image: StudioImage): Raster {
  const raster = rasters.get(image)
  if (!raster) throw new TypeError('Not a picture of this module')
  return raster
}

/** Every pixel becomes the average of the pixels it stands for; transparent ones lend it no colour. */
export function shrink({ width, height, rgba }: Raster, newWidth: number): Raster {
  const newHeight = Math.max(1, Math.round((height * newWidth) / width))
  const result = new Uint8Array(newWidth * newHeight * 4)
  for (let y = 0; y < newHeight; y++) {
    const top = Math.floor((y * height) / newHeight)
    const bottom = Math.max(top + 1, Math.floor(((y + 1) * height) / newHeight))
    for (let x = 0; x < newWidth; x++) {
      const left = Math.floor((x * width) / newWidth)
      const right = Math.max(left + 1, Math.floor(((x + 1) * width) / newWidth))
      let [red, green, blue, alpha] = [0, 0, 0, 0]
      for (let row = top; row < bottom; row++) {
        for (let at = (row * width + left) * 4; at < (row * width + right) * 4; at += 4) {
          const weight = rgba[at + 3] ?? 0
          red += (rgba[at] ?? 0) * weight
          green += (rgba[at + 1] ?? 0) * weight
          blue += (rgba[at + 2] ?? 0) * weight
          alpha += weight
        }
      }
      const to = (y * newWidth + x) * 4
      const visible = alpha || 1
      result[to] = red / visible
      result[to + 1] = green / visible
      result[to + 2] = blue / visible
      result[to + 3] = alpha / ((bottom - top) * (right - left))
    }
  }
  return { width: newWidth, height: newHeight, rgba: result }
}

function pngPart(name: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(name), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length)
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}

function encodePng({ width, height, rgba }: Raster): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width)
  header.writeUInt32BE(height, 4)
  // Eight bits a channel, colour with transparency.
  header.set([8, 6], 8)
  const rowLength = width * 4
  const rows = Buffer.alloc(height * (rowLength + 1))
  for (let y = 0; y < height; y++) rows.set(rgba.subarray(y * rowLength, (y + 1) * rowLength), y * (rowLength + 1) + 1)
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  return Buffer.concat([signature, pngPart('IHDR', header), pngPart('IDAT', deflateSync(rows)), pngPart('IEND', Buffer.alloc(0))])
}

function createImage(raster: Raster): StudioImage {
  const png = () => (raster.width === 0 ? Buffer.alloc(0) : encodePng(raster))
  const image: StudioImage = Object.freeze({
    isEmpty: () => raster.width === 0,
    size: () => ({ width: raster.width, height: raster.height }),
    resize: ({ width }: { readonly width: number }) =>
      raster.width === 0 || width >= raster.width ? image : createImage(shrink(raster, Math.max(1, Math.round(width)))),
    toPng: png,
    toDataUrl: () => `data:image/png;base64,${png().toString('base64')}`,
  })
  rasters.set(image, raster)
  return image
}

/** A picture as the decoder hands it over: a few lines of text with its size, then its pixels. */
function parseRaster(output: Buffer): Raster {
  const end = output.indexOf('ENDHDR\n')
  const head = output.toString('latin1', 0, Math.max(end, 0))
  const read = (name: string) => Number(new RegExp(`^${name} (\\d+)$`, 'm').exec(head)?.[1] ?? 0)
  return { width: read('WIDTH'), height: read('HEIGHT'), rgba: output.subarray(end + 7) }
}

/** Decodes in a process of its own: a damaged file can't take the studio down. What is no picture comes out empty. */
function decode(source: string, input?: Uint8Array): Promise<StudioImage> {
  const scale = `scale='min(iw,${WIDEST})':-1:flags=area`
  const output = ['-frames:v', '1', '-vf', scale, '-pix_fmt', 'rgba', '-c:v', 'pam', '-f', 'image2pipe', 'pipe:1']
  const decoder = spawn('ffmpeg', ['-v', 'error', '-i', source, ...output], { stdio: ['pipe', 'pipe', 'ignore'] })
  const chunks: Buffer[] = []
  decoder.stdout.on('data', (chunk: Buffer) => chunks.push(chunk))
  // A decoder that has seen enough closes its input early.
  decoder.stdin.on('error', () => undefined)
  decoder.stdin.end(input)
  return new Promise((resolve, reject) => {
    decoder.once('error', (cause) =>
      reject(codedError('IMAGE_DECODER_MISSING', 'Pictures can\'t be read: "ffmpeg" is not installed.', { cause })),
    )
    decoder.once('close', () => resolve(createImage(parseRaster(Buffer.concat(chunks)))))
  })
}

/** Icons and thumbnails: read, made smaller, handed to pages and windows. */
export const images: Images = Object.freeze({
  fromFile: (path: string) => decode(`file:${path}`),
  fromPng: (bytes: Uint8Array) => decode('pipe:0', bytes),
})
