import { execFileSync } from 'node:child_process'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { chooseFile } from './choose-file.ts'
import { dropFiles } from './drop-files.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

let folder = ''
let studio: Studio
const pictures: string[] = []
beforeAll(async () => {
  folder = await temporaryFolder()
  await mkdir(join(folder, 'media'))
  for (let number = 1; number <= 24; number += 1) {
    const path = join(folder, 'media', `${number}.png`)
    execFileSync('vips', ['black', path, '320', '180'])
    pictures.push(path)
  }
  studio = await startStudio({ folder })
})
afterAll(async () => {
  await studio?.dispose()
  await rm(folder, { recursive: true, force: true })
})

const cards = () => studio.page.locator('.media-item.ready:visible')

test('what was still being added, and a composition without a save, outlive a session that ends', async () => {
  const { page } = studio
  await page.locator('#compositionModeBtn').click()
  await page.getByRole('button', { name: 'Новая композиция' }).click()
  await page.getByRole('button', { name: 'Добавить слой' }).click()
  await page.locator('#materialsModeBtn').click()
  await dropFiles(page, pictures)
  await cards().first().waitFor()
  studio.process.kill('SIGTERM')
  await studio.exited
  studio = await startStudio({ folder })
  await until(async () => (await cards().count()) >= pictures.length, { what: 'The return of the pictures' })
  await studio.page.locator('#compositionModeBtn').click()
  await studio.page.getByRole('navigation', { name: 'Список композиций' }).getByText('Композиция 1').waitFor()
})

test('"save and close" takes along what is still being added', async () => {
  const { page } = studio
  const file = join(folder, 'Вечер.lyrstudio2')
  await page.getByRole('button', { name: 'Сохранить проект как' }).click()
  await chooseFile(studio, file)
  await page.getByRole('heading', { name: 'Вечер' }).waitFor()
  await page.locator('#materialsModeBtn').click()
  await dropFiles(page, pictures)
  // One card more may be the composition's.
  await until(async () => (await cards().count()) > pictures.length + 1, { what: 'The first new picture' })
  studio.process.kill('SIGINT')
  await page.getByRole('button', { name: 'Сохранить и закрыть' }).click()
  await studio.exited
  const { workspace }: ProjectDocument = JSON.parse(await readFile(file, 'utf8'))
  expect(workspace.materials.filter(({ kind }) => kind === 'image')).toHaveLength(2 * pictures.length)
})
