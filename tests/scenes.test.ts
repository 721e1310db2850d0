/*
 * Presses cards and buttons in the studio and reads the Program picture to see that pictures and
 * folders of pictures go on air, turn their pages and come back after a crash or a kill. The tests
 * form one chain over the shared `studio`: the first imports the cards, the second leaves page 2
 * of the trip on Program and still.png on Preview, and the next two expect just that. The last one
 * copies its pictures from those of the first, so none after the first can run alone.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { cp, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createImageFolderSettingsCommand } from '#contracts/material/image-folder-command.ts'
import { addAllOf, chooseFile } from './choose-file.ts'
import { BLUE, coloursOf, RED } from './colours.ts'
import { startStudio, type Studio, until } from './studio.ts'

/**
 * `studio` is the one in use and is replaced after a crash or a restart, while `first` keeps the
 * one started at the beginning, so that both are disposed of. Without a restart both stand for the
 * same studio, and `dispose` runs twice.
 */
let studio: Studio
let first: Studio
beforeAll(async () => void (first = studio = await startStudio()))
afterAll(async () => {
  await studio.dispose()
  await first.dispose()
})

const programShows = (colour: string) =>
  until(async () => (await coloursOf(studio.page, '#programFrame', [[50, 50]]))[0] === colour, { what: `Program in ${colour}` })

test('a card goes to Preview and on to Program, its pages turn there, and a lost file is told', async () => {
  const { page } = studio
  const folder = join(studio.folder, 'pictures')
  await mkdir(join(folder, 'trip'), { recursive: true })
  // Colours tell the pages apart: still is red, page 1 of the trip is black and page 2 is blue, so
  // one pixel of Program says what is on air.
  for (const [name, color] of [
    ['still', 'red'],
    ['trip/1', 'black'],
    ['trip/2', 'blue'],
    ['lost', 'black'],
  ]) {
    const picture = ['-f', 'lavfi', '-i', `color=${color}:s=160x90,format=rgb24`, '-frames:v', '1', join(folder, `${name}.png`)]
    execFileSync('ffmpeg', ['-loglevel', 'error', ...picture])
  }
  await addAllOf(studio, folder)
  const cards = page.locator('.media-item.ready:visible')
  // Four files make three cards, since the two in trip are pages of one.
  await until(async () => (await cards.count()) === 3, { what: 'The import' })
  const press = (name: string) => cards.filter({ hasText: name }).locator('.media-preview').click()

  await press('still.png')
  await page.locator('#previewFrame > img').waitFor()
  await page.locator('#sceneTake').click()
  await programShows(RED)
  await press('trip')
  await page.locator('#previewFrame > [data-pdf-surface-layer=front]').waitFor()
  // The second press must not bring the old picture back.
  await page.locator('#takeEffect2').dblclick({ delay: 90 })
  const program = page.locator('.lyr-program-panel')
  await program.getByText('1 / 2').waitFor()
  await program.getByTitle('Следующая страница').click()
  await program.getByText('2 / 2').waitFor()
  await programShows(BLUE)
  // A take swaps the two sides, so still.png has come back to Preview from Program. Had the second
  // press counted too, it would be on Program again.
  expect(await page.locator('#previewMeta').innerText()).toBe('IMAGE · 160 × 90 · still.png')

  await rm(join(folder, 'lost.png'))
  await press('lost.png')
  await page.locator('#previewMeta').getByText('Файл изображения недоступен.').waitFor()
  await page.locator('#previewFrame > img').waitFor()
})

test('a show that plays by itself says so at once, and goes on while cards are pressed', async () => {
  const { page } = studio
  const card = (name: string) => page.locator('.media-item.ready:visible').filter({ hasText: name })
  const materialId = (await card('trip').getAttribute('data-material-id')) ?? ''
  const change = (patch: Parameters<typeof createImageFolderSettingsCommand>[0]['patch']) =>
    page.evaluate(
      (command) => window.lyrStudio2?.imageFolderCommands.handle(command),
      createImageFolderSettingsCommand({ commandId: randomUUID(), createdAt: 'now', materialId, patch }),
    )
  await card('still.png').locator('.media-preview').click()
  await page.locator('#sceneTake').click()
  await programShows(RED)
  // With a minute between pages none turns here, so the active button comes from the take itself.
  // Blue is page 2, where the folder stood when it left Program.
  await change({ autoplay: true, intervalMs: 60_000 })
  await page.locator('#sceneTake').click()
  await programShows(BLUE)
  const program = page.locator('.lyr-program-panel')
  await program.locator('[data-transport-action=play].active').waitFor()

  await change({ loop: true, intervalMs: 500 })
  let presses = 0
  // The show stands on its last page, so 1 / 2 can come only from its own loop. Meanwhile the
  // presses change Preview in turn: lost, still, lost.
  await until(async () => {
    await card(presses++ % 2 ? 'still.png' : 'lost.png')
      .locator('.media-preview')
      .click()
    return program.getByText('1 / 2').isVisible()
  })
  // The show is stopped before End is pressed, or it could turn away from page 2, which the next
  // tests expect.
  await change({ autoplay: false, loop: false })
  await program.locator('[data-transport-action=pause]').click()
  await program.locator('#programProgress').press('End')
  await program.getByText('2 / 2').waitFor()
  await card('still.png').locator('.media-preview').click()
})

test('a page whose process ended shows again what is on Program', async () => {
  const session = await studio.page.context().newCDPSession(studio.page)
  session.send('Page.crash').catch(() => undefined)
  const page = await studio.reconnect()
  // The process and the folder stay the same; only the page is new, and `programShows` reads it
  // from here.
  studio = { ...studio, page }
  await programShows(BLUE)
  await page.locator('.lyr-program-panel').getByText('2 / 2').waitFor()
  // Two takes swap there and back, so the state is as before. The space in the pattern keeps IMAGE
  // from matching IMAGE-FOLDER.
  for (const [colour, meta] of [
    [RED, 'IMAGE'],
    [BLUE, 'IMAGE-FOLDER'],
  ] as const) {
    await page.locator('#sceneTake').click()
    await programShows(colour)
    expect(await page.locator('#programMeta').innerText()).toMatch(new RegExp(`^${meta} `))
  }
})

test('a saved show stands where it stood when the studio was killed', async () => {
  const { page, folder } = studio
  await page.getByRole('button', { name: 'Сохранить проект как' }).click()
  await chooseFile(studio, join(folder, 'Показ'))
  await page.getByRole('heading', { name: 'Показ' }).waitFor()
  // SIGKILL leaves no time to save on the way out. The end is awaited because the next studio
  // opens the same folder.
  studio.process.kill('SIGKILL')
  await studio.exited

  studio = await startStudio({ folder })
  await studio.page.locator('#recentProjectsBtn').click()
  await studio.page.locator('#recentProjects').getByText('Показ').click()
  await programShows(BLUE)
  await studio.page.locator('.lyr-program-panel').getByText('2 / 2').waitFor()
  await studio.page.locator('#previewMeta').getByText('still.png').waitFor()
})

test('a picture that is still being read holds up none that is ready', async () => {
  const { page } = studio
  const show = join(studio.folder, 'more', 'show')
  await mkdir(show, { recursive: true })
  // Page 1 is red and pages 2 to 4 are blue.
  for (const number of [1, 2, 3, 4])
    await cp(join(studio.folder, 'pictures', number === 1 ? 'still.png' : 'trip/2.png'), join(show, `${number}.png`))
  await addAllOf(studio, join(show, '..'))
  await page.locator('.media-item.ready:visible', { hasText: 'show' }).locator('.media-preview').click()
  await page.locator('#previewMeta').getByText('show').waitFor()
  await page.locator('#sceneTake').click()
  const program = page.locator('.lyr-program-panel')
  await program.getByText('1 / 4').waitFor()
  await program.getByTitle('Следующая страница').click()
  await program.getByText('2 / 4').waitFor()

  const children = ['-P', String(studio.process.pid), '-f', 'thumbnail-worker']
  // The output ends with a line break, and the filter drops the empty piece after it. Number would
  // make it 0, and a signal to process 0 goes to the whole group of the test itself.
  const readers = spawnSync('pgrep', children, { encoding: 'utf8' }).stdout.split('\n').filter(Boolean).map(Number)
  for (const id of readers) process.kill(id, 'SIGSTOP')
  try {
    // End asks for page 4 while its readers stand still; page 1 was on show before and must come
    // without waiting for them.
    await page.locator('#programProgress').press('End')
    await program.getByTitle('С начала').click()
    await program.getByText('1 / 4').waitFor()
    await programShows(RED)
  } finally {
    // Also after a failure, or the readers would stay stopped.
    for (const id of readers) process.kill(id, 'SIGCONT')
  }
  await page.locator('#programProgress').press('End')
  await program.getByText('4 / 4').waitFor()
  await programShows(BLUE)
})
