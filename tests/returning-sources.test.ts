/*
 * Opens a project while its cameras and its capture card are away, brings them back, and reads
 * colours off the displays and the page to see the picture return. Materials and scenes are set up
 * by commands sent into the page, while the plugs are moved from outside the studio's own
 * controls. Monitors, card and studio are shared, and the second test starts from what the first
 * leaves: materials on both displays, the overlay shown and the stage camera unplugged. So the
 * tests need this order, and the second cannot stand alone.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { coloursOf } from './colours.ts'
import { startMonitors } from './monitors.ts'
import { goOnAir } from './on-air.ts'
import { playCameras } from './played-cameras.ts'
import { playCard } from './played-card.ts'
import { startStudio, temporaryFolder, type Studio, until } from './studio.ts'

/**
 * Places in the list given to `startMonitors`: 0 is the display of 1600 × 900 and has no name
 * here, HALL is 1 and FOYER is 2, both of the size SCREEN.
 */
const [, HALL, FOYER] = [0, 1, 2]
const SCREEN = { width: 640, height: 360 }
/**
 * Compared as text with what `monitors.colors` gives, so the form counts: small hex letters and no
 * #. Colours read from the page are compared in another form, such as 255,0,0.
 */
const [RED, GREEN, BLUE, BLACK] = ['ff0000', '00ff00', '0000ff', '000000']
const CAMERAS = [
  { id: 'stage', label: 'Сцена', colour: '#f00' },
  { id: 'desk', label: 'Стол', colour: '#0f0' },
] as const

let monitors: Awaited<ReturnType<typeof startMonitors>>
let studio: Studio
let card: Awaited<ReturnType<typeof playCard>>
beforeAll(async () => {
  monitors = await startMonitors([{ width: 1600, height: 900 }, SCREEN, SCREEN])
  const folder = await temporaryFolder()
  card = await playCard(folder)
  studio = await startStudio({ folder, display: monitors.display, environment: { LYR_DECKLINK_INPUT: card.path } })
})
afterAll(async () => {
  await studio?.dispose()
  await rm(studio?.folder ?? '', { recursive: true, force: true })
  await monitors?.dispose()
})

type Bridge = 'captureCommands' | 'compositionCommands' | 'overlayCommands' | 'projectCommands' | 'sceneCommands'

/**
 * `more` holds what stands beside the payload, such as `directionId` or `slot`. Bridge and command
 * go in as an argument because the function runs in the page and sees no variable of the test.
 */
const order = (bridge: Bridge, type: string, payload: object = {}, more: object = {}) =>
  studio.page.evaluate(
    ([name, given]) => {
      const commands = window.lyrStudio2![name] as { handle(command: object): Promise<{ readonly materialId: string }> }
      return commands.handle({
        ...given,
        commandId: crypto.randomUUID(),
        correlationId: 'test',
        createdAt: new Date().toISOString(),
      })
    },
    [bridge, { type, payload, ...more }] as const,
  )

const orderStream = (command: object) => studio.page.evaluate((given) => window.lyrStudio2!.streamScene.command(given), command)

/** The middle of a display, and its corner, where the overlay lies. */
async function displayShows(monitor: number, middle: string, corner: string): Promise<void> {
  const { x, y, width, height } = monitors.places[monitor]!
  const places = [
    [x + width / 2, y + height / 2],
    [x + 20, y + 20],
  ] as const
  await until(async () => (await monitors.colors(places)).join() === [middle, corner].join(), {
    what: `Display ${monitor} in ${middle} and ${corner}`,
  })
}

const streamShows = (stage: string, colour: string) =>
  expect.poll(async () => (await coloursOf(studio.page, `#streamWorkspace${stage}Media`, [[50, 50]]))[0]).toBe(colour)

test('cameras that were away when the project was opened come back wherever they stood, without a press', async () => {
  const { page } = studio
  const play = await playCameras(page)
  const ids: string[] = []
  for (const camera of CAMERAS) {
    await play('plug', { ...camera, shared: true })
    const source = { id: camera.id, kind: 'device', name: camera.label }
    ids.push((await order('captureCommands', 'capture.source.add.v1', { source })).materialId)
  }
  const [stage = '', desk = ''] = ids
  const input = { id: 'decklink:7', kind: 'device', name: 'DeckLink Mini Recorder' }
  const { materialId: deckLink } = await order('captureCommands', 'capture.source.add.v1', { source: input })
  // Only the stage camera is in it, so the second display depends on that camera through the
  // composition and not directly.
  const composition = { backgroundId: stage, frameId: null, windows: [] }
  const { materialId: both } = await order('compositionCommands', 'composition.save.v1', { label: 'Обе', composition })

  const command = (request: object) =>
    page.evaluate((given) => window.lyrStudio2!.output.command(given), request as { type: string })
  const displays = (await command({ type: 'displays' })) as readonly { id: string; bounds: { x: number } }[]
  const displayId = displays.find(({ bounds }) => bounds.x === monitors.places[FOYER]!.x)?.id
  await command({ type: 'physical-configure', outputId: 'physical-1', configuration: { sourceMode: 'independent' } })
  const follow = { type: 'physical-follow-program', outputId: 'physical-1', displayId }
  // A rejected command counts as not yet, so it is sent again until it gives a true value.
  await until(() => command(follow).then(Boolean, () => false), { what: 'The second display' })
  await goOnAir(page)
  for (const [directionId, materialId] of [
    ['main', stage],
    ['physical-1', both],
  ] as const) {
    await order('sceneCommands', 'scene.preview.assign.v1', { materialId }, { directionId })
    await order('sceneCommands', 'scene.take.v1', { transition: { type: 'cut', durationMs: 0 } }, { directionId })
  }
  await order('sceneCommands', 'scene.preview.assign.v1', { materialId: deckLink }, { directionId: 'main' })
  // The take puts the composition on Live before the stage camera goes to Preview, so the two
  // stream pictures wait for the same camera in different ways.
  for (const materialId of [both, stage]) {
    await orderStream({ type: 'stream.scene.preview.assign.v1', mode: 'custom', materialId })
    if (materialId === both) await orderStream({ type: 'stream.scene.take.v1' })
  }
  // Put but not shown yet, so the corner is still red in the next checks; it is shown only while
  // the desk camera is away.
  const overlay = { kind: 'capture', source: { materialId: desk }, x: 0, y: 0, width: 20, height: 20, transitionDuration: 0 }
  await order('overlayCommands', 'overlay.slot.put.v1', {}, { slot: 1, overlay })
  await displayShows(HALL, RED, RED)
  await displayShows(FOYER, RED, RED)

  const location = join(studio.folder, 'Вечер')
  await order('projectCommands', 'project.save-as.v1', { location })
  // Unplugged after the save and before the open: the project names the sources, but opening it
  // finds them away.
  for (const { id } of CAMERAS) await play('unplug', id)
  await card.set({ plugged: false, signal: false })
  await order('projectCommands', 'project.open.v1', { location })
  await displayShows(HALL, BLACK, BLACK)
  await displayShows(FOYER, BLACK, BLACK)
  await page.locator('#programMeta', { hasText: 'Материал «Сцена» недоступен' }).waitFor()
  await page.locator('#direction-physical-1').click()
  await page.locator('#directionStatus', { hasText: 'Материал «Обе» недоступен' }).waitFor()
  await page.locator('#directionCloseBtn').click()
  await order('overlayCommands', 'overlay.slot.show.v1', {}, { slot: 1 })
  await page.locator('#streamWorkspaceBtn').click()

  for (const camera of CAMERAS) await play('plug', { ...camera, shared: true })
  // The overlay shows in the hall and not in the foyer, where the corner stays red.
  await displayShows(HALL, RED, GREEN)
  await displayShows(FOYER, RED, RED)
  await streamShows('Live', '255,0,0')
  await streamShows('Preview', '255,0,0')
  // Program is back, and Preview still waits.
  await page.locator('#previewMeta', { hasText: 'Материал «DeckLink Mini Recorder» недоступен' }).waitFor({ state: 'attached' })

  await card.set({ plugged: true, signal: true })
  await page.locator('#streamWorkspaceBtn').click()
  await expect.poll(async () => (await coloursOf(page, '#previewFrame', [[50, 50]]))[0]).toBe('255,255,255')
  // It stays, also when the studio looks whether it is still there.
  const lost = page.locator(`#captureMaterials .unavailable[data-material-id="${deckLink}"]`)
  // The timeout is the good end: for six seconds the card must not be marked unavailable. An error
  // of another kind fails the test.
  await expect(lost.waitFor({ state: 'attached', timeout: 6000 })).rejects.toThrow('Timeout')

  // Its last picture stays in the stream, and only words can tell.
  await page.locator('#streamWorkspaceBtn').click()
  await play('unplug', 'stage')
  await page.locator('#streamModeLine', { hasText: 'Источник захвата временно недоступен' }).waitFor()
}, 240_000)

test('a camera that was away when the lost page came back is live again on every display', async () => {
  const session = await studio.page.context().newCDPSession(studio.page)
  // Not awaited, since a crashed page may never answer; the catch keeps a late rejection from
  // failing the run.
  session.send('Page.crash').catch(() => undefined)
  studio = { ...studio, page: await studio.reconnect() }
  const status = studio.page.locator('#programMeta', { hasText: 'Источник захвата временно недоступен' })
  await status.waitFor()
  await displayShows(HALL, RED, GREEN)

  const play = await playCameras(studio.page)
  // Blue is new here, so an old red or green picture cannot pass for a live one.
  for (const camera of CAMERAS) await play('plug', { ...camera, colour: '#00f', shared: true })
  await displayShows(HALL, BLUE, BLUE)
  await displayShows(FOYER, BLUE, BLUE)
})
