import { chmod, chown, mkdir, mkdtemp, rm, stat, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openPrivateFolder } from './private-folder.ts'

let shared = ''
beforeAll(async () => {
  shared = await mkdtemp(join(tmpdir(), 'private-folder-'))
})
afterAll(() => rm(shared, { recursive: true }))

test('the folder is closed to others, also when it was open before', async () => {
  const cache = join(shared, 'deep/cache')
  await openPrivateFolder(cache)
  await chmod(cache, 0o755)
  await openPrivateFolder(cache)
  expect((await stat(cache)).mode & 0o777).toBe(0o700)
})

test('a link is refused', async () => {
  await symlink(tmpdir(), join(shared, 'link'))
  await expect(openPrivateFolder(join(shared, 'link'))).rejects.toMatchObject({ code: 'PRIVATE_FOLDER_REFUSED' })
})

test.skipIf(process.getuid?.() !== 0)("somebody else's folder is refused", async () => {
  const foreign = join(shared, 'foreign')
  await mkdir(foreign)
  await chown(foreign, 12_345, 12_345)
  await expect(openPrivateFolder(foreign)).rejects.toMatchObject({ code: 'PRIVATE_FOLDER_REFUSED' })
})
