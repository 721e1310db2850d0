import { execFileSync } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf } from './choose-file.ts'
import { BLUE, coloursOf, RED } from './colours.ts'
import { startStudio, type Studio, until } from './studio.ts'

let studio: Studio
beforeAll(async () => {
  studio = await startStudio()
  const folder = join(studio.folder, 'pictures')
  await mkdir(folder)
  for (const name of ['red', 'blue']) {
    const picture = ['-f', 'lavfi', '-i', `color=${name}:s=160x90,format=rgb24`, '-frames:v', '1', join(folder, `${name}.png`)]
    execFileSync('ffmpeg', ['-loglevel', 'error', ...picture])
  }
  await addAllOf(studio, folder)
})
afterAll(() => studio?.dispose())

const programShows = (colour: string) =>
  until(async () => (await coloursOf(studio.page, '#programFrame', [[50, 50]]))[0] === colour, { what: `Program in ${colour}` })

test('an evening is prepared as a queue, and goes over the program step by step', async () => {
  const { page } = studio
  await until(async () => (await page.locator('.media-item.ready:visible').count()) === 2, { what: 'The import' })
  await page.locator('#showQueueModeBtn').click()
  const pane = page.locator('#showQueueWorkspacePane')
  for (const name of ['red.png', 'blue.png']) {
    await pane.getByRole('button', { name: 'Добавить шаг' }).click()
    await pane.getByLabel('Материал').selectOption({ label: name })
    await pane.locator('.two-line-row', { hasText: name }).waitFor()
  }
  await pane.getByRole('button', { name: 'Запустить очередь' }).click()
  await programShows(RED)
  await pane.getByRole('button', { name: 'Следующий шаг' }).click()
  await programShows(BLUE)
  expect(await pane.locator('.is-running').innerText()).toContain('2. blue.png')
  await pane.getByRole('button', { name: 'Следующий шаг' }).click()
  await pane.getByText('Выполнено').waitFor()
})
