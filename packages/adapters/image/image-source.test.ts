import { execFileSync, spawnSync } from 'node:child_process'
import { closeSync, existsSync, readFileSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, readdir, rm, truncate, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { mountSilentShare } from '../files/test-silent-share.ts'
import { readImageHeaderDimensions } from './image-header-dimensions.ts'
import { createImageSource } from './image-source.ts'
import { createImageThumbnailer, MAX_PROCESS_BYTES, type RunImageTool } from './image-thumbnailer.ts'
import { createThumbnailProcesses } from './thumbnail-processes.ts'

const root = join(import.meta.dirname, '../../..')
// Below the packages that it needs.
const script = join(root, 'build/tests/thumbnail-worker.js')
const processes = createThumbnailProcesses({ script, maxBytes: MAX_PROCESS_BYTES })
const source = createImageSource({ thumbnailer: createImageThumbnailer({ processes }) })
let folder = ''
const at = (name: string) => join(folder, name)

/** What a camera writes that was held upright. */
const TURNED = Buffer.from('ffe10022457869660000' + '4d4d002a00000008' + '000101120003000000010006000000000000', 'hex')

beforeAll(async () => {
  const worker = { entryPoints: [join(root, 'apps/desktop/main/thumbnail-worker.ts')], outfile: script }
  await build({ ...worker, bundle: true, platform: 'node', format: 'esm', packages: 'external' })
  folder = await mkdtemp(join(tmpdir(), 'image-source-'))
  const vips = (...args: string[]) => execFileSync('vips', args, { cwd: folder, stdio: 'ignore' })
  vips('gaussnoise', 'noise.v', '640', '360')
  vips('cast', 'noise.v', 'picture.png', 'uchar')
  for (const name of ['plain.jpg', 'picture.WEBP', 'picture.gif', 'picture.heic', 'odd [1].png'])
    vips('copy', 'picture.png', name)
  await copyFile(at('picture.heic'), at('renamed.jpg'))
  vips('colourspace', 'picture.png', 'for print.jpg[strip]', 'cmyk')
  execFileSync('ffmpeg', ['-v', 'error', '-i', at('picture.png'), at('picture.bmp')])
  const plain = readFileSync(at('plain.jpg'))
  const withSegment = (segment: Buffer) => Buffer.concat([plain.subarray(0, 2), segment, plain.subarray(2)])
  // In a process of its own: its library would lead the tools of the system astray.
  const turn = "require('sharp')(process.argv[1]).withMetadata({ orientation: 6 }).toFile(process.argv[2])"
  execFileSync(process.execPath, ['-e', turn, at('picture.png'), at('turned.webp')], { cwd: root })
  vips('jpegsave', 'picture.png', 'passes.jpg', '--interlace')
  await writeFile(at('short.jpg'), plain.subarray(0, -40))
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1280x720', '-frames:v', '1', at('flat.jpg')])
  await writeFile(at('short flat.jpg'), readFileSync(at('flat.jpg')).subarray(0, -20))
  await writeFile(at('short passes.jpg'), readFileSync(at('passes.jpg')).subarray(0, -40))
  await writeFile(at('turned.jpeg'), withSegment(TURNED))
  await writeFile(
    at('odd colours.jpg'),
    withSegment(Buffer.from('\xff\xe2\0\x20ICC_PROFILE\0\x01\x01no real profile.', 'latin1')),
  )
})

afterAll(async () => {
  await source.dispose()
  await rm(folder, { recursive: true })
})

test.each([
  ['picture.png', 'png', [640, 360]],
  ['plain.jpg', 'jpg', [640, 360]],
  ['short.jpg', 'jpg', [640, 360]],
  ['short flat.jpg', 'jpg', [1280, 720]],
  ['short passes.jpg', 'jpg', [640, 360]],
  ['turned.jpeg', 'jpeg', [360, 640]],
  ['odd colours.jpg', 'jpg', [640, 360]],
  ['picture.WEBP', 'webp', [640, 360]],
  ['picture.gif', 'gif', [640, 360]],
  ['picture.bmp', 'bmp', [640, 360]],
  ['odd [1].png', 'png', [640, 360]],
])('%s is served as it is', async (name, format, [width = 0, height = 0]) => {
  const image = await source.prepare(at(name))
  expect(image).toMatchObject({ format, width, height, runtimeLocation: at(name) })
  await writeFile(at('thumbnail'), Buffer.from(image.thumbnailUrl.replace('data:image/png;base64,', ''), 'base64'))
  expect(await readImageHeaderDimensions(at('thumbnail'))).toEqual({ width: width > height ? 320 : 101, height: 180 })
})

test.each([
  ['picture.heic', [640, 360]],
  ['renamed.jpg', [640, 360]],
  // Pages do not follow its note that it lies on its side.
  ['turned.webp', [360, 640]],
  // Nor does everybody see the same colours in it.
  ['for print.jpg', [640, 360]],
])('%s, which pages can not show, is served as a PNG until it is disposed', async (name, size) => {
  const { width, height, runtimeLocation, dispose } = await source.prepare(at(name))
  expect([width, height]).toEqual(size)
  expect(await readImageHeaderDimensions(runtimeLocation)).toEqual({ width, height })
  expect(await readdir(join(runtimeLocation, '..'))).toEqual(expect.not.arrayContaining(['thumbnail.png']))
  await dispose()
  await dispose()
  expect(existsSync(join(runtimeLocation, '..'))).toBe(false)
})

test('the fingerprint follows the time of the file', async () => {
  const before = await source.prepare(at('plain.jpg'))
  expect(await before.isOutdated()).toBe(false)
  await utimes(at('plain.jpg'), 1, 1)
  expect(await before.isOutdated()).toBe(true)
  expect((await source.prepare(at('plain.jpg'))).fingerprint).not.toBe(before.fingerprint)
})

const pngOf = (width: number, height: number) => {
  const header = readFileSync(at('picture.png'))
  header.writeUInt32BE(width, 16)
  header.writeUInt32BE(height, 20)
  return header
}

test.each([
  ['missing.png', null, 'IMAGE_FILE_UNAVAILABLE'],
  ['text.png', () => Buffer.from('no picture at all, whatever its name says'), 'IMAGE_DECODE_CORRUPT'],
  ['film.heic', () => Buffer.from('\0\0\0\x18ftypisom and then a film'), 'IMAGE_DECODE_CORRUPT'],
  ['drawing.heif', () => Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'), 'IMAGE_DECODE_CORRUPT'],
  ['half.jpg', () => readFileSync(at('plain.jpg')).subarray(0, 20_000), 'IMAGE_DECODE_CORRUPT'],
  ['nine tenths.jpg', () => readFileSync(at('plain.jpg')).subarray(0, -10_000), 'IMAGE_DECODE_CORRUPT'],
  ['fewer passes.jpg', () => readFileSync(at('passes.jpg')).subarray(0, 40_000), 'IMAGE_DECODE_CORRUPT'],
  ['half.png', () => readFileSync(at('picture.png')).subarray(0, 20_000), 'IMAGE_DECODE_CORRUPT'],
  ['half.heic', () => readFileSync(at('picture.heic')).subarray(0, 9_000), 'IMAGE_DECODE_CORRUPT'],
  ['huge.png', () => pngOf(30_000, 30_000), 'IMAGE_MEMORY_LIMIT'],
  ['just too large.png', () => pngOf(16_384, 8_193), 'IMAGE_MEMORY_LIMIT'],
  // Passes the first look and fails at the decoder, which finds less than was promised.
  ['largest.png', () => pngOf(16_384, 8_192), 'IMAGE_DECODE_CORRUPT'],
  ['picture.svg', () => Buffer.from('<svg/>'), 'IMAGE_FORMAT_UNSUPPORTED'],
])('%s is refused', async (name, content, code) => {
  if (content) await writeFile(at(name), content())
  await expect(source.prepare(at(name))).rejects.toMatchObject({ code, message: expect.stringMatching(/[а-я]/) })
})

test('a file over the limit is refused before it is read', async () => {
  await writeFile(at('long.png'), '')
  await truncate(at('long.png'), 100 * 1024 * 1024 + 1)
  await expect(source.prepare(at('long.png'))).rejects.toMatchObject({ code: 'IMAGE_MEMORY_LIMIT' })
})

test('closing ends what runs and what waits, and leaves nothing behind', async () => {
  const folders = new Set<string>()
  const run: RunImageTool = (_command, _args, { cwd, signal }) =>
    new Promise((_resolve, reject) => {
      folders.add(cwd)
      signal.addEventListener('abort', () => reject(new Error('stopped')))
    })
  const thumbnailer = createImageThumbnailer({ processes, run })
  const requests = Array.from({ length: 5 }, () => thumbnailer.prepare(at('picture.heic'), { normalize: true }))
  const outcomes = Promise.allSettled(requests)
  await expect.poll(() => folders.size).toBe(2)
  expect(thumbnailer.diagnostics()).toEqual({ activeProcesses: 2, pendingProcesses: 3 })
  await thumbnailer.dispose()
  for (const outcome of await outcomes) expect(outcome).toMatchObject({ reason: { code: 'IMAGE_PREPARATION_CANCELLED' } })
  expect([...folders].filter(existsSync)).toEqual([])
})

test('a picture whose share falls silent leaves its place to the next one', async ({ skip }) => {
  const share = at('share')
  await mkdir(share)
  const server = mountSilentShare(share)
  if (server === undefined) return skip()
  try {
    const draw: typeof processes.draw = (order, signal) =>
      order.path.startsWith(share) ? new Promise(() => {}) : processes.draw(order, signal)
    const thumbnailer = createImageThumbnailer({ processes: { ...processes, draw }, maxConcurrent: 1 })
    const silent = expect(thumbnailer.prepare(join(share, 'photo.jpg'))).rejects.toMatchObject({ code: 'FILE_PLACE_SILENT' })
    expect(await thumbnailer.prepare(at('plain.jpg'))).toMatchObject({ width: 640 })
    await silent
  } finally {
    closeSync(server)
    spawnSync('umount', ['-l', share])
  }
})

/** Processes whose pictures are as wide as their own number. */
async function startCounting() {
  const program = `process.on('message', ({ path }) => {
    if (path === 'bomb') process.abort()
    if (path !== 'slow') process.send({ width: process.pid, height: 1 })
  })`
  await writeFile(at('worker.js'), program)
  const { draw, dispose } = createThumbnailProcesses({ script: at('worker.js'), maxBytes: MAX_PROCESS_BYTES })
  const order = (path: string, signal = new AbortController().signal) => draw({ path, maxPixels: 1 }, signal)
  return { order, dispose }
}

test('a picture that comes while an idle process is being ended gets a new one', async () => {
  const { order, dispose } = await startCounting()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const first = await order('one')
    vi.advanceTimersByTime(10_000)
    expect(await order('two')).not.toEqual(first)
  } finally {
    vi.useRealTimers()
    dispose()
  }
})

test('a picture that takes for ever is given up', async () => {
  const { order, dispose } = await startCounting()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  try {
    const slow = expect(order('slow')).rejects.toThrow('ended its decoder')
    vi.advanceTimersByTime(600_000)
    await slow
  } finally {
    vi.useRealTimers()
    dispose()
  }
})

test('a picture that ends its decoder is refused alone, and none is left behind', async () => {
  const { order, dispose } = await startCounting()
  const first = await order('one')
  expect(await order('two')).toEqual(first)
  await expect(order('bomb')).rejects.toThrow('ended its decoder')
  const next = await order('three')
  expect(next).not.toEqual(first)
  await expect(order('slow', AbortSignal.timeout(50))).rejects.toThrow('ended its decoder')
  const last = await order('four')
  dispose()
  await expect.poll(() => [first, next, last].filter(({ width }) => existsSync(`/proc/${width}`))).toEqual([])
})
