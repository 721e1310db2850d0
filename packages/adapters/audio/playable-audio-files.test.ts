import { execFileSync } from 'node:child_process'
import { mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createPlayableAudioFiles, type PlayableAudioFiles } from './playable-audio-files.ts'

let folder = ''
let files: PlayableAudioFiles
const cache = () => readdir(join(folder, 'cache')).catch(() => [])
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'playable-'))
  files = createPlayableAudioFiles({ directory: join(folder, 'cache'), resolveBinary: (tool) => tool })
  for (const name of ['tone.mp3', 'tone.aiff', 'film.mov', 'long.mov', 'longer.mov'])
    execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=d=0.2', join(folder, name)])
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'color=s=64x36:d=0.2', join(folder, 'silent.mp4')])
})
afterAll(async () => {
  await files.dispose()
  await rm(folder, { recursive: true, force: true })
})

test('a file that players know is given as it is, any other once as a copy', async () => {
  const mp3 = join(folder, 'tone.mp3')
  expect(await files.prepare(mp3)).toBe(mp3)
  expect(await cache()).toEqual([])

  const [first, second] = await Promise.all([files.prepare(join(folder, 'film.mov')), files.prepare(join(folder, 'film.mov'))])
  expect(first).toMatch(/[0-9a-f]{64}\.m4a$/)
  expect(second).toBe(first)
  expect(await files.prepare(join(folder, 'tone.aiff'))).toMatch(/\.wav$/)
  expect(await cache()).toHaveLength(2)
})

/** As players hear a file: without what it leaves out. */
function samplesOf(path: string): Float32Array {
  const samples = execFileSync('ffmpeg', ['-loglevel', 'error', '-i', path, '-f', 'f32le', '-c:a', 'pcm_f32le', '-'])
  return new Float32Array(samples.buffer.slice(samples.byteOffset, samples.byteOffset + samples.length))
}

test('the sound of a film with one channel stays as loud as it is', async () => {
  const peakOf = (path: string) => Math.max(...samplesOf(path))
  const film = join(folder, 'film.mov')
  expect(peakOf(await files.prepare(film)) / peakOf(film)).toBeCloseTo(1, 1)
})

test('a film does not wait for the sound of a long one, nor a song for that of any film', async () => {
  const slow = join(folder, 'slow-with-long-films')
  await writeFile(slow, '#!/bin/sh\ncase "$*" in */long*.mov*) exec sleep 60;; *) exec ffmpeg "$@";; esac', { mode: 0o700 })
  const directory = join(folder, 'other-cache')
  const busy = createPlayableAudioFiles({ directory, resolveBinary: (tool) => (tool === 'ffmpeg' ? slow : tool) })
  const begin = (name: string) => busy.prepare(join(folder, name)).catch(() => 'ended')
  const long = begin('long.mov')
  expect(await begin('film.mov')).toMatch(/\.m4a$/)
  const longer = begin('longer.mov')
  expect(await busy.prepareSong(join(folder, 'tone.aiff'))).toMatch(/\.wav$/)
  await busy.dispose()
  expect(await Promise.all([long, longer])).toEqual(['ended', 'ended'])
})

test('copies that nobody has wanted for months are cleared away at the start, all others stay', async () => {
  const [used, unused] = [await files.prepare(join(folder, 'film.mov')), await files.prepare(join(folder, 'tone.aiff'))]
  const wait = async (path: string, days: number) => {
    const then = (await stat(path)).mtimeMs / 1000 - days * 24 * 60 * 60
    await utimes(path, then, then)
  }
  await wait(used, 50)
  await files.prepare(join(folder, 'film.mov'))
  for (const path of [used, unused]) await wait(path, 50)
  await wait(unused, 50)
  const later = createPlayableAudioFiles({ directory: join(folder, 'cache'), resolveBinary: (tool) => tool })
  expect(await later.prepare(join(folder, 'film.mov'))).toBe(used)
  expect(await cache()).toEqual([basename(used)])
  await later.dispose()
})

test('a song is copied where players would not know it or its length', async () => {
  const make = (name: string, ...options: readonly string[]) => {
    const sound = [
      '-f',
      'lavfi',
      '-i',
      'sine=d=3',
      '-f',
      'lavfi',
      '-i',
      'anoisesrc=d=3',
      '-filter_complex',
      '[0][1]concat=v=0:a=1',
    ]
    execFileSync('ffmpeg', ['-loglevel', 'error', ...sound, ...options, join(folder, name)])
    return join(folder, name)
  }
  const lengthOf = (path: string) =>
    Number(execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', path]).toString())
  const whole = make('whole.mp3')
  const broken = join(folder, 'broken.mp3')
  await writeFile(broken, (await readFile(whole)).subarray(0, (await stat(whole)).size / 2))

  for (const known of [whole, make('steady.mp3', '-write_xing', '0'), make('usual.m4a'), make('studio.wav', '-c:a', 'pcm_s24le')])
    expect(await files.prepareSong(known)).toBe(known)
  const lengths = [
    [make('variable.mp3', '-q:a', '2', '-write_xing', '0', '-ar', '11025'), 6],
    [broken, 3],
    [make('lossless.m4a', '-c:a', 'alac'), 6],
    [make('bare.aac'), 6],
    [make('dictaphone.wav', '-c:a', 'adpcm_ima_wav'), 6],
  ] as const
  for (const [path, seconds] of lengths) {
    const copy = await files.prepareSong(path)
    expect(copy).not.toBe(path)
    expect(Math.abs(lengthOf(copy) - seconds)).toBeLessThan(0.2)
  }
})

test('the sound of a film that begins after its pictures is as late by itself', async () => {
  const film = join(folder, 'late.mkv')
  const late = ['-itsoffset', '0.5', '-f', 'lavfi', '-i', 'sine=r=48000:d=0.5']
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'color=s=64x36:d=1', ...late, film])
  const heard = samplesOf(await files.prepare(film)).findIndex((sample) => Math.abs(sample) > 0.05)
  expect(heard / 2 / 48_000).toBeCloseTo(0.5, 1)
})

test.each([
  ['silent.mp4', 'В материале нет звуковой дорожки.'],
  ['nowhere.mp3', 'Файл аудиоматериала недоступен.'],
])('%s is refused in its words', async (name, words) => {
  await expect(files.prepare(join(folder, name))).rejects.toThrow(words)
})
