import { execFile, spawn } from 'node:child_process'
import { appendFile, copyFile, mkdir, mkdtemp, rm, stat, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeNumberedClip, readFrameNumbers, turnFilm } from './numbered-clip.ts'
import { createVideoSourceAdapter } from './video-source-adapter.ts'

let folder = ''
let clip = ''
const started: string[] = []
let adapter: ReturnType<typeof createVideoSourceAdapter>

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'video-source-'))
  clip = join(folder, 'clip.MOV')
  await makeNumberedClip(clip, 50, '30000/1001')
  adapter = createVideoSourceAdapter({
    cacheDirectory: join(folder, 'footage'),
    spawnProcess(tool, args, options) {
      started.push(tool)
      return spawn(tool, args, options)
    },
  })
})
afterAll(async () => {
  await adapter.dispose()
  await rm(folder, { recursive: true })
})

test('a phone video is probed as it is displayed', async () => {
  const upright = join(folder, 'upright.mp4')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, '-c', 'copy', upright])
  await turnFilm(upright, 270)
  // Cameras write such things behind the film.
  await appendFile(upright, 'notes of the camera')
  expect(await adapter.probe(upright)).toMatchObject({
    location: upright,
    codedWidth: 128,
    codedHeight: 64,
    width: 64,
    height: 128,
    rotation: 270,
    frameCount: 50,
    frameRate: '30000/1001',
    hasAudio: false,
  })
  const wide = join(folder, 'wide.mp4')
  await makeNumberedClip(wide, 1, '25', '-aspect', '4:1')
  expect(await adapter.probe(wide)).toMatchObject({ codedWidth: 128, codedHeight: 64, width: 256, height: 64 })
  const matroska = join(folder, 'sound.mkv')
  const sound = ['-f', 'lavfi', '-i', 'sine=d=1.7', '-c:v', 'copy', '-c:a', 'flac']
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-itsoffset', '0.02', '-i', clip, ...sound, matroska])
  const probed = await adapter.probe(matroska)
  expect(probed).toMatchObject({ frameCount: 50, firstPicture: expect.closeTo(0.02, 2), soundEnd: expect.closeTo(1.7, 1) })
  // Begins at half a second and does not tell how many pictures it has.
  const program = join(folder, 'program.mpg')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, program])
  expect(await adapter.probe(program)).toMatchObject({ frameCount: 50, clockStart: expect.closeTo(0.5, 1), firstPicture: 0 })
  // Written as it came, as live recordings are.
  const live = join(folder, 'live.mkv')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, '-c', 'copy', '-live', '1', live])
  expect(await adapter.probe(live)).toMatchObject({ frameCount: 50, duration: expect.closeTo(50 / 29.97, 1) })
  started.length = 0
  await adapter.prepare(upright)
  expect(started).toEqual([])
  await copyFile(wide, upright)
  expect(await adapter.prepare(upright)).toMatchObject({ frameCount: 1, width: 256 })
})

test('what is no video is refused with its reason', async () => {
  const sound = join(folder, 'sound.mp4')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=duration=0.1', sound])
  await mkdir(join(folder, 'folder.mp4'))
  await copyFile(clip, join(folder, 'clip.mxf'))
  await writeFile(join(folder, 'text.mp4'), 'text')
  // All tell at once how long they are.
  for (const [name, ...options] of [['half.mp4', '-movflags', '+faststart'], ['half.mov'], ['half.mkv']] as const) {
    await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, '-c', 'copy', ...options, join(folder, name)])
    await truncate(join(folder, name), (await stat(join(folder, name))).size >> 1)
  }
  const cases = {
    'folder.mp4': 'VIDEO_UNSUPPORTED',
    'clip.mxf': 'VIDEO_UNSUPPORTED',
    'missing.mp4': 'ENOENT',
    'text.mp4': 'VIDEO_PROCESS_FAILED',
    'half.mp4': 'VIDEO_FILE_INCOMPLETE',
    'half.mov': 'VIDEO_FILE_INCOMPLETE',
    'half.mkv': 'VIDEO_FILE_INCOMPLETE',
    'sound.mp4': 'VIDEO_STREAM_MISSING',
  }
  for (const [name, code] of Object.entries(cases))
    await expect(adapter.probe(join(folder, name)), name).rejects.toMatchObject({ code })
})

test('a transport stream plays from a copy made once, a broken one as it is', async () => {
  const recording = join(folder, 'recording.ts')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, '-c', 'copy', recording])
  const [first, second] = await Promise.all([adapter.preparePlayback(recording), adapter.preparePlayback(recording)])
  expect(first).toMatch(/lyr2-transport-.*\.mkv$/)
  expect([second, await adapter.preparePlayback(recording)]).toEqual([first, first])
  expect(await readFrameNumbers(first)).toHaveLength(50)

  const broken = join(folder, 'broken.ts')
  await writeFile(broken, 'nothing')
  expect(await adapter.preparePlayback(broken)).toBe(broken)
  expect(await adapter.preparePlayback(clip)).toBe(clip)
})

test('cards get a poster and a moving thumbnail', async () => {
  const still = join(folder, 'still.mp4')
  await makeNumberedClip(still, 1, '25')
  for (const video of [clip, still]) expect(await adapter.thumbnail(video)).toMatch(/^data:image\/jpeg;base64,\/9j\//)
  const [moving, shared] = await Promise.all([adapter.motionThumbnail(clip), adapter.motionThumbnail(clip)])
  expect(moving?.subarray(0, 6).toString()).toBe('GIF89a')
  expect(shared).toBe(moving)
})

test('a ping-pong range is clamped into the file and starts at its frame, in files without an index too', async () => {
  const recording = join(folder, 'seek.ts')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, '-c', 'copy', recording])
  for (const source of [clip, recording]) {
    const proxy = await adapter.preparePingPong(source, { start: 1.5, end: 99 })
    expect(await readFrameNumbers(proxy.location)).toEqual([44, 45, 46, 47, 48, 49, 48, 47, 46, 45])
  }
  const broadcast = join(folder, 'seek.flv')
  await makeNumberedClip(broadcast, 50, '25', '-c:v', 'libx264', '-g', '10')
  const opening = await adapter.preparePingPong(broadcast, { end: 0.16 })
  expect(await readFrameNumbers(opening.location)).toEqual([0, 1, 2, 3, 2, 1])
  await expect(adapter.preparePingPong(clip, { start: 1, end: 1 })).rejects.toMatchObject({
    code: 'VIDEO_PINGPONG_RANGE_INVALID',
  })
})

test('an AVI film gives whole pictures from anywhere, on its poster too', async () => {
  const film = join(folder, 'film.avi')
  await makeNumberedClip(film, 50, '25', '-c:v', 'mpeg4', '-bf', '2', '-g', '25', '-q:v', '2')
  const proxy = await adapter.preparePingPong(film, { start: 0.8, end: 1 })
  expect(await readFrameNumbers(proxy.location)).toEqual([20, 21, 22, 23, 24, 23, 22, 21])
  const poster = join(folder, 'poster.jpg')
  await writeFile(poster, Buffer.from((await adapter.thumbnail(film)).replace(/^.*,/, ''), 'base64'))
  const [shown] = await readFrameNumbers(poster)
  expect(shown).toBeGreaterThan(0)
  expect(shown).toBeLessThan(5)
})

test('a ping-pong range keeps its length and its first picture where frames stand for seconds', async () => {
  const slides = join(folder, 'slides.mp4')
  await makeNumberedClip(slides, 3, '0.5')
  const proxy = await adapter.preparePingPong(slides, { start: 1, end: 3 })
  const forward = (await readFrameNumbers(proxy.location)).slice(0, proxy.forwardFrameCount)
  expect(forward).toEqual([...Array<number>(30).fill(0), ...Array<number>(30).fill(1)])
})

test('a ping-pong range replaced while its transport stream is copied is given up at once', async () => {
  const stuck = createVideoSourceAdapter({
    cacheDirectory: join(folder, 'stuck'),
    spawnProcess: (tool, args, options) => (tool === 'ffmpeg' ? spawn('sleep', ['20'], options) : spawn(tool, args, options)),
  })
  const recording = join(folder, 'stuck.ts')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, '-c', 'copy', recording])
  const replaced = stuck.preparePingPong(recording, { signal: AbortSignal.timeout(300) })
  await expect(replaced).rejects.toMatchObject({ code: 'VIDEO_PINGPONG_SUPERSEDED' })
  await stuck.dispose()
})

test('work of a closed project ends, work of the next one is not touched by it', async () => {
  const long = join(folder, 'long.ts')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-i', clip, '-c', 'copy', long])
  const cancelled = expect(adapter.preparePlayback(long)).rejects.toMatchObject({ code: 'VIDEO_PREPARATION_CANCELLED' })
  await new Promise((resolve) => setTimeout(resolve, 15))
  const ended = adapter.cancelPending()
  expect(await adapter.preparePlayback(long)).toMatch(/\.mkv$/)
  await Promise.all([cancelled, ended])
})
