import { mkdtemp, readdir, rm, stat, truncate } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { createBoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'
import { createFootageProxyBuilder, type FootageProxyBuilderOptions } from './footage-proxy-builder.ts'
import { makeNumberedClip, readFrameNumbers } from './numbered-clip.ts'
import { createProbeMediaFile } from './probe-media-file.ts'

const FRAME_BYTES = 128 * 64 * 1.5
const video = { frameRate: '25/1', width: 128, height: 64 }
const tools = createBoundedVideoProcessRunner()
const builders: ReturnType<typeof createFootageProxyBuilder>[] = []
let folder = ''
let clip = ''

beforeAll(async () => {
  // The quote must survive the list that joins the parts.
  folder = await mkdtemp(join(tmpdir(), "footage-'test-"))
  clip = join(folder, 'clip.mp4')
  await makeNumberedClip(clip, 60, '25')
})
afterEach(() => Promise.all(builders.splice(0).map((builder) => builder.dispose())))
afterAll(async () => {
  await tools.dispose()
  await rm(folder, { recursive: true })
})

function openBuilder(name: string, options: Partial<FootageProxyBuilderOptions> = {}) {
  const commands: string[] = []
  const run: typeof tools.run = (command, args, limits) => {
    commands.push(command)
    return tools.run(command, args, limits)
  }
  const directory = join(folder, name)
  const builder = createFootageProxyBuilder({ run, probe: createProbeMediaFile(run), directory, ...options })
  builders.push(builder)
  return { builder, directory, encodings: () => commands.filter((command) => command === 'ffmpeg').length }
}

const upAndDown = (first: number, last: number) => [
  ...Array.from({ length: last - first + 1 }, (_, step) => first + step),
  ...Array.from({ length: Math.max(0, last - first - 1) }, (_, step) => last - 1 - step),
]

test('a proxy plays there and back without a doubled turning frame', async () => {
  // Room for chunks of 15 frames, so that the way back is made of two.
  const { builder, directory } = openBuilder('cycle', { memoryBytes: FRAME_BYTES * 23 })
  const proxy = await builder.prepare(clip, video, { start: 0.4, end: 1.6 })
  expect(await readFrameNumbers(proxy.location)).toEqual(upAndDown(10, 39))
  expect(await createProbeMediaFile(tools.run)(proxy.location)).toMatchObject({ format: { duration: '2.320000' } })
  expect(proxy).toMatchObject({ cached: false, forwardFrameCount: 30, cycleFrameCount: 58, sourceStart: 0.4, duration: 58 / 25 })
  expect(proxy.sourceLast).toBeCloseTo(39 / 25)
  expect((await stat(directory)).mode & 0o777).toBe(0o700)
  expect((await readdir(directory)).toSorted()).toEqual([`${proxy.key}.mp4`, `${proxy.key}.mp4.json`])
})

test('the shortest ranges have no way back', async () => {
  const { builder } = openBuilder('short')
  const ranges = [
    [0.4, 0.44, [10]],
    [0.4, 0.48, [10, 11]],
  ] as const
  const shown = ranges.map(async ([start, end]) =>
    readFrameNumbers((await builder.prepare(clip, video, { start, end })).location),
  )
  expect(await Promise.all(shown)).toEqual(ranges.map(([, , frames]) => frames))
})

test('two callers share one build, and one of them leaving does not end it', async () => {
  const { builder, directory, encodings } = openBuilder('shared')
  const impatient = new AbortController()
  const range = { start: 0, end: 0.4 }
  const leaving = builder.prepare(clip, video, { ...range, signal: impatient.signal })
  const staying = builder.prepare(clip, video, range)
  setTimeout(() => impatient.abort(), 30)
  await expect(leaving).rejects.toMatchObject({ name: 'AbortError', code: 'VIDEO_PINGPONG_SUPERSEDED' })
  expect(await builder.has(clip, video, range)).toBe(false)
  const proxy = await staying
  expect(await builder.has(clip, video, range)).toBe(true)
  expect(encodings()).toBe(4)

  expect(await builder.prepare(clip, video, range)).toMatchObject({ cached: true, location: proxy.location })
  expect(encodings()).toBe(4)

  await truncate(proxy.location, 1000)
  expect(await builder.prepare(clip, video, range)).toMatchObject({ cached: false })
  expect(await readFrameNumbers(proxy.location)).toEqual(upAndDown(0, 9))

  const last = new AbortController()
  const next = { start: 0, end: 0.08 }
  const abandoned = builder.prepare(clip, video, { ...next, signal: last.signal })
  setTimeout(() => last.abort(), 50)
  await expect(abandoned).rejects.toMatchObject({ code: 'VIDEO_PINGPONG_SUPERSEDED' })
  // Asked for again at once: the dying build is waited for, then a new one delivers.
  expect(await builder.prepare(clip, video, next)).toMatchObject({ cached: false, forwardFrameCount: 2 })
  expect((await readdir(directory)).filter((name) => name.startsWith('.prepare-'))).toEqual([])
})

test('leased proxies stay, released ones make room', async () => {
  const first = await openBuilder('budget').builder.prepare(clip, video, { start: 0, end: 0.4 })
  // Room for one such proxy and its unfinished parts, not for two.
  const { builder, directory } = openBuilder('budget', { maxCacheBytes: Math.floor(first.bytes * 1.9) })
  const held = await builder.prepare(clip, video, { start: 0, end: 0.4 })
  const next = { start: 0.4, end: 0.8 }
  await expect(builder.prepare(clip, video, next)).rejects.toMatchObject({ code: 'VIDEO_FOOTAGE_CACHE_BUDGET' })
  held.release()
  held.release()
  const proxy = await builder.prepare(clip, video, next)
  expect((await readdir(directory)).toSorted()).toEqual([`${proxy.key}.mp4`, `${proxy.key}.mp4.json`])
})
