import { spawnSync } from 'node:child_process'
import { closeSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { mountSilentShare } from '#adapters/files/test-silent-share.ts'
import { startStudio } from './studio.ts'

test('the studio ends although a share owes it an answer', async ({ skip }) => {
  const studio = await startStudio()
  const share = join(studio.folder, 'share')
  await mkdir(share)
  const server = mountSilentShare(share)
  try {
    if (server === undefined) return skip()
    await studio.page.getByText('Добавить материал').click()
    const dialog = await studio.dialog()
    await dialog.getByLabel('Папка', { exact: true }).fill(share)
    await dialog.keyboard.press('Enter')
    await new Promise((resolve) => setTimeout(resolve, 200))
    studio.process.kill('SIGTERM')
    const late = new Promise((resolve) => setTimeout(resolve, 8_000, 'still there'))
    expect(await Promise.race([studio.exited.then(() => 'ended'), late])).toBe('ended')
  } finally {
    if (server !== undefined) closeSync(server)
    spawnSync('umount', ['-l', share])
    await studio.dispose()
  }
})
