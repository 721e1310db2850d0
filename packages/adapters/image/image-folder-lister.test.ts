import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { imageFolderLister } from './image-folder-lister.ts'

let folder = ''
const at = (name: string) => join(folder, name)
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'image-folder-'))))
afterEach(() => rm(folder, { recursive: true }))

async function fill(...names: string[]): Promise<void> {
  for (const name of names) {
    await mkdir(dirname(at(name)), { recursive: true })
    await writeFile(at(name), '')
  }
}

test('pictures come in the order people count them, folders among them', async () => {
  await fill('img10.jpg', 'img2.jpg', 'IMG1.png', 'img3/b.HEIC', 'notes.txt', '.hidden/a.png', '.a.png')
  await symlink(at('img2.jpg'), at('link.jpg'))
  const { items } = await imageFolderLister.list(folder)
  expect(items.map(({ relativePath }) => relativePath)).toEqual(['IMG1.png', 'img2.jpg', 'img3/b.HEIC', 'img10.jpg'])
})

test('a chosen list keeps its order and may name nothing outside the folder', async () => {
  await fill('a.png', 'b.png', 'c.txt')
  await symlink(at('a.png'), at('link.png'))
  const list = (...itemPaths: string[]) => imageFolderLister.list(folder, { itemPaths })
  // One that is gone takes no other along.
  const names = (await list(at('b.png'), at('gone.png'), at('a.png'))).items.map(({ name }) => name)
  expect(names).toEqual(['b.png', 'gone.png', 'a.png'])
  await expect(list(at('gone.png'))).rejects.toMatchObject({ code: 'IMAGE_FOLDER_ITEM_UNAVAILABLE' })
  await expect(list(at('../a.png'))).rejects.toMatchObject({ code: 'IMAGE_FOLDER_ITEM_OUTSIDE_ROOT' })
  await expect(list(at('c.txt'))).rejects.toMatchObject({ code: 'IMAGE_FOLDER_ITEM_OUTSIDE_ROOT' })
  await expect(list(at('link.png'))).rejects.toMatchObject({ code: 'IMAGE_FOLDER_ITEM_UNAVAILABLE' })
  await expect(list()).rejects.toMatchObject({ code: 'IMAGE_FOLDER_ITEMS_INVALID' })
})

test('a folder without pictures, and one with more than a project can name, are refused', async () => {
  await fill('notes.txt')
  await expect(imageFolderLister.list(folder)).rejects.toMatchObject({ code: 'IMAGE_FOLDER_EMPTY' })
  await expect(imageFolderLister.list(at('notes.txt'))).rejects.toMatchObject({ code: 'IMAGE_FOLDER_NOT_DIRECTORY' })
  await Promise.all(Array.from({ length: 10_001 }, (_, index) => writeFile(at(`${index}.png`), '')))
  await expect(imageFolderLister.list(folder)).rejects.toMatchObject({ code: 'IMAGE_FOLDER_ITEMS_INVALID' })
})
