import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { browserPageViewport } from '#contracts/browser/managed-browser.ts'
import { loadScreenCapture } from '#native/screen-capture/index.ts'
import { openXBox } from '#platform/x11/x-box.ts'
import { openColourWindow } from './colour-window.ts'
import { playCard } from './played-card.ts'
import { playCameras } from './played-cameras.ts'
import { BLUE, coloursOf, RED } from './colours.ts'
import { startScreen, type Screen } from './screen.ts'
import { startStudio, temporaryFolder, until, type Studio } from './studio.ts'

let screen: Screen
let studio: Studio
let card: Awaited<ReturnType<typeof playCard>>
let play: Awaited<ReturnType<typeof playCameras>>
const GREEN = '0,255,0'
const WHITE = '255,255,255'
const GREY = '128,128,128'

beforeAll(async () => {
  screen = await startScreen()
  const folder = await temporaryFolder()
  card = await playCard(folder)
  studio = await startStudio({ folder, display: screen.display, environment: { LYR_DECKLINK_INPUT: card.path } })
  play = await playCameras(studio.page)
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
  await page.locator('#captureMaterials .media-item.unavailable[title^="Источник"]').waitFor()
  expect(await colourOf('program')).toBe(GREEN)
  await page.locator('#programMeta.is-error', { hasText: 'временно недоступен' }).waitFor()
  const second = await openColourWindow(display, { title: 'chosen', colour: 0x0000ff, place: [300, 300, 320, 180] })
  await page.locator('#captureMaterials .media-item.ready').waitFor()
  await expect.poll(() => colourOf('program')).toBe(BLUE)
  await page.locator('#programMeta:not(.is-error)', { hasText: 'chosen' }).waitFor()
  for (const window of [other, second]) window.close()
})

test('a browser whose page has not come yet shows the audience nothing of the desk behind it', async () => {
  const { display } = screen
  const size = { width: 1280, height: 808 }
  const quiet = { changed() {}, closeWished() {} }
  const box = await openXBox({
    display,
    title: 'Браузер',
    className: 'test',
    size,
    scaleFactor: 1,
    headHeight: 88,
    stageIn: browserPageViewport,
    ...quiet,
  })
  box.appear()
  const { readThumbnail } = loadScreenCapture()
  const png = await until(() => readThumbnail(display, { window: box.stage }, 16), { what: 'The picture of the window' })
  box.close()
  const colours = execFileSync('ffmpeg', ['-v', 'error', '-i', '-', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'], { input: png })
  expect(new Set(colours)).toEqual(new Set([0]))
})

test('a window on another desktop comes to this one when it is chosen, and one that was minimised since moves again', async () => {
  const { page } = studio
  const window = await openColourWindow(screen.display, { title: 'elsewhere', colour: 0x00ff00 })
  await add('elsewhere')
  await screen.tool('set_desktop_for_window', String(window.id), '1')
  await page.locator('#captureMaterials .media-item', { hasText: 'elsewhere' }).click()
  await expect.poll(() => colourOf('preview')).toBe(GREEN)
  await screen.tool('windowminimize', '--sync', String(window.id))
  await page.locator('#previewMeta.is-error', { hasText: 'Показываем последний доступный кадр' }).waitFor()
  window.paint(0x0000ff)
  await page.locator('#captureMaterials .media-item', { hasText: 'elsewhere' }).click()
  await expect.poll(() => colourOf('preview')).toBe(BLUE)
  await page.locator('#previewMeta:not(.is-error)', { hasText: 'elsewhere' }).waitFor()
  window.close()
})

test('a camera that was unplugged on air leaves its last picture and comes back by itself', async () => {
  const { page } = studio
  const camera = { id: 'cam', label: 'Камера', colour: '#f00', sounds: true }
  await play('plug', camera)
  await add('Камера')
  await page.locator('#captureMaterials .media-item', { hasText: 'Камера' }).click()
  await expect.poll(() => colourOf('preview')).toBe(RED)
  await page.locator('#sceneTake').click()
  await expect.poll(() => colourOf('program')).toBe(RED)

  const materialId = await page.locator('#captureMaterials .media-item.program-active').getAttribute('data-material-id')
  await page.evaluate(async (backgroundId) => {
    const { compositionCommands, sceneCommands } = window.lyrStudio2!
    const stamp = () => ({ commandId: crypto.randomUUID(), correlationId: 'test', createdAt: new Date().toISOString() })
    const payload = { label: 'Композиция', composition: { backgroundId, frameId: null, windows: [] } }
    const saved = await compositionCommands.handle<{ materialId: string }>({ ...stamp(), type: 'composition.save.v1', payload })
    await sceneCommands.handle({ ...stamp(), type: 'scene.preview.assign.v1', payload: { materialId: saved.materialId } })
  }, materialId)
  await page.locator('#previewFrame [data-composition-layer-id] > video').waitFor()

  const { microphones } = await play('uses', 'cam')
  await play('unplug', 'cam')
  await page.locator('#captureMaterials .media-item.program-active.unavailable').waitFor()
  await play('paint', 'cam', '#0f0')
  expect(await colourOf('program')).toBe(RED)
  await play('plug', camera)
  for (const stage of ['program', 'preview'] as const) await expect.poll(() => colourOf(stage)).toBe(GREEN)
  // The sound went on all the time.
  expect(await play('uses', 'cam')).toMatchObject({ open: 1, microphones })
})

test('a composition shows one camera twice, also when its card is pressed again and again', async () => {
  const { page } = studio
  const camera = page.locator('#captureMaterials .media-item', { hasText: 'Камера' })
  const backgroundId = await camera.getAttribute('data-material-id')
  const inside = { id: 'inside', materialId: backgroundId, x: 25, y: 25, width: 50, height: 50, scale: 100 }
  await page.evaluate(
    (composition) => {
      const command = { commandId: crypto.randomUUID(), correlationId: 'test', createdAt: new Date().toISOString() }
      const payload = { label: 'Дважды', composition }
      return window.lyrStudio2!.compositionCommands.handle({ ...command, type: 'composition.save.v1', payload })
    },
    { backgroundId, frameId: null, windows: [inside] },
  )
  await page.locator('#materialsModeBtn').click()
  for (let press = 0; press < 4; press++) {
    await page.locator('.media-item:visible .media-title-name', { hasText: 'Дважды' }).click()
    await page.locator('#previewMeta:not(.is-error)', { hasText: 'Дважды' }).waitFor()
    const layers = page.locator('#previewFrame [data-composition-layer-id] > video')
    const isPlaying = () =>
      layers.evaluateAll((all: HTMLVideoElement[]) => all.map(({ paused, readyState }) => !paused && readyState > 1))
    await expect.poll(isPlaying).toEqual([true, true])
  }
})

test('a mode that the camera refuses leaves it as it was, one that it can comes without a break, and its last picture stays', async () => {
  const { page } = studio
  const modes = [
    [640, 360, 30],
    [320, 180, 30],
  ] as const
  await play('plug', { id: 'two', label: 'Вторая', colour: '#00f', modes, flexible: true, lies: '#f0f' })
  await add('Вторая')
  const card = page.locator('#captureMaterials .media-item', { hasText: 'Вторая' })
  await card.click()
  await expect.poll(() => colourOf('preview')).toBe(BLUE)
  const materialId = await card.getAttribute('data-material-id')
  const change = (captureMode: object) =>
    page.evaluate(
      ([id, mode]) =>
        window.lyrStudio2.captureCommands
          .handle({
            type: 'capture.source.settings.v1',
            commandId: crypto.randomUUID(),
            createdAt: 'now',
            payload: { materialId: id, patch: { captureMode: mode } },
          })
          .then(
            () => 'done',
            (error: Error) => error.message,
          ),
      [materialId, captureMode] as const,
    )
  const sizeOf = () => page.locator('#previewFrame > video').evaluate((video: HTMLVideoElement) => video.videoWidth)
  expect(await change({ width: 1920, height: 1080, fps: 30 })).toContain('CAPTURE_MODE_UNAVAILABLE')
  await expect.poll(sizeOf).toBe(640)
  expect(await change({ width: 320, height: 180, fps: 30 })).toBe('done')
  await expect.poll(sizeOf).toBe(320)
  expect(await colourOf('preview')).toBe(BLUE)

  await play('unplug', 'two')
  await page.locator('#captureMaterials .media-item.preview-active.unavailable').waitFor()
  expect(await colourOf('preview')).toBe(BLUE)
})

test.each([
  ['NotAllowedError', 'Нет доступа'],
  ['NotReadableError', 'занято другой программой'],
])('Preview says why a camera does not come: %s', async (refusal, text) => {
  await play('plug', { id: refusal, label: refusal, colour: '#f00' })
  await play('refuse', refusal, refusal)
  await add(refusal)
  await studio.page.locator('#captureMaterials .media-item', { hasText: refusal }).click()
  await studio.page.locator('.is-error', { hasText: text }).waitFor()
})

test('the settings of a camera on Program say how many pictures it gives, though this page shows it nowhere', async () => {
  const { page } = studio
  await page.locator('#captureMaterials .program-active [data-material-settings]').click()
  await page.locator('[data-material-quick-section=main]').click()
  await page.locator('.material-settings-panel-v2').getByText('Фактический режим: 640×360').waitFor()
  await page.locator('.material-settings-panel-v2').getByRole('button', { name: 'Закрыть' }).click()
})

test('a DeckLink card brings picture and sound, and comes back by itself when its signal does', async () => {
  const { page } = studio
  await add('DeckLink Mini Recorder')
  const item = page.locator('#captureMaterials .media-item', { hasText: 'DeckLink' })
  await item.click()
  await expect.poll(() => colourOf('preview')).toBe(WHITE)
  await page.locator('#sceneTake').click()
  await expect.poll(() => colourOf('program')).toBe(WHITE)
  await item.locator("[data-material-control='mixer']").click()
  const level = async () => Number(await item.locator('.level-bar').first().getAttribute('aria-valuenow'))
  await expect.poll(level).toBeCloseTo(-11, 0)

  await card.set({ signal: false })
  await page.locator('#captureMaterials .media-item.program-active.unavailable').waitFor()
  expect(await colourOf('program')).toBe(WHITE)
  await card.set({ signal: true, colour: [126, 128, 128] })
  await expect.poll(() => colourOf('program')).toBe(GREY)
  await expect.poll(level).toBeCloseTo(-11, 0)
})
