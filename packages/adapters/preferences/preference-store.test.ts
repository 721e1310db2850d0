import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createPreferenceStore, desktopPreferenceDirectory } from './preference-store.ts'

let userData: string
let directory: string
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'preferences-'))
  directory = desktopPreferenceDirectory(userData)
})
afterEach(() => rm(userData, { recursive: true }))

const fileOf = (name: string) => join(directory, `${name}.v1.json`)

test('a document is absent, then written as one private line, then read by the next start', async () => {
  const store = createPreferenceStore({ directory })
  expect(await store.read('audio')).toBeNull()
  const value = { level: 1 }
  const saving = store.write('audio', value)
  value.level = 2
  expect(await saving).toEqual({ saved: true })
  expect(await readFile(fileOf('audio'), 'utf8')).toBe('{"version":1,"name":"audio","value":{"level":1}}\n')
  expect((await stat(fileOf('audio'))).mode & 0o777).toBe(0o600)
  expect(await createPreferenceStore({ directory }).read('audio')).toEqual({ level: 1 })
  expect(await readdir(directory)).toEqual(['audio.v1.json'])
})

test('of two quick writes the later one stays, also after one that failed', async () => {
  const store = createPreferenceStore({ directory })
  await store.read('midi')
  await writeFile(directory, 'in the way')
  await expect(store.write('midi', { turn: 0 })).rejects.toThrow()
  await rm(directory)
  void store.write('midi', { turn: 1 })
  void store.write('midi', { turn: 2 })
  await store.flush()
  expect(await store.read('midi')).toEqual({ turn: 2 })
})

test.each([
  ['not JSON', '{'],
  ['another version', '{"version":2,"name":"player","value":{}}'],
  ['another name', '{"version":1,"name":"midi","value":{}}'],
  ['a list', '{"version":1,"name":"player","value":[]}'],
  ['too much', ' '.repeat(4 * 1024 * 1024 + 1)],
])('a file with %s is never written over', async (_, text) => {
  await createPreferenceStore({ directory }).write('audio', {})
  await writeFile(fileOf('player'), text)
  const refusal = {
    code: 'PREFERENCE_READ_FAILED',
    message: 'Не удалось прочитать профиль «player». Исходный файл сохранён.',
  }
  const store = createPreferenceStore({ directory })
  await expect(store.write('player', {})).rejects.toMatchObject(refusal)
  await expect(store.read('player')).rejects.toMatchObject(refusal)
  await expect(store.write('player', {})).rejects.toMatchObject({ code: 'PREFERENCE_RECOVERY_REQUIRED' })
  expect(await readFile(fileOf('player'), 'utf8')).toBe(text)
  await writeFile(fileOf('player'), '{"version":1,"name":"player","value":{}}')
  expect(await store.read('player')).toEqual({})
  await expect(store.write('player', {})).rejects.toMatchObject({ code: 'PREFERENCE_RECOVERY_REQUIRED' })
})

test('what can never be a document is refused before anything is written', async () => {
  const store = createPreferenceStore({ directory })
  await expect(store.read('../audio')).rejects.toMatchObject({ code: 'PREFERENCE_NAME_INVALID' })
  await expect(store.write('Audio', {})).rejects.toMatchObject({ code: 'PREFERENCE_NAME_INVALID' })
  for (const value of [undefined, null, [], 'a', () => {}])
    await expect(store.write('audio', value)).rejects.toThrow(new TypeError('Нужен объект настроек.'))

  const frame = JSON.stringify({ version: 1, name: 'audio', value: { text: '' } }).length + 1
  const largest = { text: 'a'.repeat(4 * 1024 * 1024 - frame) }
  await expect(store.write('audio', { text: `${largest.text}a` })).rejects.toMatchObject({ code: 'PREFERENCE_TOO_LARGE' })
  await store.write('audio', largest)
  expect(await store.read('audio')).toEqual(largest)
})
