import { mkdir, mkdtemp, open, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { readStudioBundle } from './read-studio-bundle.ts'
import { writeStudioBundle } from './write-studio-bundle.ts'

vi.mock('node:fs/promises', async (original) => {
  const real = await original<{ readonly open: typeof open }>()
  return { ...real, open: vi.fn(real.open) }
})

let folder = ''
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'bundle-'))))
afterEach(() => rm(folder, { recursive: true }))

const at = (name: string) => join(folder, name)
const bundleOf = (parts: object) => ({ format: 'lyr-studio-bundle', version: 1, parts })
const midi = (value: unknown) => bundleOf({ settings: { midi: value } })

function projectOf(...sources: object[]) {
  const project = createEmptyProject({ projectId: 'p', now: () => 'now' })
  project.workspace.materials = sources.map((source, index) => ({
    id: `m${index}`,
    kind: 'itemPaths' in source ? 'image-folder' : 'image',
    name: `Снимок ${index}`,
    source: { uri: 'project-file:a.assets/1', ...source },
    settings: {},
  }))
  return bundleOf({ materials: project })
}

test('a pack carries each content once, and whole folders of pictures, to any other place', async () => {
  await mkdir(at('show/Зал/ночь'), { recursive: true })
  for (const name of ['1.PNG', 'copy.png', 'Зал/a.jpg', 'Зал/A.jpg', 'Зал/con.jpg', 'Зал/notes.pdf', 'Зал/ночь/б.jpg'])
    await writeFile(at(`show/${name}`), name.startsWith('Зал') ? name : 'same')
  const chosen = ['ночь/б.jpg', 'A.jpg', 'con.jpg']
  const pack = projectOf(
    { lastKnownPath: at('show/1.PNG') },
    { lastKnownPath: at('show/copy.png') },
    { lastKnownPath: at('show/Зал'), itemPaths: chosen.map((name) => at(`show/Зал/${name}`)), itemFiles: ['project-file:x'] },
  )
  const before = structuredClone(pack)
  expect(await writeStudioBundle(at('a.lyrpack'), pack, { portable: true })).toEqual({
    location: at('a.lyrpack'),
    portable: true,
    files: 2,
  })
  expect(pack).toEqual(before)

  await rm(at('show'), { recursive: true })
  const { document, directory } = await readStudioBundle(at('a.lyrpack'), { assetDirectory: at('imported') })
  const [first, second, pictures] = document.parts.materials?.workspace.materials.map(({ source }) => source) ?? []
  expect(first?.lastKnownPath).toMatch(/assets\/[0-9a-f]{64}\.png$/)
  expect(second?.lastKnownPath).toBe(first?.lastKnownPath)
  expect(first?.uri).toBe('external-file:bundle-material:m0')
  expect(pictures).toMatchObject({
    uri: 'external-folder:bundle-material:m2',
    lastKnownPath: expect.stringContaining(`${directory}/`),
  })
  expect(pictures).not.toHaveProperty('itemFiles')
  const contents = await Promise.all((pictures?.itemPaths ?? []).map((path) => readFile(path, 'utf8')))
  expect(contents).toEqual(chosen.map((name) => `Зал/${name}`))
  expect(await readdir(pictures?.lastKnownPath ?? '')).toHaveLength(4)
})

test('the folder of a playlist gives its songs once, and nothing else that lies there', async () => {
  await mkdir(at('music'))
  for (const name of ['a.MP3', 'contract.pdf']) await writeFile(at(`music/${name}`), name)
  const groups = [{ id: 'g', name: '', location: at('music') }]
  const tracks = [{ id: 't', location: at('music/a.MP3') }]
  const player = { playlists: [{ id: 'p', name: '', trackIds: ['t'], groups }], tracks }
  await writeStudioBundle(at('a.lyrpack'), bundleOf({ player }), { portable: true })
  const { document } = await readStudioBundle(at('a.lyrpack'), { assetDirectory: at('imported') })
  const opened = document.parts.player as typeof player
  const music = opened.playlists[0]?.groups[0]?.location ?? ''
  expect(await readdir(music)).toEqual(['a.MP3'])
  expect(opened.tracks[0]?.location).toBe(join(music, 'a.MP3'))
})

test('a set leaves the media where they are', async () => {
  const sources = [{ lastKnownPath: '/nowhere/1.png' }, {}]
  expect(await writeStudioBundle(at('a.lyrset'), projectOf(...sources))).toMatchObject({ portable: false, files: 0 })
  expect((await stat(at('a.lyrset'))).mode & 0o777).toBe(0o600)
  const { document, directory } = await readStudioBundle(at('a.lyrset'), { assetDirectory: at('imported') })
  expect(directory).toBeNull()
  expect(document.parts.materials?.workspace.materials.map(({ source }) => source)).toEqual([
    { uri: 'external-file:bundle-material:m0', lastKnownPath: '/nowhere/1.png' },
    { uri: 'external-file:bundle-material:m1' },
  ])
})

test.each([true, false])('a saved set is on its stick with its name (with its media: %s)', async (portable) => {
  await writeStudioBundle(at('a.lyrpack'), midi({}), { portable })
  expect(open).toHaveBeenLastCalledWith(folder, 'r')
})

test.each<[string, () => object]>([
  [
    'Невозможно собрать переносной комплект: один из используемых файлов недоступен.\nНедоступные файлы: a.mp4, b.png, Зал.',
    () =>
      projectOf(...['a.mp4', 'notes.txt', 'b.png', 'a.mp4'].map((name) => ({ lastKnownPath: at(name) })), {
        lastKnownPath: at('Зал'),
        itemPaths: [at('Зал/1.png'), at('Зал/2.png')],
      }),
  ],
  ['В наборе указан файл неизвестного типа.', () => midi({ deep: [{ filePath: at('notes.txt') }] })],
  ['В наборе указан файл неизвестного типа.', () => projectOf({ lastKnownPath: at('link.png') })],
  ['В наборе указан файл неизвестного типа.', () => midi({ sourcePath: at('linked') })],
  ['Материал не является файлом или папкой.', () => midi({ location: '/dev/null' })],
  [
    'Папка материалов содержит ссылку: перенесите исходные файлы.',
    () => projectOf({ lastKnownPath: at('linked'), itemPaths: [] }),
  ],
  [
    'Фотография находится за пределами папки материалов.',
    () => projectOf({ lastKnownPath: at('linked'), itemPaths: [at('1.png')] }),
  ],
  ['Не найден файл для материала «Снимок 0».', () => projectOf({})],
])('%s Then the file that was there stays alone', async (message, manifest) => {
  await mkdir(at('linked'))
  await symlink('/etc', at('linked/etc'))
  await writeFile(at('notes.txt'), '')
  await symlink(at('notes.txt'), at('link.png'))
  await writeFile(at('a.lyrpack'), 'before')
  const names = await readdir(folder)
  await expect(writeStudioBundle(at('a.lyrpack'), manifest(), { portable: true })).rejects.toThrow(new Error(message))
  expect(await readFile(at('a.lyrpack'), 'utf8')).toBe('before')
  expect(await readdir(folder)).toEqual(names)
})
