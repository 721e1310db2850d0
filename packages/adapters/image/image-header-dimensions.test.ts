import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readImageHeaderDimensions } from './image-header-dimensions.ts'

let folder = ''
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'image-header-'))))
afterAll(() => rm(folder, { recursive: true }))

const bytes = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part, 'latin1') : Buffer.from(part))))
const zeros = (count: number) => Array<number>(count).fill(0)

const png = (width: number[]) => bytes('\x89PNG\r\n\x1a\n', zeros(8), width, [0, 0, 0, 2])
const bmp = (headerSize: number, size: number[]) => bytes('BM', zeros(12), [headerSize, 0, 0, 0], size, zeros(8))
const webp = (chunk: string, ...rest: number[]) => bytes('RIFF', zeros(4), 'WEBP', chunk, rest)
const frame = (marker: number) => [0xff, marker, 0, 17, 8, 0, 3, 1, 4]
const jpeg = (...rest: number[]) => bytes([0xff, 0xd8], rest)

async function sizeOf(content: Buffer): Promise<unknown> {
  const path = join(folder, 'picture')
  await writeFile(path, content)
  return readImageHeaderDimensions(path).then(
    ({ width, height }) => [width, height],
    ({ code }) => code,
  )
}

const REFUSED = 'IMAGE_HEADER_INVALID'

test.each<[string, Buffer, unknown]>([
  ['PNG', png([0, 0, 1, 0]), [256, 2]],
  ['PNG of no width', png([0, 0, 0, 0]), REFUSED],
  ['GIF', bytes('GIF89a', [3, 0, 0, 1]), [3, 256]],
  ['BMP of the old kind', bmp(12, [3, 0, 4, 0]), [3, 4]],
  ['BMP from the top down', bmp(40, [3, 0, 0, 0, 0xfc, 0xff, 0xff, 0xff]), [3, 4]],
  ['BMP of negative width', bmp(40, [0xfc, 0xff, 0xff, 0xff, 3, 0, 0, 0]), REFUSED],
  ['BMP of an unknown header', bmp(13, [3, 0, 0, 0, 3, 0, 0, 0]), REFUSED],
  ['WebP, extended', webp('VP8X', ...zeros(8), 2, 0, 0, 3, 0, 0), [3, 4]],
  ['WebP, lossy, with scaling bits', webp('VP8 ', ...zeros(7), 0x9d, 1, 0x2a, 3, 0x40, 4, 0x80), [3, 4]],
  ['WebP, lossy, without its start code', webp('VP8 ', ...zeros(10), 3, 0, 4, 0), REFUSED],
  ['WebP, lossless', webp('VP8L', ...zeros(4), 0x2f, 2, 0xc0, 0, 0), [3, 4]],
  ['JPEG', jpeg(0xff, 0xe0, 0, 4, 9, 9, 0xff, 0x01, ...frame(0xc2)), [260, 3]],
  ['JPEG with fill bytes', jpeg(...Array<number>(9000).fill(0xff), ...frame(0xc0).slice(1)), [260, 3]],
  ['JPEG with stray bytes between its parts', jpeg(0xff, 0xe1, 0, 4, 9, 9, 0x3f, 0xff, 0, 0x3e, ...frame(0xc0)), [260, 3]],
  ['JPEG of nothing but fill bytes', Buffer.concat([jpeg(), Buffer.alloc(200_000, 0xff)]), REFUSED],
  ['JPEG whose scan begins first', jpeg(0xff, 0xda, ...frame(0xc0)), REFUSED],
  ['JPEG cut off before its width', jpeg(...frame(0xc0).slice(0, 8)), REFUSED],
  ['JPEG with a table that is no frame', jpeg(...frame(0xc4)), REFUSED],
  ['text', Buffer.from('a text that says nothing about any picture'), REFUSED],
  ['nothing', Buffer.alloc(0), REFUSED],
])('%s', async (_name, content, expected) => {
  expect(await sizeOf(content)).toEqual(expected)
})
