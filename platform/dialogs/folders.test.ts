import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createFolderQuestions, mountedVolumes, splitDefaultPath } from './folders.ts'

const folderQuestions = createFolderQuestions()
let folder = ''
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'folders-'))
  await mkdir(join(folder, 'Музыка'))
  await writeFile(join(folder, 'Песня.mp3'), 'abc')
  await writeFile(join(folder, '.скрытый'), '')
  await symlink(join(folder, 'Музыка'), join(folder, 'ссылка'))
  await symlink('/nowhere', join(folder, 'никуда'))
})
afterAll(() => rm(folder, { recursive: true, force: true }))

test('lists what can be chosen: no hidden names, links as what they lead to', async () => {
  const { path, parent, entries } = await folderQuestions.list(`${folder}/Музыка/..`)
  expect({ path, parent }).toEqual({ path: folder, parent: tmpdir() })
  expect(new Map(entries.map((entry) => [entry.name, entry.folder]))).toEqual(
    new Map([
      ['Музыка', true],
      ['Песня.mp3', false],
      ['ссылка', true],
    ]),
  )
  await expect(folderQuestions.list(join(folder, 'нет'))).rejects.toThrow('Такой папки нет.')
})

test.each([
  ['Песня.mp3', 'file'],
  ['Музыка', 'folder'],
  ['новая', 'free'],
  ['../Песня.mp3', 'unusable'],
  ['..', 'unusable'],
])('the name "%s" is %s', async (name, state) => {
  expect(await folderQuestions.nameState(folder, name)).toBe(state)
})

test('makes folders only under plain names', async () => {
  expect(await folderQuestions.createFolder(folder, 'Концерт')).toBe(join(folder, 'Концерт'))
  await expect(folderQuestions.createFolder(folder, 'Концерт')).rejects.toThrow('Такое имя уже есть.')
  await expect(folderQuestions.createFolder(folder, '../Концерт')).rejects.toThrow('Такое имя не подходит.')
})

test('starts in the nearest folder that is there and offers the wished name', async () => {
  expect(await splitDefaultPath(join(folder, 'a/b/Форум.lyrstudio2'), '/')).toEqual({ folder, name: 'Форум.lyrstudio2' })
  expect(await splitDefaultPath('Музыка', folder)).toEqual({ folder: join(folder, 'Музыка'), name: '' })
  expect(await splitDefaultPath('', folder)).toEqual({ folder, name: '' })
})

test('finds plugged in disks by name', async () => {
  const mounts = 'proc /proc proc rw 0 0\n/dev/sdb1 /media/anna/MY\\040DISK vfat rw 0 0\n/dev/sda1 / ext4 rw 0 0\n'
  expect(await mountedVolumes(mounts)).toEqual([{ name: 'MY DISK', path: '/media/anna/MY DISK' }])
})
