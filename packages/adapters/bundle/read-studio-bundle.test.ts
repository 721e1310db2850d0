import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readStudioBundle } from './read-studio-bundle.ts'
import { zipOf, type TestEntry } from './test-archive.ts'

let folder = ''
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'bundle-'))))
afterEach(() => rm(folder, { recursive: true }))

async function open(content: Buffer | string) {
  const file = join(folder, 'a.lyrpack')
  await writeFile(file, content)
  return readStudioBundle(file, { assetDirectory: join(folder, 'imported') })
}

const setOf = (parts: object, fields: object = {}) =>
  JSON.stringify({ format: 'lyr-studio-bundle', version: 1, parts, ...fields })
const manifest = (...locations: string[]): TestEntry => ({
  name: 'manifest.json',
  content: setOf({ settings: { midi: { pads: locations.map((location) => ({ location })) } } }),
})
const picture: TestEntry = { name: 'assets/a.png', content: 'picture' }

test('a pack is unpacked into a folder of its own each time, and its media are found there', async () => {
  const pack = zipOf([
    manifest('bundle-asset:assets/Зал/б.png', '/elsewhere.png'),
    { ...picture, name: 'assets/Зал/б.png', flags: 0 },
  ])
  const [first, second] = [await open(pack), await open(pack)]
  expect(first.directory).not.toBe(second.directory)
  const picturePath = join(first.directory ?? '', 'assets/Зал/б.png')
  expect(first.document.parts.settings?.midi).toEqual({ pads: [{ location: picturePath }, { location: '/elsewhere.png' }] })
  expect(await readFile(picturePath, 'utf8')).toBe('picture')
})

test('names that only other systems refuse keep no pack closed', async () => {
  const names = ['AUX.mp3', 'a.jpg', 'A.jpg', 'x', 'X']
  const { directory } = await open(zipOf([manifest(), ...names.map((name) => ({ name: `assets/${name}`, content: name }))]))
  const contents = names.map((name) => readFile(join(directory ?? '', 'assets', name), 'utf8'))
  expect(await Promise.all(contents)).toEqual(names)
})

test('recordings keep their own folder when that of the set is on another machine', async () => {
  const directoryAfter = async (directory: string) =>
    (await open(setOf({ settings: { recording: { directory } } }))).document.parts.settings?.recording?.directory
  expect(await directoryAfter(folder)).toBe(folder)
  expect(await directoryAfter(join(folder, 'theirs'))).toBe('')
})

const many = (count: number) => Array.from({ length: count }, (_, index) => ({ name: `assets/${index}.png` }))
const PATHS = 'Архив содержит недопустимые пути.'
const DAMAGED = 'Архив набора повреждён.'

test.each<[string, string, readonly TestEntry[]]>([
  ['a way up', PATHS, [{ name: 'assets/../../evil.png' }]],
  ['an absolute path', PATHS, [{ name: '/tmp/evil.png' }]],
  ['a drive', PATHS, [{ name: 'C:/evil.png' }]],
  ['a backslash', PATHS, [{ name: 'assets\\..\\evil.png' }]],
  ['a line break', PATHS, [{ name: 'assets/a\nb.png' }]],
  ['a stranger at the top', PATHS, [{ name: 'readme.txt' }]],
  ['one name twice', PATHS, [picture, picture]],
  ['a file in place of a folder', PATHS, [{ name: 'assets/x' }, { name: 'assets/x/1.png' }]],
  ['100,000 entries and the manifest', PATHS, many(100_000)],
  ['a link', 'Архив содержит недопустимые ссылки.', [{ ...picture, content: '/etc', mode: 0o120777 }]],
  ['a link with a special bit', 'Архив содержит недопустимые ссылки.', [{ ...picture, mode: 0o127777 }]],
  ['a pipe', 'Недопустимый объект внутри набора.', [{ ...picture, mode: 0o010600 }]],
  ['a password', 'Набор защищён паролем. Сохраните его без пароля.', [{ ...picture, flags: 0x801 }]],
  ['an unknown compression', 'Набор сжат неизвестным способом.', [{ ...picture, method: 12 }]],
  ['a terabyte in a small file', DAMAGED, many(300).map((entry) => ({ ...entry, size: 0xfffffffe }))],
  ['more than it says', DAMAGED, [picture, { name: 'assets/b.png', content: ' '.repeat(1e6), size: 10 }]],
  ['damaged content', DAMAGED, [picture, { name: 'assets/b.png', content: 'b', checkSum: 1 }]],
])('a pack with %s is refused and leaves nothing behind', async (_, message, entries) => {
  await expect(open(zipOf([manifest(), ...entries]))).rejects.toThrow(new Error(message))
  expect(await readdir(join(folder, 'imported')).catch(() => [])).toEqual([])
  expect(await readdir(folder)).not.toContain('evil.png')
})

const asset = (name: string) => setOf({ settings: { midi: { path: `bundle-asset:${name}` } } })
const UNSUPPORTED = 'Формат набора Студии не поддерживается.'

test.each<[string, string, Buffer | string]>([
  ['half a pack', DAMAGED, zipOf([manifest(), picture]).subarray(0, -30)],
  ['a pack without manifest', UNSUPPORTED, zipOf([picture])],
  [
    'a manifest that leads out',
    'Неверная ссылка на материал набора.',
    zipOf([{ name: 'manifest.json', content: asset('assets/../..') }]),
  ],
  ['a manifest that names a lost file', 'ENOENT', zipOf([{ name: 'manifest.json', content: asset('assets/a.png') }])],
  ['a set that needs media of a pack', 'В наборе отсутствуют вложенные материалы.', asset('assets/a.png')],
  ['a set of a later version', UNSUPPORTED, setOf({ player: null }, { version: 2 })],
  ['a set with an unknown part', UNSUPPORTED, setOf({ player: null, scene: {} })],
  ['any other file', UNSUPPORTED, 'PNG'],
  ['a huge file', 'Описание набора слишком большое.', Buffer.alloc(33_554_433, ' ')],
])('%s is refused', async (_, message, content) => {
  await expect(open(content)).rejects.toThrow(message)
  expect(await readdir(join(folder, 'imported')).catch(() => [])).toEqual([])
})
