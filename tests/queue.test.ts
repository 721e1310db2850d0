/*
 * Drives a show queue through the buttons of a real studio and checks the program picture, the
 * step list and the notices. The tests share one studio and build on each other: the two pictures
 * and steps made first are run, lost with the page, dragged into another order and lost again with
 * the process. Whenever a page or a process is replaced, the shared variable is replaced as well,
 * so helpers have to read it at the moment of the call.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf, chooseFile } from './choose-file.ts'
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
  // Both pictures are imported once here, and the later tests rely on them.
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
  // The step added last is still the chosen one, so the title goes to blue.png, the second step.
  await pane.getByLabel('Название', { exact: true }).fill('Финал')
  // As long as a finger takes: the text is stored while the button is down.
  await pane.getByRole('button', { name: 'Запустить очередь' }).click({ delay: 90 })
  await programShows(RED)
  // Two quick presses must move the queue by one step. A second move would run past blue, the last
  // step, and end the queue.
  await pane.getByRole('button', { name: 'Следующий шаг' }).dblclick({ delay: 90 })
  await programShows(BLUE)
  expect(await pane.locator('.is-running').innerText()).toContain('2. Финал')
  // There is no third step yet, so this press completes the queue.
  await pane.getByRole('button', { name: 'Следующий шаг' }).click()
  await pane.getByText('Выполнено').waitFor()
  await pane.getByRole('button', { name: 'Добавить шаг' }).click()
  await pane.getByText('3. Шаг').waitFor()
  // Some double-click everything: the step before must stay.
  await pane.getByRole('button', { name: 'Удалить', exact: true }).dblclick({ delay: 90 })
  await pane.getByText('3. Шаг').waitFor({ state: 'hidden' })
})

test('a queue that ended with the page is told of when the page is back', async () => {
  // A function, because the page is another one after the crash.
  const start = () => studio.page.getByRole('button', { name: 'Запустить очередь' })
  await start().click()
  await studio.page.locator('#showQueueWorkspacePane').getByText('Шаг в эфире').waitFor()
  const session = await studio.page.context().newCDPSession(studio.page)
  // Not awaited: the page that should answer is the one that goes down, and a rejection is of no
  // interest.
  session.send('Page.crash').catch(() => undefined)
  const page = await studio.reconnect()
  studio = { ...studio, page }
  await page.locator('.notice', { hasText: 'Очередь остановлена на шаге «1. red.png»' }).waitFor()
  await page.locator('#showQueueModeBtn').click()
  await start().waitFor()
})

test('steps that were dragged to another place stand there after the studio was killed', async () => {
  const { page, folder } = studio
  const rows = () => studio.page.locator('#showQueueWorkspacePane .two-line-row')
  // Takes the file name out of the row's text, so that numbers, titles and states don't matter to
  // the order.
  const names = async () => (await rows().allInnerTexts()).map((text) => /\w+\.png/.exec(text)?.[0])
  // The drop lands two pixels below the upper edge of the first row, which puts the dragged step
  // before it.
  await rows()
    .last()
    .dragTo(rows().first(), { targetPosition: { x: 20, y: 2 } })
  await expect.poll(() => names()).toEqual(['blue.png', 'red.png'])
  await page.getByRole('button', { name: 'Сохранить проект', exact: true }).click()
  await chooseFile(studio, join(folder, 'Показ'))
  await page.getByRole('heading', { name: 'Показ' }).waitFor()
  studio.process.kill('SIGKILL')
  // The next studio uses the same folder, so the old process has to be gone first.
  await studio.exited

  studio = await startStudio({ folder })
  await studio.page.locator('#recentProjectsBtn').click()
  await studio.page.locator('#recentProjects').getByText('Показ').click()
  await studio.page.locator('#showQueueModeBtn').click()
  await expect.poll(() => names()).toEqual(['blue.png', 'red.png'])
})

test('a queue is told of by the step that it had reached when the machine lost its power', async () => {
  const { page, folder } = studio
  const pane = page.locator('#showQueueWorkspacePane')
  await pane.getByLabel('Название', { exact: true }).fill('Начало')
  await pane.getByRole('button', { name: 'Запустить очередь' }).click()
  await pane.getByText('Шаг в эфире').waitFor()
  // Waits until unsaved work is on the disk; a kill before that could leave nothing to tell of.
  await until(() => existsSync(join(folder, 'data/unsaved-work.json')))
  await pane.getByRole('button', { name: 'Следующий шаг' }).click()
  // Red is the second step since the drag. The notice must therefore name step 2 and not step 1,
  // where the queue stood when the file was first seen.
  await programShows(RED)
  studio.process.kill('SIGKILL')
  await studio.exited

  studio = await startStudio({ folder })
  await studio.page.locator('.notice', { hasText: 'Очередь остановлена на шаге «2. red.png»' }).waitFor()
})
