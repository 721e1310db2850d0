import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { resolveMaterialFileSelections } from './resolve-material-file-selections.ts'

let folder = ''
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'selections-'))
  await mkdir(join(folder, 'снимки.pdf'))
  await Promise.all(['a.PNG', 'b.txt', 'c.m2ts', 'png'].map((name) => writeFile(join(folder, name), '')))
  await symlink(join(folder, 'снимки.pdf'), join(folder, 'link.mp4'))
})
afterAll(() => rm(folder, { recursive: true, force: true }))

test('every path gets its kind or its own reason, in the order given', async () => {
  const paths = ['снимки.pdf', 'a.PNG', 'b.txt', 'c.m2ts', 'png', 'link.mp4', 'none.mp4'].map((name) => join(folder, name))
  const selections = await resolveMaterialFileSelections([...paths, 'relative.png', null])
  expect(selections.map(({ kind, error }) => kind ?? error?.code)).toEqual([
    'image-folder',
    'image',
    'MATERIAL_FORMAT_UNSUPPORTED',
    'video',
    'MATERIAL_FORMAT_UNSUPPORTED',
    'image-folder',
    'ENOENT',
    'MATERIAL_PATH_INVALID',
    'MATERIAL_PATH_INVALID',
  ])
  expect(selections.map(({ location }) => location)).toEqual([...paths, 'relative.png', ''])
  expect(selections[6]?.error?.message).toBe('Файл материала не найден.')
})

test('more paths than anybody chooses by hand are refused as a whole', async () => {
  await expect(resolveMaterialFileSelections(Array(1000).fill(folder))).resolves.toHaveLength(1000)
  for (const paths of [Array(1001).fill(folder), 'x']) {
    await expect(resolveMaterialFileSelections(paths)).rejects.toThrow('Неверный список материалов.')
  }
})
