import { execFileSync } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createBoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'
import { createOverlayVideoCache } from './overlay-video-cache.ts'

let folder: string
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'overlay-videos-'))))
afterAll(() => rm(folder, { recursive: true }))

const picture = (size: string) => ['-f', 'lavfi', '-i', `color=red@0.5:s=${size}:r=10:d=1,format=yuva420p`]
const tone = ['-f', 'lavfi', '-i', 'sine=d=1']
const words = (text: string) => text.split(' ')

function film(name: string, ...args: readonly string[]): string {
  const path = join(folder, name)
  execFileSync('ffmpeg', ['-loglevel', 'error', '-y', ...args, path])
  return path
}

let caches = 0
function openCache() {
  const directory = join(folder, `cache-${++caches}`)
  const runner = createBoundedVideoProcessRunner({ concurrency: 1 })
  const cache = createOverlayVideoCache({ directory, resolveBinary: (tool) => tool, runner })
  return { ...cache, files: () => readdir(directory).catch(() => []) }
}

const clip = (path: string, fields = {}) => ({
  kind: 'video',
  source: { uri: 'external-file:a', lastKnownPath: path },
  ...fields,
})

const ALPHA = words('-c:v libvpx-vp9 -pix_fmt yuva420p -auto-alt-ref 0 -deadline realtime')

test.each([
  ['plain.mp4', [...picture('64x36'), ...tone, ...words('-c:v libx264 -pix_fmt yuv420p')], 'itself'],
  ['clear.webm', [...picture('64x36'), ...ALPHA], 'itself'],
  // Its head says nothing of its length.
  ['recorded.webm', [...picture('64x36'), ...words('-c:v libvpx -pix_fmt yuv420p -live 1')], 'itself'],
  ['boxed.mkv', [...picture('64x36'), ...words('-c:v libx264 -pix_fmt yuv420p')], '.mp4'],
  ['wide.mp4', [...picture('2560x64'), ...words('-c:v libx264 -pix_fmt yuv420p')], '.mp4'],
  ['sound.mp4', [...picture('64x36'), ...tone, ...words('-c:v libx264 -pix_fmt yuv420p -c:a ac3')], '.mp4'],
  ['cut-out.mov', [...picture('64x36'), ...words('-c:v prores_ks -profile:v 4 -pix_fmt yuva444p10le')], '.webm'],
  ['cut-out.avi', [...picture('64x36'), ...words('-c:v utvideo -pix_fmt gbrap')], '.webm'],
  // Nothing but a mark in the file tells of its transparency.
  ['wide-clear.webm', [...picture('2560x64'), ...ALPHA], '.webm'],
])('the pages can play %s', async (name, args, expected) => {
  const path = film(name, ...args)
  const { prepare, files } = openCache()
  const prepared = await prepare(clip(path))
  expect(prepared).toMatchObject({ duration: expect.closeTo(1, 1), hasAudio: args.includes('sine=d=1') })
  const played = prepared.source.lastKnownPath
  expect(played === path ? 'itself' : extname(played)).toBe(expected)
  expect(await files()).toHaveLength(expected === 'itself' ? 0 : 1)
  // What was converted is played as it is.
  expect((await prepare(prepared)).source).toEqual(prepared.source)
})

test('a large clip that does not name its colours keeps them', async () => {
  const red = 'color=0xe30613:s=1280x64:r=10:d=1,format=rgb24,scale=out_color_matrix=bt709,format=yuv444p10'
  const { source } = await openCache().prepare(clip(film('logo.mov', ...words(`-f lavfi -i ${red} -c:v prores_ks`))))
  const look = words('-vf scale=in_color_matrix=auto,format=rgb24 -frames:v 1 -f rawvideo -')
  const [first, second, third] = execFileSync('ffmpeg', ['-v', 'error', '-i', source.lastKnownPath, ...look])
  expect([first, second, third].map((part = 0) => Math.round(part / 8))).toEqual([28, 1, 2])
})

test('a conversion is shared and kept, and nobody has to wait for it', async () => {
  const path = film('old.avi', ...picture('64x36'), '-c:v', 'mpeg4')
  const { prepare, prepareSoon, files } = openCache()
  const [early, first, second] = await Promise.all([prepareSoon(clip(path)), prepare(clip(path)), prepare(clip(path))])
  expect(early.overlay.source.lastKnownPath).toBe(path)
  await early.conversion
  expect(first).toEqual(second)
  expect(await prepareSoon(clip(path))).toEqual({ overlay: first })
  expect(await files()).toHaveLength(1)
})

test.each([
  [{ trimEnd: 1.05 }, true],
  [{ trimEnd: 1.2 }, false],
  [{ trimStart: 1 }, false],
  [{ trimStart: 0.5, trimEnd: 0.5 }, false],
  [{ trimStart: 0.5, trimEnd: null }, true],
])('the range %j lies inside a clip of one second: %s', async (range, isInside) => {
  const path = film('range.mp4', ...picture('64x36'), ...words('-c:v libx264 -pix_fmt yuv420p'))
  const prepared = openCache().prepare(clip(path, range))
  if (isInside) expect(await prepared).toMatchObject(range)
  else await expect(prepared).rejects.toThrow('Проверьте диапазон видеооверлея')
})

test('what is no clip is refused and leaves nothing behind', async () => {
  const { prepare, files } = openCache()
  await expect(prepare(clip(''))).rejects.toThrow('Назначьте файл видеооверлея.')
  await expect(prepare(clip(folder))).rejects.toThrow('Файл видеооверлея недоступен.')
  await expect(prepare(clip(film('tone.mp4', ...tone)))).rejects.toThrow('В файле оверлея нет видеопотока.')
  expect(await files()).toEqual([])
})
