import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { replaceFile, swapFile, writeAtomicPrivateJson, writeNewFile } from './private-files.ts'

let folder: string
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'files-'))))
afterEach(() => rm(folder, { recursive: true }))

test('a replaced file is private, whole and alone in its folder', async () => {
  const path = join(folder, 'ш'.repeat(127))
  await writeFile(path, 'old')
  await replaceFile(path, 'new')
  expect(await readFile(path, 'utf8')).toBe('new')
  expect((await stat(path)).mode & 0o777).toBe(0o600)
  expect(await readdir(folder)).toHaveLength(1)
})

test('whatever fails before the swap leaves the old file alone', async () => {
  const path = join(folder, 'a')
  await writeFile(path, 'old')
  const failing = swapFile(path, 'new', () => Promise.reject(new Error('no')))
  await expect(failing).rejects.toThrow('no')
  await expect(writeNewFile(path, 'new')).rejects.toMatchObject({ code: 'EEXIST' })
  expect(await readFile(path, 'utf8')).toBe('old')
  expect(await readdir(folder)).toEqual(['a'])
})

test('small settings are replaced before the call returns', async () => {
  const filePath = join(folder, 'deeper', 'settings.json')
  writeAtomicPrivateJson({ filePath, value: { a: 1 } })
  writeAtomicPrivateJson({ filePath, value: { a: [2] } })
  expect(await readFile(filePath, 'utf8')).toBe('{"a":[2]}')
  expect((await stat(filePath)).mode & 0o777).toBe(0o600)
  expect(() => writeAtomicPrivateJson({ filePath, value: undefined })).toThrow()
  expect(await readdir(join(folder, 'deeper'))).toEqual(['settings.json'])
})
