/*
 * Puts a picture of four coloured quarters on the second of two virtual monitors and compares that
 * monitor's pixels with colours worked out by hand. The setup builds the picture, adds it to the
 * studio and goes on air, so the test only changes settings and looks at the output. The same
 * comparison runs twice: after the settings are made, and after a saved project is opened again.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf, chooseFile } from './choose-file.ts'
import { startMonitors } from './monitors.ts'
import { goOnAir } from './on-air.ts'
import { startStudio, type Studio, until } from './studio.ts'

const run = promisify(execFile)

const HALL = 1
const WIDTH = 1920
const HEIGHT = 1080
const [RED, GREEN, BLUE, YELLOW, BLACK] = ['ff0000', '00ff00', '0000ff', 'ffff00', '000000']

/** Every tenth pixel both ways. */
const PLACES = Array.from({ length: (WIDTH / 10) * (HEIGHT / 10) }, (_, index) => {
  const across = WIDTH / 10
  // Index 193 is the second place of the second row: 193 % 192 = 1 and floor(193 / 192) = 1, so
  // (15, 15). As each coordinate ends in 5, no place falls on an edge between two colours.
  return [(index % across) * 10 + 5, Math.floor(index / across) * 10 + 5] as const
})

/** How the corners must lie, worked out by hand: half as large, turned to the right, without what was its left quarter. */
function turnedColour(x: number, y: number): string | undefined {
  // Half of 1920x1080 around the centre (960, 540) is 960x540. Turned, it spans x 690 to 1230 and
  // y 60 to 1020. The left side is now on top, so losing a quarter of 960 moves the top from 60 to
  // 300.
  if (x < 690 || x > 1230 || y < 300 || y > 1020) return BLACK
  // The quarters still meet at the centre of the screen. What was left is now above, and what was
  // at the bottom is now on the left, so blue from the bottom left comes to the top left.
  if (y < 540) return x < 960 ? BLUE : RED
  return x < 960 ? YELLOW : GREEN
}

let monitors: Awaited<ReturnType<typeof startMonitors>>
let studio: Studio
beforeAll(async () => {
  // The second monitor has the size of the picture, 1920x1080, so that an untouched picture fills
  // it pixel for pixel.
  monitors = await startMonitors([
    { width: 1600, height: 900 },
    { width: WIDTH, height: HEIGHT },
  ])
  studio = await startStudio({ display: monitors.display })
  const folder = join(studio.folder, 'pictures')
  await mkdir(folder)
  // The order matters for the stacking below: red and lime make the upper row, blue and yellow the
  // lower one.
  const corners = ['red', 'lime', 'blue', 'yellow'].flatMap((name) => [
    '-f',
    'lavfi',
    '-i',
    `color=${name}:s=960x540,format=rgb24`,
  ])
  const join4 = '[0][1]hstack[top];[2][3]hstack[bottom];[top][bottom]vstack'
  await run('ffmpeg', ['-loglevel', 'error', ...corners, '-filter_complex', join4, '-frames:v', '1', join(folder, 'corners.png')])
  await addAllOf(studio, folder)
  await card().click()
  await studio.page.locator('#sceneTake').click()
  await goOnAir(studio.page)
})
afterAll(async () => {
  await studio?.dispose()
  await monitors?.dispose()
})

const card = () => studio.page.locator('.media-item:visible', { hasText: 'corners' })
const panel = () => studio.page.locator('.material-settings-panel-v2')
const field = (name: string) => panel().locator(`input[type="number"][data-setting="${name}"]`)

/** The output, seen at one moment. */
async function shown(): Promise<readonly string[]> {
  const { x, y } = monitors.places[HALL]!
  // Places are counted from the corner of the hall's monitor, which begins to the right of the
  // operator's: (5, 5) there is (1605, 5) on the whole screen.
  return monitors.colors(PLACES.map(([across, down]) => [x + across, y + down]))
}

async function open(section: string): Promise<void> {
  await card().locator('[data-material-settings]').click()
  await studio.page.locator(`[data-material-quick-section="${section}"]`).click()
}

async function showsTurned(): Promise<void> {
  const wanted = PLACES.map(([x, y]) => turnedColour(x, y))
  // Filled anew on each look, so that the error after a timeout tells of the last one.
  let differing: readonly string[] = []
  await until(
    async () => {
      const colours = await shown()
      differing = PLACES.flatMap(([x, y], index) => (colours[index] === wanted[index] ? [] : [`${x},${y}: ${colours[index]}`]))
      return differing.length === 0
    },
    { what: 'The turned picture' },
  ).catch((error: unknown) => {
    throw new Error(`Differing: ${differing.length}, as ${differing.slice(0, 5).join(' ')}`, { cause: error })
  })
}

test('a picture on air is turned, cropped and scaled by its settings, and comes back like that with its project', async () => {
  await open('screen')
  await field('scale').fill('50')
  await field('cropLeft').fill('25')
  await panel().getByRole('button', { name: 'Переворот' }).click()
  await panel().getByRole('button', { name: '90°' }).click()
  await showsTurned()

  // A field that is emptied and a size that can't be never reach the audience.
  await panel().getByRole('button', { name: 'Масштаб', exact: true }).click()
  const seen = new Set<string>()
  for (const value of ['', '0', '600', '']) {
    await field('scale').fill(value)
    // A whole look becomes one string, so a single place that changes in any of the twelve looks
    // adds a second entry to the set.
    for (let look = 0; look < 3; look++) seen.add((await shown()).join())
  }
  expect(seen.size).toBe(1)
  await field('scale').blur()
  await expect.poll(() => field('scale').inputValue()).toBe('50')
  await field('scale').fill('50')

  const project = join(studio.folder, 'turned.lyrstudio2')
  await studio.page.locator('#projectSave').click()
  await chooseFile(studio, project)
  await until(() => existsSync(project), { what: 'The save' })
  await panel().getByRole('button', { name: 'Сброс' }).click()
  // The first place, near the top left corner, is black while the picture is turned and red once
  // it fills the screen, so this shows that the reset has arrived.
  await until(async () => (await shown())[0] === RED)
  await studio.page.locator('#projectOpen').click()
  await chooseFile(studio, project)
  // The reset came after the save, so the studio has unsaved changes to ask about.
  await studio.page.getByRole('button', { name: 'Продолжить без сохранения' }).click()
  await showsTurned()
})
