import { afterAll, beforeAll, expect, test } from 'vitest'
import { openColourWindow } from './colour-window.ts'
import { BLUE, coloursOf, RED } from './colours.ts'
import { startScreen, type Screen } from './screen.ts'
import { startStudio, type Studio } from './studio.ts'

let screen: Screen
let studio: Studio
const GREEN = '0,255,0'

beforeAll(async () => {
  screen = await startScreen()
  studio = await startStudio({ display: screen.display })
})
afterAll(async () => {
  await studio?.dispose()
  await screen?.dispose()
})

const colourOf = async (stage: 'preview' | 'program') => (await coloursOf(studio.page, `#${stage}Frame`, [[50, 50]]))[0]

/** Adds a source with the mouse, as the operator does. */
async function add(name: string): Promise<void> {
  const { page } = studio
  await page.locator('#sourcesModeBtn').click()
  await page.locator('.source-choice-card', { hasText: name }).click()
  await page.locator('#captureMaterials .media-item', { hasText: name }).waitFor()
}

test('the window that was chosen stands on Program, also after it was closed and opened anew', async () => {
  const { page } = studio
  const { display } = screen
  const other = await openColourWindow(display, { title: 'other', colour: 0x0000ff, place: [80, 80, 640, 360] })
  const first = await openColourWindow(display, { title: 'chosen', colour: 0xff0000, place: [100, 100, 640, 360] })
  await add('chosen')
  await page.locator('#captureMaterials .media-item', { hasText: 'chosen' }).click()
  await expect.poll(() => colourOf('preview')).toBe(RED)
  await page.locator('#sceneTake').click()
  await expect.poll(() => colourOf('program')).toBe(RED)
  first.paint(0x00ff00)
  await expect.poll(() => colourOf('program')).toBe(GREEN)

  first.close()
  await page.locator('#captureMaterials .media-item.unavailable').waitFor()
  expect(await colourOf('program')).toBe(GREEN)
  const second = await openColourWindow(display, { title: 'chosen', colour: 0x0000ff, place: [300, 300, 320, 180] })
  await page.locator('#captureMaterials .media-item.ready').waitFor()
  await expect.poll(() => colourOf('program')).toBe(BLUE)
  for (const window of [other, second]) window.close()
})
