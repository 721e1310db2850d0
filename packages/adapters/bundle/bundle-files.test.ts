import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createBundleFiles } from './bundle-files.ts'

test('whoever closes the studio can be told that a set is still being written, whatever comes of it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'bundle-files-'))
  const script = join(folder, 'worker.mjs')
  await writeFile(
    script,
    `process.once('message', ({ write }) => write === 'full' ? process.exit() : process.send({ result: {} }, () => process.exit()))`,
  )
  const files = createBundleFiles({ script, assetDirectory: folder })
  for (const target of ['set', 'full']) {
    const written = files.write(target, {}, true).catch(() => undefined)
    expect(files.isWriting()).toBe(true)
    await written
    expect(files.isWriting()).toBe(false)
  }
  await files.dispose()
  await rm(folder, { recursive: true })
})
