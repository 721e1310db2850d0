/*
 * Checks what a clicker's buttons turn in the studio: a document and a folder of pictures, a live
 * deck, and a web page. The colour in the middle of the story is the evidence, read from the
 * preview and program frames after each press. All tests use one studio on one screen, and each
 * puts its own material on Program before it presses anything.
 */
import { execFile } from 'node:child_process'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { writeTestDeck } from '#adapters/presentation/test-deck.ts'
import { openWebSite } from './browser-desk.ts'
import { addAllOf } from './choose-file.ts'
import { openColourWindow } from './colour-window.ts'
import { BLUE, coloursOf, RED } from './colours.ts'
import { dropFiles } from './drop-files.ts'
import { playClicker } from './played-clicker.ts'
import { startScreen, type Screen } from './screen.ts'
import { printSlides } from './slide-pdf.ts'
import { startStudio, temporaryFolder, type Studio } from './studio.ts'

const run = promisify(execFile)
/**
 * Written the way the colours are read from a frame, so that it can be compared as a string.
 */
const GREEN = '0,255,0'
const [PAGE_UP, PAGE_DOWN] = [75, 78]

let folder: string
let screen: Screen
let clicker: Awaited<ReturnType<typeof playClicker>>
let site: Awaited<ReturnType<typeof openWebSite>>
let studio: Studio
beforeAll(async () => {
  folder = await temporaryFolder()
  clicker = await playClicker(folder)
  ;[screen, site] = await Promise.all([startScreen(), openWebSite()])
  const pictures = join(folder, 'pictures')
  await mkdir(join(pictures, 'trip'), { recursive: true })
  // ffmpeg's lime is the full 00ff00, whereas its green is a darker one. The index in the file
  // name keeps the order red, blue, green, the same as in the document.
  for (const [index, colour] of ['red', 'blue', 'lime'].entries())
    await run('ffmpeg', [
      ...['-loglevel', 'error', '-f', 'lavfi', '-i', `color=${colour}:s=160x90,format=rgb24`],
      ...['-frames:v', '1', join(pictures, 'trip', `${index}.png`)],
    ])
  await printSlides(join(pictures, 'slides.pdf'), ['f00', '00f', '0f0'])
  studio = await startStudio({ folder, display: screen.display, environment: clicker.environment })
  await addAllOf(studio, pictures)
})
afterAll(async () => {
  await studio?.dispose()
  site?.close()
  await screen?.dispose()
  await rm(folder, { recursive: true, force: true })
})

/**
 * Asks again until the colour fits, as a slide needs a moment to appear after a press.
 */
const shows = (stage: 'preview' | 'program', colour: string) =>
  expect.poll(async () => (await coloursOf(studio.page, `#${stage}Frame`, [[50, 50]]))[0]).toBe(colour)
const take = () => studio.page.locator('#sceneTake').click()

test('the clicker turns what is on Program and nothing else, while somebody works in another window', async () => {
  const { page } = studio
  const choose = (name: string) => page.locator('.media-item.ready:visible', { hasText: name }).locator('.media-preview').click()
  await choose('slides.pdf')
  await shows('preview', RED)
  await take()
  await shows('program', RED)
  // The folder also begins with red. It waits in the preview and must stay red while the clicker
  // moves the document on Program.
  await choose('trip')
  await shows('preview', RED)

  const other = await openColourWindow(screen.display, { title: 'letters', colour: 0, place: [0, 900, 100, 50] })
  // With --sync the call returns when the other window is active, so the presses below happen
  // while the studio has no keyboard focus.
  await screen.tool('windowactivate', '--sync', String(other.id))
  await clicker.press(PAGE_DOWN)
  await shows('program', BLUE)
  // This key goes to the other window, not through the clicker. The expected colours count clicker
  // presses alone: blue, green, then back to blue.
  await screen.tool('key', 'Next')
  await clicker.press(PAGE_DOWN)
  await shows('program', GREEN)
  await clicker.press(PAGE_UP)
  await shows('program', BLUE)
  await shows('preview', RED)

  // What was waiting comes on air; now the clicker turns that, and the document stays where it was.
  await take()
  // The document was on blue, so red proves that the folder has come on air.
  await shows('program', RED)
  await clicker.press(PAGE_DOWN)
  await shows('program', BLUE)
  other.close()
})

test('the clicker turns the slides of a deck that runs live', async () => {
  const { page } = studio
  const extra = '<p:transition><p:fade/></p:transition>'
  // The first slide is white and hidden, so the show has to begin with the red one. The fades keep
  // each change under way for a while.
  const slides = ['FFFFFF', 'FF0000', '0000FF', '00FF00'].map((colour, index) => ({ colour, extra, isHidden: index === 0 }))
  await writeTestDeck(join(folder, 'live.pptx'), { slides })
  await dropFiles(page, [join(folder, 'live.pptx')])
  const card = page.locator('.media-item:visible', { hasText: 'live' })
  await card.locator('[data-material-control=prepare]').click()
  // The deck can run live after it has been prepared, so the test waits for the sign before it
  // selects the card.
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  await shows('preview', RED)
  await take()
  await shows('program', RED)
  // The second press comes while the slide of the first is still on its way.
  for (const button of [PAGE_DOWN, PAGE_DOWN]) await clicker.press(button)
  await shows('program', GREEN)
  // The hidden slide counts in the numbers: green is the third slide to be seen but the fourth of
  // the deck.
  await page.locator('.lyr-program-panel').getByText('4 / 4').waitFor()
  // Nothing comes behind the last slide, not even black.
  await clicker.press(PAGE_DOWN)
  // Nothing is expected to change, and a check made at once would pass before a wrong change could
  // arrive.
  await new Promise((resolve) => setTimeout(resolve, 1500))
  await shows('program', GREEN)
  await page.locator('[data-transport-surface="program"] [data-transport-action="restart"]').click()
  // A restart also passes over the hidden slide: red, not white.
  await shows('program', RED)
})

test('the clicker pages through a web page on Program', async () => {
  const { page } = studio
  await page.locator('#sourcesModeBtn').click()
  await page.getByText('＋ Браузер').click()
  await page.getByLabel('Адрес страницы').fill(site.address)
  await page.getByText('Открыть браузер').click()
  // The browser source just added is the last card in the list.
  await page.locator('#captureMaterials .media-item').last().click()
  await shows('preview', RED)
  await take()
  await shows('program', RED)
  await clicker.press(PAGE_DOWN)
  await shows('program', GREEN)
  await clicker.press(PAGE_UP)
  await shows('program', RED)
})
