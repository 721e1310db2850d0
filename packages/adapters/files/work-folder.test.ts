import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdtemp, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createWorkFolder, removeAbandonedWorkFolders, renewTemporaryFiles } from './work-folder.ts'

test('only the folders of ended processes are removed', async () => {
  const prefix = 'work-folder-test-'
  const ended = execFileSync(process.execPath, ['-p', 'process.pid'], { encoding: 'utf8' }).trim()
  const abandoned = await mkdtemp(join(tmpdir(), `${prefix}${ended}-`))
  const others = await mkdtemp(join(tmpdir(), prefix))
  const own = await createWorkFolder(prefix)
  await removeAbandonedWorkFolders(prefix)
  expect([abandoned, others, own].map(existsSync)).toEqual([false, true, true])
  await Promise.all([own, others].map((folder) => rm(folder, { recursive: true })))
})

test('what was not used for days counts as used, and not as changed', async () => {
  const folder = await createWorkFolder('lyr2-test-')
  const page = join(folder, 'page.png')
  await writeFile(page, '')
  await utimes(page, 1, 1)
  await renewTemporaryFiles()
  const { atimeMs, mtimeMs } = await stat(page)
  expect([atimeMs > 1000, mtimeMs]).toEqual([true, 1000])
  await rm(folder, { recursive: true })
})
