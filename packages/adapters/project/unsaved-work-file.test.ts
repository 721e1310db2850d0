import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testProject } from '#contracts/project/test-project.ts'
import { cloneProjectDocument, validateProjectDocument } from '#contracts/project/validate-project-document.ts'
import { createUnsavedWorkFile } from './unsaved-work-file.ts'

test('work that can not be read is put aside, and later work does not touch it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'unsaved-'))
  const filePath = join(folder, 'work.json')
  const file = createUnsavedWorkFile({ filePath, migrate: validateProjectDocument })
  const newer = JSON.stringify({ location: null, project: { schemaVersion: 99 } })
  await writeFile(filePath, newer)
  await expect(file.load()).rejects.toThrow()
  expect(await file.load()).toBeNull()

  const work = { location: '/show', project: cloneProjectDocument(testProject([])), unfinished: { drafts: [1] } }
  await file.save(work)
  expect(await file.load()).toEqual(work)
  await file.remove()
  expect(await readdir(folder)).toEqual(['work.json.unreadable'])
  expect(await readFile(join(folder, 'work.json.unreadable'), 'utf8')).toBe(newer)
  await rm(folder, { recursive: true })
})
