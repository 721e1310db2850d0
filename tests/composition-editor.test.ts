/*
 * Drives the composition workspace of a running studio as a user would and checks the outcome in
 * the pixels of the program picture. The tests share one studio and build on each other: the
 * second copies the composition that the first one made, and the third uses the same red picture,
 * so their order matters. Edits go through the page's controls, then save waits for the status
 * text, and programShowsWindow compares colours around the edges of the window. The last test also
 * sends commands straight to the page's bridges, for steps that it doesn't make by hand.
 */
import { execFileSync } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf } from './choose-file.ts'
import { BLACK, coloursOf, type Place, RED } from './colours.ts'
import { playCameras } from './played-cameras.ts'
import { startStudio, type Studio, until } from './studio.ts'

let studio: Studio
beforeAll(async () => {
  studio = await startStudio()
  const folder = join(studio.folder, 'pictures')
  await mkdir(folder)
  // ffmpeg makes one frame of plain red, so a place on the program is either red, where the window
  // is, or black beside it.
  const picture = ['-f', 'lavfi', '-i', 'color=red:s=160x90,format=rgb24', '-frames:v', '1', join(folder, 'red.png')]
  execFileSync('ffmpeg', ['-loglevel', 'error', ...picture])
  await addAllOf(studio, folder)
  // The tests pick the picture by name, so it has to be ready before the first of them starts.
  await studio.page.locator('.media-item.ready:visible').waitFor()
})
// The studio is undefined when starting it failed, and the clean-up must not hide that first error
// behind another.
afterAll(() => studio?.dispose())

const pane = () => studio.page.locator('#compositionWorkspacePane')
const library = () => pane().getByRole('navigation', { name: 'Список композиций' })
const diagram = () => pane().getByRole('group', { name: 'Схема расположения слоёв' })
/**
 * The label may match hidden fields too, so only the visible one counts.
 */
const materials = () => pane().getByLabel('Материал слоя').locator('visible=true')

/**
 * The expected text tells which way the save went: "Композиция сохранена." for a composition that
 * is off the air, and "Изменения применены в Program." for one that is on it.
 */
async function save(says: string) {
  await pane().getByRole('button', { name: 'Сохранить композицию' }).click()
  await pane().getByRole('status').getByText(says).waitFor()
}

/** The program has a red window exactly there, in percent. */
async function programShowsWindow(left: number, top: number, width: number, height: number) {
  // Each edge is probed this far to either side, so it may be off by less than 0.4 %. A window at
  // 4, 8 of 44 × 40 has its right edge and its bottom at 48 and its middle at 28: the left edge
  // needs red at 4.4 and black at 3.6.
  const near = 0.4
  const [right, bottom, middle] = [left + width, top + height, top + height / 2]
  const inside: Place[] = [
    [left + near, middle],
    [right - near, middle],
    [left + near, top + near],
    [right - near, bottom - near],
  ]
  // Without these a window that is too large would pass as well, since the inner places would
  // still be red.
  const outside: Place[] = [
    [left - near, middle],
    [right + near, middle],
    [left + near, top - near],
    [right - near, bottom + near],
  ]
  const wanted = [...inside.map(() => RED), ...outside.map(() => BLACK)].join(' ')
  // The program follows a take or a save with some delay, so the places are read again until the
  // eight of them fit.
  await until(async () => (await coloursOf(studio.page, '#programFrame', [...inside, ...outside])).join(' ') === wanted, {
    what: `A red window at ${left}, ${top} % on the program`,
  })
}

test('a window is added, goes on air, and moves there as it was moved on the diagram once it is saved', async () => {
  const { page } = studio
  await page.locator('#compositionModeBtn').click()
  await library().getByRole('button', { name: 'Новая композиция' }).click()
  await pane().getByRole('button', { name: 'Добавить слой' }).click()
  await materials().selectOption({ label: 'red.png' })
  await save('Композиция сохранена.')
  await page.locator('.material-page-tab', { hasText: 'Композиции' }).click()
  // Its cards stand elsewhere until the page has turned.
  await page.locator('.material-page-tab.active', { hasText: 'Композиции' }).waitFor()
  // The card is chosen first, and only the take puts it on air.
  await page.locator('.media-item:visible', { hasText: 'Композиция 1' }).click()
  await page.locator('#sceneTake').click()
  await programShowsWindow(4, 8, 44, 40)

  const window = diagram().getByRole('button', { name: 'Слой 1 · red.png' })
  // Both boxes are measured before the drag, since the distance is reckoned in shares of the
  // canvas and starts from the window's middle.
  const [canvas, box] = [(await diagram().boundingBox())!, (await window.boundingBox())!]
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await page.mouse.move(x, y)
  await page.mouse.down()
  // A quarter of the canvas to the right and half of it down: 4 + 25 = 29 and 8 + 50 = 58. The
  // steps give the page moves between pressing and letting go.
  await page.mouse.move(x + canvas.width * 0.25, y + canvas.height * 0.5, { steps: 3 })
  await page.mouse.up()
  // The key adds 5 to the left side, which makes the 34 that is expected below.
  await window.press('Shift+ArrowRight')
  await pane().getByText('Есть несохранённые изменения.').waitFor()
  // The change is known to the editor by now, yet the program must still have the window in its
  // old place.
  await programShowsWindow(4, 8, 44, 40)

  // The fields are read as they are because a drag by whole pixels can end on fractions. The
  // rounded values are compared with the plan, the exact ones with the program.
  const [left, top] = await Promise.all(
    ['Слева', 'Сверху'].map(async (side) => Number(await pane().getByLabel(`Положение и размер · ${side}`).inputValue())),
  )
  expect([Math.round(left!), Math.round(top!)]).toEqual([34, 58])
  await save('Изменения применены в Program.')
  // No second take is made here: saving alone has to move the window on air.
  await programShowsWindow(left!, top!, 44, 40)
})

test('a copy by keyboard can hold its source, which then can no longer hold the copy', async () => {
  const { page } = studio
  // Shift+F10 opens the context menu from the keyboard, and the arrows below walk to its entry for
  // copying.
  await library().getByRole('button', { name: 'Композиция 1' }).press('Shift+F10')
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await pane().getByText('Композиция скопирована.').waitFor()

  // The list of materials belongs to the chosen layer, so the layer is clicked before the options
  // are read.
  const offered = async () => {
    await pane().getByRole('listitem').getByRole('button', { name: 'Слой 1' }).click()
    return materials().locator('option').allInnerTexts()
  }
  // The copy is the open composition now. It may hold its source, but it isn't offered to itself.
  expect(await offered()).toEqual(['Выберите материал', 'red.png', 'Композиция 1'])
  await materials().selectOption({ label: 'Композиция 1' })
  await save('Композиция сохранена.')
  // Names match in part by default, so without exact a longer name containing this one would fit
  // too.
  await library().getByRole('button', { name: 'Композиция 1', exact: true }).click()
  // The copy now holds the source. Offering the copy here would let the two contain each other
  // without end.
  expect(await offered()).toEqual(['Выберите материал', 'red.png'])
})

test('a composition that opened without its camera is on air again as soon as it does without it', async () => {
  const { page, folder } = studio
  // Sends a command with a fresh id, which also serves as its correlation id. The function runs
  // inside the page, so the name and the command are handed over as data. Only a command that adds
  // a material has a use for the materialId of the answer.
  const order = (bridge: 'captureCommands' | 'compositionCommands' | 'projectCommands', command: object) =>
    page.evaluate(
      ([name, given]) => {
        const { handle } = window.lyrStudio2![name] as { handle(command: object): Promise<{ readonly materialId: string }> }
        const commandId = crypto.randomUUID()
        return handle({ ...given, commandId, correlationId: commandId, createdAt: new Date().toISOString() })
      },
      [bridge, command] as const,
    )
  const play = await playCameras(page)
  await play('plug', { id: 'stage', label: 'Сцена', colour: '#0f0' })
  const source = { id: 'stage', kind: 'device', name: 'Сцена' }
  const { materialId: camera } = await order('captureCommands', { type: 'capture.source.add.v1', payload: { source } })
  const red = await page.locator('#imageMaterials .media-item').getAttribute('data-material-id')
  // Both windows share height and width and lie side by side: the red one from 5 to 45 %, the
  // camera from 55 to 95 %.
  const place = { y: 10, width: 40, height: 80 }
  const windows = [
    { ...place, id: 'left', materialId: red, x: 5 },
    { ...place, id: 'right', materialId: camera, x: 55 },
  ]
  const payload = { label: 'Вдвоём', composition: { windows } }
  await order('compositionCommands', { type: 'composition.save.v1', payload })
  await page.locator('.media-item:visible', { hasText: 'Вдвоём' }).click()
  await page.locator('#sceneTake').click()
  await page.locator('#programMeta', { hasText: 'Вдвоём' }).waitFor()
  const location = join(folder, 'Вечер')
  // The project is saved while the composition is on air, so that opening it has something to
  // bring back.
  await order('projectCommands', { type: 'project.save-as.v1', payload: { location } })
  // The camera must be gone before the project opens, otherwise the composition would come back
  // whole.
  await play('unplug', 'stage')
  await order('projectCommands', { type: 'project.open.v1', payload: { location } })
  await page.locator('#programMeta', { hasText: 'Материал «Вдвоём» недоступен' }).waitFor()

  await library().getByRole('button', { name: 'Вдвоём' }).click()
  await pane().getByRole('listitem').getByRole('button', { name: 'Сцена' }).click()
  // The camera's layer is the only thing that keeps the composition off the air, and the red
  // window stays.
  await pane().getByRole('button', { name: 'Удалить слой' }).locator('visible=true').click()
  await save('Изменения применены в Program.')
  // Nobody pressed take after the opening: the save itself brings the composition back on air.
  await programShowsWindow(5, 10, 40, 80)
})
