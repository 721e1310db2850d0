/*
 * Puts a network share that stops answering under a running studio and checks that the studio can
 * still end and still save elsewhere. Each test gets a fresh studio and an empty share folder, and
 * mounts the silent share over that folder at the moment it needs it. The descriptor of the mount
 * is kept in a shared variable, so that the cleanup can let go of it.
 */
import { spawnSync } from 'node:child_process'
import { closeSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'vitest'
import { mountSilentShare } from '#adapters/files/test-silent-share.ts'
import { chooseFile } from './choose-file.ts'
import { startStudio, type Studio } from './studio.ts'

let studio: Studio
let share: string
let server: number | undefined
beforeEach(async () => {
  studio = await startStudio()
  share = join(studio.folder, 'share')
  await mkdir(share)
})
afterEach(async () => {
  // The descriptor is closed first, then the mount is detached, and only then is the studio ended,
  // whose folder contains it.
  if (server !== undefined) closeSync(server)
  server = undefined
  // A lazy unmount detaches the folder even while something still uses it. Without a mount it
  // merely fails, and the result is not looked at.
  spawnSync('umount', ['-l', share])
  await studio?.dispose()
})

test('the studio ends although a share owes it an answer', async ({ skip }) => {
  server = mountSilentShare(share)
  // Where such a share cannot be mounted there is nothing to test.
  if (server === undefined) return skip()
  await studio.page.getByText('Добавить материал').click()
  const dialog = await studio.dialog()
  await dialog.getByLabel('Папка', { exact: true }).fill(share)
  await dialog.keyboard.press('Enter')
  await dialog.getByText('Папка не отвечает.').waitFor()
  studio.process.kill('SIGTERM')
  // There is no other check: the test passes when the process ends and runs into its timeout when
  // it hangs.
  await studio.exited
})

test('a project whose share has fallen silent is saved on another disk', async ({ skip }) => {
  const { page } = studio
  const saveAs = page.getByRole('button', { name: 'Сохранить проект как' })
  await saveAs.click()
  await chooseFile(studio, join(share, 'Вечер'))
  await page.getByRole('heading', { name: 'Вечер' }).waitFor()
  // Only now, after the first save has worked: the mount covers the folder in which the open
  // project lies.
  server = mountSilentShare(share)
  if (server === undefined) return skip()
  await page.getByRole('button', { name: 'Сохранить проект', exact: true }).click()
  await page.getByText('Сохраните проект на другой диск.').last().waitFor()
  await page.getByRole('button', { name: 'Понятно' }).click()
  await saveAs.click()
  await chooseFile(studio, join(studio.folder, 'Утро'))
  await page.getByRole('heading', { name: 'Утро' }).waitFor()
})
