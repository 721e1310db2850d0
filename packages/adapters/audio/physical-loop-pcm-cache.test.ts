import { execFileSync } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { createPhysicalLoopPcmCache, type PhysicalLoopPcmCache } from './physical-loop-pcm-cache.ts'

let folder = ''
let cache: PhysicalLoopPcmCache
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'loops-'))
  const make = (name: string, seconds: number) =>
    execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', `sine=d=${seconds}:r=44100`, join(folder, name)])
  make('short.wav', 0.5)
  make('long.flac', 600)
  make('padded.mp3', 0.5)
})
beforeEach(async () => {
  await cache?.dispose()
  cache = createPhysicalLoopPcmCache({ directory: join(folder, 'cache'), resolveBinary: (tool) => tool })
})
afterAll(async () => {
  await cache.dispose()
  await rm(folder, { recursive: true, force: true })
})

async function files(): Promise<readonly string[]> {
  const [run = ''] = await readdir(join(folder, 'cache'))
  return run ? readdir(join(folder, 'cache', run)) : []
}

test('a loop is exactly as long as its picture, and is decoded once for all who play it', async () => {
  const path = join(folder, 'short.wav')
  const [first, second] = await Promise.all([cache.open(path, 0.75), cache.open(path, 0.75)])
  expect([first.frames, second.frames, await files()]).toEqual([36_000, 36_000, [expect.any(String)]])
  const end = new Float32Array((await cache.read(first.id, 0, 36_000)).buffer)
  // As loud as in the file, which has one channel.
  expect(Math.max(...end.subarray(0, 40_000))).toBeCloseTo(0.125, 2)
  // The file is shorter: the rest is silence.
  expect(end.subarray(50_000).every((sample) => sample === 0)).toBe(true)

  await cache.close(first.id)
  expect(await files()).toHaveLength(1)
  await expect(cache.read(first.id, 0, 1)).rejects.toThrow('PCM_LEASE_MISSING')
  for (const [start, frames] of [
    [0, 48_001],
    [0, 0],
    [35_999, 2],
    [0.5, 1],
  ] as const)
    await expect(cache.read(second.id, start, frames)).rejects.toThrow('PCM_RANGE_INVALID')
  await cache.close(second.id)
  expect(await files()).toEqual([])
})

test('without a picture a loop ends with its sound, even if the file says that it is longer', async () => {
  const { frames } = await cache.open(join(folder, 'padded.mp3'))
  expect(frames).toBe(24_000)
})

test('closing what is still being opened ends the work and leaves nothing behind', async () => {
  const opening = cache.open(join(folder, 'long.flac'), undefined, 'loop')
  const outcome = expect(opening).rejects.toThrow('PCM_OPEN_CANCELLED')
  await expect.poll(files).toHaveLength(1)
  await expect(cache.open(join(folder, 'short.wav'), 1, 'loop')).rejects.toThrow('PCM_LEASE_EXISTS')
  await cache.close('loop')
  await outcome
  expect(await files()).toEqual([])
  await expect(cache.open(join(folder, 'short.wav'))).resolves.toMatchObject({ frames: 24_000 })
  await cache.dispose()
  expect(await readdir(join(folder, 'cache'))).toEqual([])
})
