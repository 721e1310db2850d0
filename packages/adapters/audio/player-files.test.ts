import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createPlayerFileAvailability, resolvePlayerFileSelections } from './player-file-selections.ts'
import { createWaveformAnalyzer } from './waveform-analysis.ts'

let folder: string
const at = (...names: readonly string[]) => join(folder, ...names)

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'lyr-music-'))
  await mkdir(at('music', 'inner', 'songs'), { recursive: true })
  for (const name of ['10.mp3', '2.MP3', '01.mp3', 'cover.jpg', '.mp3']) await writeFile(at('music', name), '')
  await writeFile(at('music', 'inner', 'songs', 'Ёж.flac'), '')
})
afterAll(() => rm(folder, { recursive: true }))

test('music is found folder by folder, as people count, and what is unreadable keeps nobody else away', async () => {
  const chosen = [at('music', 'cover.jpg'), at('gone.mp3'), at('music'), at('music'), at('music', '10.mp3')]
  expect(await resolvePlayerFileSelections(chosen)).toEqual([
    { kind: 'error', location: at('gone.mp3'), message: expect.stringContaining('ENOENT') },
    {
      kind: 'folder',
      name: 'music',
      location: at('music'),
      files: ['01.mp3', '2.MP3', '10.mp3'].map((name) => at('music', name)),
    },
    { kind: 'folder', name: 'songs', location: at('music', 'inner', 'songs'), files: [at('music', 'inner', 'songs', 'Ёж.flac')] },
    { kind: 'file', location: at('music', '10.mp3') },
  ])
  await expect(resolvePlayerFileSelections(['10.mp3'])).rejects.toThrow('PLAYER_PATH_INVALID')
})

test('a file is there for as long as it can be read', async () => {
  const check = createPlayerFileAvailability()
  const [song, other] = [at('music', '10.mp3'), at('music', 'new.mp3')]
  const look = async () => (await check([song, at('music'), song, other])).map(({ exists }) => exists)
  expect(await look()).toEqual([true, false, false])
  await writeFile(other, '')
  await rm(song)
  expect(await look()).toEqual([false, false, true])
  await writeFile(song, '')
  expect(await look()).toEqual([true, false, true])
})

test('a waveform shows where a file sounds, and is made anew only for another file', async () => {
  const file = at('burst.wav')
  const sound = 'aevalsrc=if(between(t\\,1\\,2)\\,0.5*sin(880*PI*t)\\,0):d=4:s=48000'
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', sound, file])
  let runs = 0
  const { analyze } = createWaveformAnalyzer({ resolveBinary: (tool) => (runs++, tool) })
  const [first, again] = await Promise.all([analyze(file, 40), analyze(file, 40)])
  expect(first.duration).toBeCloseTo(4, 1)
  expect(first.waveform.map((peak) => (peak > 0.2 ? 1 : 0)).join('')).toBe('0'.repeat(10) + '1'.repeat(10) + '0'.repeat(20))
  expect([await analyze(file, 40), again, runs]).toEqual([first, first, 1])
  expect((await analyze(file, 1000)).waveform).toHaveLength(320)
  await utimes(file, 1, 1)
  await analyze(file, 40)
  expect(runs).toBe(3)
  await expect(analyze(at('music', '10.mp3'))).rejects.toMatchObject({ code: 'PLAYER_WAVEFORM_FAILURE' })
  await expect(analyze(at('gone.mp3'))).rejects.toThrow('PLAYER_WAVEFORM_FILE_NOT_FOUND')
})
