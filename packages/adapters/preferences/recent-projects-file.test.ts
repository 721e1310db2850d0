import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createRecentProjectsFile } from './recent-projects-file.ts'

test('the list survives, a damaged file counts as empty and is replaced', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'recent-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const filePath = join(folder, 'deeper', 'recent-projects.json')
  const file = createRecentProjectsFile({ filePath })
  const list = [{ location: '/a.lyrstudio2', title: 'A', openedAt: 'now' }]

  expect(await file.load()).toEqual([])
  await file.save(list)
  expect(await file.load()).toEqual(list)
  for (const damaged of ['', 'null', '{"recentProjects":{}}', JSON.stringify({ recentProjects: list }) + ' '.repeat(65_536)]) {
    await writeFile(filePath, damaged)
    expect(await file.load()).toEqual([])
  }
  const long = [{ location: '/a', title: 'a'.repeat(65_536), openedAt: 'now' }]
  await expect(file.save(long)).rejects.toThrow('RECENT_PROJECTS_PROFILE_TOO_LARGE')
  await file.save(list)
  expect(await file.load()).toEqual(list)
  expect(await readdir(join(folder, 'deeper'))).toEqual(['recent-projects.json'])
})
