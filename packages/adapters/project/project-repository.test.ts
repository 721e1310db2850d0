import { chmod, mkdtemp, readdir, readFile, rm, stat, symlink, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { MAX_PROJECT_BYTES, type ProjectDocument } from '#contracts/project/project-document.ts'
import { testProject } from '#contracts/project/test-project.ts'
import { createProjectRepository, normalizeProjectLocation } from './project-repository.ts'
import { testImageFolders } from './test-image-folders.ts'

const repository = createProjectRepository({ imageFolders: testImageFolders })

let folder: string
let file: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'project-'))
  file = join(folder, 'show.lyrstudio2')
})
afterEach(() => rm(folder, { recursive: true }))

const version = (revision: number, fields: Partial<ProjectDocument> = {}) => ({ ...testProject(), revision, ...fields })
const textOf = (path: string) => readFile(path, 'utf8')

test('a project file always ends in its extension', () => {
  expect(normalizeProjectLocation('show')).toBe(resolve('show.lyrstudio2'))
  expect(normalizeProjectLocation('/a/SHOW.LYRSTUDIO2')).toBe('/a/SHOW.LYRSTUDIO2')
  expect(normalizeProjectLocation('/a/show.lyrstudio')).toBe('/a/show.lyrstudio.lyrstudio2')
})

test('each save keeps the version before it, byte for byte', async () => {
  const saved = await repository.writeAtomic(join(folder, 'show'), version(1))
  const first = await textOf(file)
  expect(saved).toEqual({
    location: file,
    madeFile: true,
    bytes: Buffer.byteLength(first),
    revision: 1,
    fileBindings: [],
    missingFiles: [],
  })
  expect(first).toBe(`${JSON.stringify(await repository.read(file), null, 2)}\n`)
  expect(await readdir(folder)).toEqual(['show.lyrstudio2'])

  await writeFile(file, `${first} `)
  await chmod(file, 0o644)
  await repository.writeAtomic(file, version(2))
  expect(await textOf(`${file}.previous`)).toBe(`${first} `)
  const second = await textOf(file)
  await repository.writeAtomic(file, version(3))
  expect(await textOf(`${file}.previous`)).toBe(second)
  expect((await repository.read(file)).revision).toBe(3)
  expect(await readdir(folder)).toEqual(['show.lyrstudio2', 'show.lyrstudio2.previous'])
  for (const name of await readdir(folder)) expect((await stat(join(folder, name))).mode & 0o777).toBe(0o600)
})

test.each([
  ['no JSON', '{'],
  ['an older project', JSON.stringify({ ...testProject(), schemaVersion: 1 })],
  ['too much', ' '.repeat(MAX_PROJECT_BYTES + 1)],
])('a file that holds %s never takes the place of the good copy', async (_, damaged) => {
  await repository.writeAtomic(file, version(1))
  await repository.writeAtomic(file, version(2))
  const previous = await textOf(`${file}.previous`)
  await writeFile(file, damaged)
  await repository.writeAtomic(file, version(3))
  expect(await textOf(`${file}.previous`)).toBe(previous)
  expect((await repository.read(file)).revision).toBe(3)
})

test('a project of the largest size is saved, one byte more changes nothing', async () => {
  const { bytes } = await repository.writeAtomic(file, version(1))
  const title = 'a'.repeat(MAX_PROJECT_BYTES - bytes)
  expect((await repository.writeAtomic(file, version(1, { title }))).bytes).toBe(MAX_PROJECT_BYTES)
  const tooLarge = { name: 'ProjectRepositoryError', code: 'PROJECT_TOO_LARGE', details: { bytes: MAX_PROJECT_BYTES + 1 } }
  await expect(repository.writeAtomic(file, version(1, { title: `${title}a` }))).rejects.toMatchObject(tooLarge)
  expect(await readdir(folder)).toEqual(['show.lyrstudio2', 'show.lyrstudio2.previous'])
  expect((await repository.read(file)).title).toBe(title)
  await truncate(file, MAX_PROJECT_BYTES + 1)
  await expect(repository.read(file)).rejects.toMatchObject(tooLarge)
})

test('what can not be saved or read says so', async () => {
  await expect(repository.writeAtomic(file, version(-1))).rejects.toMatchObject({
    code: 'PROJECT_ATOMIC_WRITE_FAILED',
    message: 'Не удалось атомарно сохранить проект.',
    details: { target: file, cause: 'revision должна быть целым неотрицательным числом.' },
  })
  expect(await readdir(folder)).toEqual([])
  await expect(repository.read(file)).rejects.toMatchObject({ code: 'ENOENT' })
  await writeFile(file, Buffer.from([0x22, 0xff, 0x22]))
  await expect(repository.read(file)).rejects.toMatchObject({
    code: 'PROJECT_READ_FAILED',
    message: 'Не удалось прочитать проект.',
    details: { target: file },
  })
})

test('a name is refused when the copies beside the project would find no room for theirs', async () => {
  const longest = join(folder, 'д'.repeat(115))
  await repository.writeAtomic(longest, version(1))
  await repository.writeAtomic(longest, version(2))
  expect((await repository.recoverPrevious(longest)).revision).toBe(1)
  await expect(repository.writeAtomic(`${longest}д`, version(1))).rejects.toMatchObject({ code: 'PROJECT_NAME_TOO_LONG' })
  expect(await readdir(folder)).toHaveLength(3)
})

test('nothing is read or written through a link', async () => {
  const other = join(folder, 'other.lyrstudio2')
  await repository.writeAtomic(other, version(1))
  const before = await textOf(other)
  await symlink(other, file)
  const refusal = {
    code: 'PROJECT_SYMLINK_FORBIDDEN',
    message: 'Файл проекта не может быть символической ссылкой.',
    details: { target: file },
  }
  await expect(repository.read(file)).rejects.toMatchObject(refusal)
  await expect(repository.writeAtomic(file, version(2))).rejects.toMatchObject(refusal)
  await expect(repository.recoverPrevious(file)).rejects.toMatchObject(refusal)
  expect(await textOf(other)).toBe(before)
})

test('a project of the previous generation is read as it is', async () => {
  const older = join(folder, 'old.LyrStudio')
  await writeFile(older, '{"version":5}')
  expect(await repository.read(older, { raw: true })).toEqual({ version: 5 })
  await expect(repository.read(older)).rejects.toMatchObject({ code: 'PROJECT_FORMAT_UNSUPPORTED' })
})

test('what another machine saved into the same file stays beside it', async () => {
  const ours = version(1)
  await repository.writeAtomic(file, ours)
  const theirs = version(2, { updatedAt: '2026-05-01T10:00:00.000Z', title: 'theirs' })
  await repository.writeAtomic(file, theirs, ours)
  const { keptVersion } = await repository.writeAtomic(file, version(2), ours)
  expect(keptVersion).toBe(join(folder, 'show.replaced-1.lyrstudio2'))
  expect((await repository.read(keptVersion ?? '')).title).toBe('theirs')
  expect(await repository.writeAtomic(file, version(3), version(2))).not.toHaveProperty('keptVersion')
})

test('a recovery brings the previous version back, again and again, and loses nothing', async () => {
  await expect(repository.recoverPrevious(file)).rejects.toMatchObject({ code: 'ENOENT' })
  await repository.writeAtomic(file, version(1))
  await repository.writeAtomic(file, version(2))
  const previous = await textOf(`${file}.previous`)

  const recovery = { location: file, bytes: Buffer.byteLength(previous), revision: 1, recovered: true }
  expect(await repository.recoverPrevious(file)).toEqual(recovery)
  await writeFile(file, 'damaged')
  expect(await repository.recoverPrevious(file, version(2, { title: 'never saved' }))).toEqual(recovery)
  await rm(file)
  expect(await repository.recoverPrevious(file)).toEqual(recovery)
  expect(await textOf(file)).toBe(previous)
  expect(await textOf(`${file}.previous`)).toBe(previous)
  expect((await repository.read(join(folder, 'show.replaced-1.lyrstudio2'))).revision).toBe(2)
  expect(await textOf(join(folder, 'show.replaced-2.lyrstudio2'))).toBe('damaged')
  expect((await repository.read(join(folder, 'show.replaced-3.lyrstudio2'))).title).toBe('never saved')
  expect(await readdir(folder)).toHaveLength(5)
})
