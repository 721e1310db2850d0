import { execFileSync } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createPlayableAudioFiles, type PlayableAudioFiles } from './playable-audio-files.ts'

let folder = ''
let files: PlayableAudioFiles
const cache = () => readdir(join(folder, 'cache')).catch(() => [])
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'playable-'))
  files = createPlayableAudioFiles({ directory: join(folder, 'cache'), resolveBinary: (tool) => tool })
  for (const name of ['tone.mp3', 'tone.aiff', 'film.mov'])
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

test.each([
  ['silent.mp4', 'В материале нет звуковой дорожки.'],
  ['nowhere.mp3', 'Файл аудиоматериала недоступен.'],
])('%s is refused in its words', async (name, words) => {
  await expect(files.prepare(join(folder, name))).rejects.toThrow(words)
})
