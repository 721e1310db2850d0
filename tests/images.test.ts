/*
 * Makes small pictures in several formats with vips, adds their folder to the studio and checks
 * the cards that come of it.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf } from './choose-file.ts'
import { startStudio, type Studio, until } from './studio.ts'

let studio: Studio
beforeAll(async () => void (studio = await startStudio()))
afterAll(() => studio.dispose())

test('pictures and folders of pictures become cards; what is no picture is refused and said', async () => {
  const folder = join(studio.folder, 'pictures')
  const trip = join(folder, 'trip')
  await mkdir(trip, { recursive: true })
  execFileSync('vips', ['gaussnoise', 'noise.v', '64', '36'], { cwd: studio.folder })
  // The noise is made in floating point, and the cast brings it to 8 bits for the PNG.
  execFileSync('vips', ['cast', join(studio.folder, 'noise.v'), join(trip, '1.png'), 'uchar'])
  // The ending of each name chooses the format. With 2.jpg the trip folder has two pictures and
  // becomes one card.
  for (const name of ['trip/2.jpg', 'cat.gif', 'phone.heic', 'scan.webp'])
    execFileSync('vips', ['copy', join(trip, '1.png'), join(folder, name)])
  await writeFile(join(folder, 'text.png'), 'no picture')

  await addAllOf(studio, folder)
  const cards = studio.page.locator('.media-item:visible')
  // One for the trip folder and one each for cat, phone and scan; text.png gets none.
  await until(async () => (await cards.count()) === 4, { what: 'The import' })
  expect(await cards.locator('.media-title').allInnerTexts()).toEqual(
    expect.arrayContaining([expect.stringContaining('phone.heic'), expect.stringMatching(/trip · 2 фото\s+1 \/ 2/)]),
  )
  await studio.page.getByText('Файл изображения недоступен').waitFor()
  // A picture that has not loaded, or is broken, has a natural width of 0.
  const widths = () =>
    cards.locator('img').evaluateAll((pictures) => pictures.map((picture) => Reflect.get(picture, 'naturalWidth')))
  await until(async () => (await widths()).every((width) => width === 64), { what: 'The drawing of the cards' })
})
