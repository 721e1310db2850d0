import { rm, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { lookAt } from './media-files.ts'
import { savedFile } from './saved-file.ts'
import { withTemporaryFolder } from './temporary-folder.ts'

test("a project's own copy is the same file until somebody saves that one anew", async () => {
  await withTemporaryFolder('saved-', async (folder) => {
    const [first, own] = [join(folder, 'logo.png'), join(folder, 'own.png')]
    for (const path of [first, own]) await writeFile(path, 'red')
    await utimes(own, 1, 1)
    const file = savedFile(first, await lookAt(first))
    file.relocate(own)
    await writeFile(first, 'green')
    expect(await file.isOutdated()).toBe(false)
    await utimes(own, 2, 2)
    expect(await file.isOutdated()).toBe(true)
    await rm(own)
    expect(await file.isOutdated()).toBe(false)
  })
})
