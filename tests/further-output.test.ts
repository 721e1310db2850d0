/*
 * Works the window of a further output in the running studio, with test cameras and films made on
 * the spot. The tests share one studio and build on each other: the first adds the film and the
 * camera that the later ones look up by name, and leaves the workspace open for them. Materials
 * are added by commands inside the page, while choosing, taking and steering go through the
 * controls that an operator uses. What is on Preview and Program is judged by colours at two
 * points, by the marked card or by the status text.
 */
import { execFileSync } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { coloursOf, RED } from './colours.ts'
import { playCameras } from './played-cameras.ts'
import { startScreen, type Screen } from './screen.ts'
import { startStudio, type Studio } from './studio.ts'

const GREEN = '0,255,0'
/**
 * Reaches from 60 to 90 both ways, so of the two points sampled below, 75, 75 lies inside it and
 * 20, 50 on the background.
 */
const INSIDE = { id: 'inside', x: 60, y: 60, width: 30, height: 30, scale: 100 }

let screen: Screen
let studio: Studio
let play: Awaited<ReturnType<typeof playCameras>>
// The order matters: the studio opens on the screen's display, and the cameras are played in the
// studio's page.
beforeAll(async () => {
  screen = await startScreen()
  studio = await startStudio({ display: screen.display })
  play = await playCameras(studio.page)
})
// Goes the other way round, so that the studio does not lose its display while it runs. Either may
// be undefined after a failed start.
afterAll(async () => {
  await studio?.dispose()
  await screen?.dispose()
})

type Bridge = 'captureCommands' | 'compositionCommands' | 'imageFolderCommands' | 'videoCommands'

/** Adds a material and answers its id. */
const add = (bridge: Bridge, type: string, payload: object) =>
  studio.page.evaluate(
    async ([name, request]) => {
      const stamp = { version: 1, commandId: crypto.randomUUID(), correlationId: 'test', createdAt: new Date().toISOString() }
      const commands = window.lyrStudio2![name] as {
        handle(command: object): Promise<{ readonly materialId?: string; readonly material?: { readonly id: string } }>
      }
      // Each call carries a commandId of its own. Some commands answer with materialId, others
      // with the whole material; if there is neither, the id is an empty string.
      const { materialId, material } = await commands.handle({ ...request, ...stamp })
      return materialId ?? material?.id ?? ''
    },
    [bridge, { type, payload }] as const,
  )

test('the workspace of a further output shows on its Preview whatever is chosen, and takes it at once', async () => {
  const { page, folder } = studio
  const location = join(folder, 'green.mp4')
  // The film lasts 60 seconds in one plain green, so the moment at which its colour is read does
  // not matter.
  const picture = ['-f', 'lavfi', '-i', 'color=0x00ff00:s=320x180:r=25:d=60', '-pix_fmt', 'yuv420p']
  const tone = ['-f', 'lavfi', '-i', 'sine=d=60']
  execFileSync('ffmpeg', ['-v', 'error', ...tone, ...picture, location])
  const film = await add('videoCommands', 'material.video.import.v1', { location, catalogScope: 'studio' })
  await play('plug', { id: 'stage', label: 'Сцена', colour: '#f00' })
  const camera = await add('captureCommands', 'capture.source.add.v1', { source: { id: 'stage', kind: 'device', name: 'Сцена' } })
  const window = { materialId: camera, ...INSIDE }
  const composition = { backgroundId: film, frameId: null, windows: [window] }
  const both = await add('compositionCommands', 'composition.save.v1', { label: 'Обе', composition })

  await page.locator('#direction-physical-1').click()
  const card = (id: string) => page.locator(`#directionMaterialGrid [data-stream-material="${id}"]`)
  // Polls both points until they have the given colours, the left one first.
  const shows = (stage: 'Preview' | 'Program', ...colours: readonly string[]) =>
    expect
      .poll(() =>
        coloursOf(page, `#directionWorkspace${stage}Media`, [
          [20, 50],
          [75, 75],
        ]),
      )
      .toEqual(colours)
  await card(camera).click()
  await page.locator('#directionTakeBtn').click()
  // The camera alone fills the picture, so both points are red.
  await shows('Program', RED, RED)
  await play('unplug', 'stage')
  const status = page.locator('#directionStatus')
  await status.getByText('временно недоступен').waitFor()
  await play('plug', { id: 'stage', label: 'Сцена', colour: '#f00', shared: true })
  // The notice about the camera has to give way to the usual text, which says that no page is
  // chosen.
  await status.getByText('Страница не выбрана').waitFor()
  await card(film).click()
  // Nothing is taken here: Preview follows the chosen card by itself.
  await shows('Preview', GREEN, GREEN)
  await card(camera).click()
  await shows('Preview', RED, RED)
  // Opened while its camera is away, the workspace shows it as soon as it is back.
  await page.locator('#directionCloseBtn').click()
  await play('unplug', 'stage')
  await page.locator('#direction-physical-1').click()
  await status.getByText('временно недоступен').waitFor()
  await play('plug', { id: 'stage', label: 'Сцена', colour: '#f00', shared: true })
  await shows('Preview', RED, RED)
  await status.getByText('Страница не выбрана').waitFor()
  await card(both).click()
  // Green from the film in the background, red from the camera's window: both parts of the
  // composition are there.
  await shows('Preview', GREEN, RED)
  await page.locator('#directionTakeBtn').click()
  await shows('Program', GREEN, RED)
  await play('unplug', 'stage')
  // With the composition on Program, the notice names the missing source inside it, not the
  // composition.
  await status.getByText('Источник «Сцена» временно недоступен').waitFor()
  await play('plug', { id: 'stage', label: 'Сцена', colour: '#f00', shared: true })
  await status.getByText('Страница не выбрана').waitFor()
})

test('the hand that sets a level drags the level, not its card', async () => {
  const { page } = studio
  // The film's card comes from the test before.
  const card = page.locator('#directionMaterialGrid [data-stream-material]', { hasText: 'green.mp4' })
  await card.locator('[data-stream-card-action=volume]').click()
  const level = card.locator('[data-stream-card-level]')
  const { x = 0, y = 0, width = 0, height = 0 } = (await level.boundingBox()) ?? {}
  // Starts near the right end and goes to the left edge in steps, as a hand does. If the card were
  // dragged instead, the level would keep its value and not reach 0.
  await page.mouse.move(x + width - 10, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x, y + height / 2, { steps: 10 })
  await page.mouse.up()
  expect(await level.inputValue()).toBe('0')
})

test('what stands on a further output is steered also when its card has gone, and is found as it was left', async () => {
  const { page, folder } = studio
  const pictures = join(folder, 'pictures')
  await mkdir(pictures)
  // Nine frames become 1.png to 9.png, hence the card's "9 фото" and the counter's "2 / 9".
  const source = ['-f', 'lavfi', '-i', 'color=red:s=64x36', '-frames:v', '9']
  execFileSync('ffmpeg', ['-v', 'error', ...source, join(pictures, '%d.png')])
  await add('imageFolderCommands', 'material.image-folder.import.v1', { location: pictures, catalogScope: 'studio' })
  const workspace = page.locator('#directionWorkspacePanel')
  const card = (name: string) => workspace.locator('[data-stream-material]', { hasText: name })
  await card('9 фото').click()

  await page.locator('#directionPageBtn').click()
  await page.getByPlaceholder('Название новой страницы').fill('Холл')
  await page.getByText('Создать и привязать страницу').click()
  // The new page is empty and invites to drag something in, so the folder's card has gone while
  // the folder is still the chosen material.
  await workspace.getByText('Перетащите сюда').waitFor()
  await page.locator('button:visible', { hasText: /^Закрыть$/ }).click()
  const bar = workspace.locator('[data-stream-transport=preview]')
  const press = (action: string) => bar.locator(`[data-stream-command=${action}]`).click()
  await press('play')
  await press('next')
  await bar.getByText('2 / 9').waitFor()
  // Paused before the workspace closes, so the counter has to read the same when it opens again.
  await press('pause')
  await bar.locator('[data-stream-command=pause][aria-pressed=true]').waitFor()

  await page.locator('#directionCloseBtn').click()
  await page.locator('#direction-physical-1').click()
  await bar.getByText('2 / 9').waitFor()
  // Place and pause both have to be found again: the second picture, and play not pressed.
  expect(await bar.locator('[data-stream-command=play]').getAttribute('aria-pressed')).toBe('false')

  // Among all materials, where the one below is of no page of this output.
  await workspace.getByText('Из общего каталога').click()
  // Dropping one card on another in the common catalogue brings only the dragged one to the page,
  // as the list below shows.
  await card('green.mp4').dragTo(card('Сцена'))
  await workspace.getByRole('button', { name: 'Материалы' }).click()
  await expect
    .poll(() => workspace.locator('[data-stream-material]').allInnerTexts())
    .toEqual([expect.stringContaining('green.mp4')])

  // Chosen there, a material first joins the page, and the take comes in the same moment.
  await workspace.getByText('Из общего каталога').click()
  // Both clicks happen in one run inside the page. Two clicks from the test would leave time
  // between them, in which the joining could finish.
  await card('Сцена').evaluate((one: HTMLElement) => {
    one.click()
    document.getElementById('directionTakeBtn')?.click()
  })
  await workspace.locator('.program-active', { hasText: 'Сцена' }).waitFor()
})

test('what is picked among the sources is taken at once, and nobody waits for one that does not answer', async () => {
  const { page } = studio
  const workspace = page.locator('#directionWorkspacePanel')
  const source = (name: string) => workspace.locator('.capture-source-card', { hasText: name })
  await play('plug', { id: 'dead', label: 'Молчит', colour: '#00f' })
  // This camera never answers when it is asked for, so its choice below stays unfinished.
  await play('refuse', 'dead', 'never')
  await play('plug', { id: 'door', label: 'Вход', colour: '#0f0' })
  await workspace.getByRole('button', { name: 'Источники', exact: true }).click()
  await source('Молчит').click()
  // The second source is picked and taken in one run while the first is still awaited; it must go
  // on air all the same.
  await source('Вход').evaluate((one: HTMLElement) => {
    one.click()
    document.getElementById('directionTakeBtn')?.click()
  })
  await workspace.locator('.program-active', { hasText: 'Вход' }).waitFor()
})
