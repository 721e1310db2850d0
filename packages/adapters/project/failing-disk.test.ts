import { spawnSync } from 'node:child_process'
import { closeSync, mkdtempSync, rmSync } from 'node:fs'
import { readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { freeBytes } from '../files/free-bytes.ts'
import { mountSilentShare } from '../files/test-silent-share.ts'
import { createProjectRepository } from './project-repository.ts'
import { testImageFolders } from './test-image-folders.ts'

const MEGABYTE = 1024 * 1024
const folder = mkdtempSync(join(tmpdir(), 'failing-disk-'))
const mount = (...options: string[]) => spawnSync('mount', options).status === 0
// Only a superuser may make a disk small or read-only.
const isMounted = process.getuid?.() === 0 && mount('-t', 'tmpfs', '-o', 'size=3m', 'tmpfs', folder)
afterAll(() => {
  if (isMounted) spawnSync('umount', [folder])
  rmSync(folder, { recursive: true })
})

const { writeAtomic, read } = createProjectRepository({ imageFolders: testImageFolders })
const file = join(folder, 'show.lyrstudio2')

async function project(revision: number, film: string, bytes: number) {
  const path = join(tmpdir(), `${process.pid}-${film}`)
  await writeFile(path, Buffer.alloc(bytes))
  const source = { uri: 'external-file:1', lastKnownPath: path }
  return { ...testProject([testMaterial('film', 'video', { source })]), revision }
}

test.skipIf(!isMounted)('a full or read-only disk fails a save and leaves the last one whole', async () => {
  const small = await project(1, 'small.mp4', MEGABYTE)
  const large = await project(2, 'large.mp4', 3 * MEGABYTE)
  const refusal = { code: 'PROJECT_ATOMIC_WRITE_FAILED' }
  await writeAtomic(file, small)
  const before = await readdir(folder, { recursive: true })
  const text = await readFile(file, 'utf8')

  const full = { ...refusal, details: { cause: expect.stringContaining('ENOSPC') as string } }
  await expect(writeAtomic(file, large)).rejects.toMatchObject(full)
  await expect(writeAtomic(file, { ...testProject(), title: 'a'.repeat(3 * MEGABYTE) })).rejects.toMatchObject(full)
  expect(await readdir(folder, { recursive: true })).toEqual(before)

  mount('-o', 'remount,ro', folder)
  await expect(writeAtomic(file, small)).rejects.toMatchObject(refusal)
  expect(await readFile(file, 'utf8')).toBe(text)

  mount('-o', 'remount,rw', folder)
  await writeAtomic(file, { ...(await read(file)), revision: 2 })
  expect((await read(file)).revision).toBe(2)
  await Promise.all([small, large].map(({ workspace }) => rm(workspace.materials[0]?.source.lastKnownPath ?? '')))
})

test.skipIf(!isMounted)('a film that does not fit leaves a recording on the same disk its room', async () => {
  mount('-o', 'remount,size=200m', folder)
  const show = await project(1, 'huge.mp4', 0)
  const film = show.workspace.materials[0]?.source.lastKnownPath ?? ''
  await truncate(film, 400 * MEGABYTE)
  let least = Infinity
  const look = async () => void (least = Math.min(least, await freeBytes(folder)))
  const watch = setInterval(() => void look(), 5)
  await expect(writeAtomic(join(folder, 'huge.lyrstudio2'), show)).rejects.toThrow('Не удалось атомарно сохранить проект.')
  clearInterval(watch)
  expect(least).toBeGreaterThan(100 * MEGABYTE)
  await rm(film)
})

/** The share falls silent when everything to be copied is known, and nothing is copied yet. */
function saveMeanwhile(share: string, servers: (number | undefined)[]) {
  const list = async (folder: string) => {
    servers.push(mountSilentShare(share))
    return { items: [{ location: join(folder, 'picture.png') }] }
  }
  const source = { uri: 'external-folder:1', lastKnownPath: tmpdir() }
  const project = testProject([testMaterial('trip', 'image-folder', { source })])
  return createProjectRepository({ imageFolders: { list } }).writeAtomic(join(share, 'show.lyrstudio2'), project)
}

/** The share falls silent when the project file has been found, and nothing of it is read yet. */
async function openMeanwhile(share: string, servers: (number | undefined)[]) {
  const file = join(share, 'show.lyrstudio2')
  await writeFile(file, '{}')
  const opening = read(file)
  servers.push(mountSilentShare(share))
  return opening
}

test('a share that is silent holds up nobody: its media count as missing, and nothing can be saved there', async ({ skip }) => {
  const share = mkdtempSync(join(tmpdir(), 'lost-share-'))
  const falling = mkdtempSync(join(tmpdir(), 'falling-share-'))
  const fading = mkdtempSync(join(tmpdir(), 'fading-share-'))
  const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'))
  const server = mountSilentShare(share)
  const servers = [server]
  try {
    if (server === undefined) return skip()
    // The list of shares is read anew every tenth of a second.
    await new Promise((resolve) => setTimeout(resolve, 200))
    const films = Array.from({ length: 8 }, (_, index) => {
      const path = `show.assets/${index}/film.mp4`
      return testMaterial(`${index}`, 'video', { source: { uri: `project-file:${path}`, lastKnownPath: join(share, path) } })
    })
    const saving = writeAtomic(join(elsewhere, 'show.lyrstudio2'), testProject(films))
    const readMeanwhile = async () => {
      await new Promise((resolve) => setTimeout(resolve, 50))
      await readFile(import.meta.filename)
      return 'read'
    }
    expect(await Promise.race([readMeanwhile(), saving])).toBe('read')
    expect((await saving).missingFiles).toHaveLength(films.length)
    const there = join(share, 'show.lyrstudio2')
    const refusal = { code: 'FILE_PLACE_SILENT' }
    const answers = [
      read(there),
      writeAtomic(there, testProject()),
      saveMeanwhile(falling, servers),
      openMeanwhile(fading, servers),
    ]
    await Promise.all(answers.map((answer) => expect(answer).rejects.toMatchObject(refusal)))
  } finally {
    for (const each of servers) if (each !== undefined) closeSync(each)
    for (const each of [share, falling, fading]) spawnSync('umount', ['-l', each])
    for (const made of [share, falling, fading, elsewhere]) rmSync(made, { recursive: true })
  }
})
