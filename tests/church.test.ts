/*
 * Plays a church service through the studio and judges it by what leaves it: colours read from the
 * monitors and tones heard in the hall. Every slide, film and picture has its own plain colour and
 * every sound its own pitch, so one sample tells what is on air. The tests are one story in order:
 * each starts from what the one before left on the screens, and the last returns to the foyer
 * picture chosen in the first. ffmpeg has to be installed.
 */
import { execFile } from 'node:child_process'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { chooseFile } from './choose-file.ts'
import { roughly } from './colours.ts'
import { dropFiles } from './drop-files.ts'
import { startMonitors } from './monitors.ts'
import { goOnAir } from './on-air.ts'
import { playCameras } from './played-cameras.ts'
import { playClicker } from './played-clicker.ts'
import { printSlides } from './slide-pdf.ts'
import { openSoundServer, sine, type SoundServer } from './sound-server.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'
import { waveFile } from './wave-file.ts'

const run = promisify(execFile)
const [PAGE_UP, PAGE_DOWN] = [75, 78]
/**
 * Places in the list of monitors that beforeAll starts; place 0 is the larger one, which no test
 * samples.
 */
const [HALL, FOYER] = [1, 2]
const SCREEN = { width: 640, height: 360 }

/** What the audience sees. */
const COUNTDOWN = { begin: '888', end: 'ccc' }
const WELCOME = 'fa0'
const SONG = ['004', '008', '00c', '00f']
const CAMERA = '0aa'
const SERMON = ['400', '600', '800', 'a00', 'c00']
/**
 * As many pages as the first sermon but other colours, so a sample tells both the version and the
 * page.
 */
const CORRECTED = ['040', '060', '080', '0a0', '0c0']
const BLESSING = 'f0f'
const COFFEE = '840'
const BLACK = '000'

/** What it hears. */
const TONES = { countdown: 440, welcome: 700, music: 1000 }

let folder: string
let monitors: Awaited<ReturnType<typeof startMonitors>>
let sound: SoundServer
let clicker: Awaited<ReturnType<typeof playClicker>>
let studio: Studio

const file = (...names: readonly string[]) => join(folder, ...names)

/**
 * Doubles each digit, as CSS does with short colours: fa0 becomes ffaa00.
 */
const plain = (colour: string, seconds = 1) =>
  `color=0x${colour.replaceAll(/./g, '$&$&')}:s=320x180:r=10:d=${seconds},format=rgb24`

/**
 * Each part becomes a labelled source, and concat joins them in order. The countdown gives
 * color=0x888888 for 5 seconds as [0], color=0xcccccc for 300 as [1], then [0][1]concat=n=2. The
 * tone has no end of its own, so -shortest cuts it where the pictures stop.
 */
async function makeFilm(name: string, tone: number, ...parts: readonly (readonly [colour: string, seconds: number])[]) {
  const pictures = `${parts.map((part, index) => `${plain(...part)}[${index}]`).join(';')};${parts.map((_, index) => `[${index}]`).join('')}concat=n=${parts.length}`
  const inputs = ['-f', 'lavfi', '-i', pictures, '-f', 'lavfi', '-i', `sine=${tone}:r=48000`]
  const form = '-shortest -preset ultrafast -pix_fmt yuv420p -c:a aac'.split(' ')
  await run('ffmpeg', ['-v', 'error', ...inputs, ...form, file(name)])
}

const makePicture = (name: string, colour: string) =>
  run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', plain(colour), '-frames:v', '1', file(name)])

beforeAll(async () => {
  folder = await temporaryFolder()
  monitors = await startMonitors([{ width: 1600, height: 900 }, SCREEN, SCREEN])
  clicker = await playClicker(folder)
  // Both folders must exist before the files below are written into them.
  for (const name of ['coffee', 'corrected']) await mkdir(file(name))
  await Promise.all([
    makeFilm('countdown.mp4', TONES.countdown, [COUNTDOWN.begin, 5], [COUNTDOWN.end, 300]),
    makeFilm('welcome.mp4', TONES.welcome, [WELCOME, 300]),
    makePicture('blessing.png', BLESSING),
    makePicture('coffee/1.png', COFFEE),
    writeFile(file('music.wav'), waveFile(sine(TONES.music, 120))),
  ])
  // The corrected sermon keeps the file name of the first one on purpose: in the studio the two
  // cards then have the same text.
  for (const [name, colours] of [
    ['song.pdf', SONG],
    ['sermon.pdf', SERMON],
    ['corrected/sermon.pdf', CORRECTED],
  ] as const)
    await printSlides(file(name), colours)
  // Not earlier: it ends when nobody needs it for a minute.
  sound = await openSoundServer()
  // The studio is told its display and the clicker's environment at the start, so both have to be
  // running before it.
  studio = await startStudio({ folder, display: monitors.display, environment: clicker.environment })
  const play = await playCameras(studio.page)
  // The browser hands each picture to whoever drives the page, too: large ones would hold up the test.
  await play('plug', { id: 'hall', label: 'Камера', colour: `#${CAMERA}`, still: true, modes: [[160, 90, 10]] })
})
// The studio goes first, while its monitors and sound server are still there, and the folder it
// works in goes last. The optional calls let this run after a beforeAll that failed halfway.
afterAll(async () => {
  await studio?.dispose()
  await monitors?.dispose()
  await sound?.close()
  await rm(folder, { recursive: true, force: true })
})

/** In the upper part, where no text lies over the picture. */
async function colourOn(monitor: number, height = 0.25): Promise<string> {
  const { x, width, height: lines } = monitors.places[monitor]!
  return roughly((await monitors.colors([[x + width / 2, Math.round(lines * height)]]))[0] ?? '')
}
const shows = (monitor: number, colour: string) =>
  expect.poll(() => colourOn(monitor), { message: `Monitor ${monitor}` }).toBe(colour)
/**
 * One monitor after the other, each with its own wait, so this does not prove that they change at
 * the same instant.
 */
async function bothShow(colour: string): Promise<void> {
  await shows(HALL, colour)
  await shows(FOYER, colour)
}

/** Which of the tones the hall hears now. */
async function heard(): Promise<readonly string[]> {
  // Levels come back in the order of the tones. One above -45 counts as heard, and a missing one
  // is taken as -180, which is silence: -60, -20, -90 means that just the welcome film sounds.
  const levels = await sound.listen('hall', ...Object.values(TONES))
  return Object.keys(TONES).filter((_, index) => (levels[index] ?? -180) > -45)
}
/**
 * Without names it waits until none of the three tones is heard.
 */
const hears = (...names: readonly (keyof typeof TONES)[]) => expect.poll(heard).toEqual(names)

/**
 * An empty name matches every ready card that is visible, which is how the import is counted.
 */
const card = (name: string) => studio.page.locator('.media-item.ready:visible', { hasText: name })
/**
 * Where several cards carry the name, the last one is taken. The corrected sermon depends on that.
 */
const choose = (name: string) => card(name).last().locator('.media-preview').click()
async function take(name: string): Promise<void> {
  await choose(name)
  await studio.page.locator('#sceneTake').click()
}

async function openFoyer(source: 'independent' | 'main'): Promise<void> {
  const { page } = studio
  await page.locator('#direction-physical-1').click()
  await page.locator('#directionSettingsBtn').click()
  await page.locator('[data-output-setting=outputDisplayId]').selectOption({ index: FOYER + 1 })
  await page.locator('[data-output-setting=sourceMode]').selectOption(source)
  await page.locator('[data-output-close]').click()
}
const closeFoyer = () => studio.page.locator('#directionCloseBtn').click()

test('a film that came too early gives way to the countdown, which goes on where it was', async () => {
  const { page } = studio
  await dropFiles(
    page,
    ['coffee', 'countdown.mp4', 'welcome.mp4', 'song.pdf', 'sermon.pdf', 'blessing.png'].map((name) => file(name)),
  )
  await until(async () => (await card('').count()) === 6, { what: 'The import' })
  // The foyer gets the coffee picture while it is on its own, and then follows the main output
  // again. The last test switches it back and expects this picture without choosing it anew.
  await openFoyer('independent')
  const foyer = page.locator('#directionWorkspacePanel')
  await foyer.getByText('Из общего каталога').click()
  await foyer.locator('[data-stream-material]', { hasText: 'coffee' }).click()
  await page.locator('#directionTakeBtn:enabled').click()
  await page.locator('#directionAirBtn').click()
  await shows(FOYER, COFFEE)
  await closeFoyer()
  await openFoyer('main')
  await closeFoyer()

  await take('countdown')
  await goOnAir(page)
  // This colour begins five seconds into the film, so seeing it means the countdown has really run
  // that far.
  await bothShow(COUNTDOWN.end)
  await take('welcome')
  await bothShow(WELCOME)
  await hears('welcome')
  // Nothing is chosen first: the take brings back the countdown, which the welcome film had pushed
  // off the air.
  await page.locator('#sceneTake').click()
  // As long as the welcome colour stands, the replacement leaves an empty string and the wait goes
  // on. The first other colour is kept and compared once. A countdown that began again would give
  // 888 here, which a repeated check for ccc would simply wait out.
  const after = await until(async () => (await colourOn(HALL)).replace(WELCOME, ''), { what: 'The end of the film' })
  expect(after).toBe(COUNTDOWN.end)
  await hears('countdown')
})

test('verses follow the keys while the mouse chooses what comes next', async () => {
  const { page } = studio
  await take('song')
  await bothShow(SONG[0]!)
  for (const [key, verse] of [
    ['ArrowRight', 1],
    ['ArrowRight', 2],
    ['ArrowLeft', 1],
  ] as const) {
    await page.keyboard.press(key)
    await bothShow(SONG[verse]!)
  }
  await choose('blessing')
  // The arrows are pressed after the blessing has arrived in the preview, so they show that keys
  // still turn the song on air.
  await page.locator('#previewMeta').getByText('blessing').waitFor()
  // From verse 1 two presses without a pause lead to verse 3, so neither may be lost.
  for (const _ of ['skipped', 'sung']) await page.keyboard.press('ArrowRight')
  await bothShow(SONG[3]!)
})

test('a bible text stands over the camera and leaves it as it was', async () => {
  const { page } = studio
  await page.locator('#sourcesModeBtn').click()
  await page.getByText('Камера').first().click()
  await page.locator('#overlayModeBtn').click()
  await page.locator('#overlayAddLowerThirdBtn').click()
  await page.keyboard.type('Ибо так возлюбил Бог мир')
  await page.locator('#materialsModeBtn').click()
  await take('Камера')
  await bothShow(CAMERA)
  const text = page.locator('[data-overlay-quick-slot="1"]')
  const below = () => colourOn(FOYER, 0.9)
  await text.click()
  await expect.poll(below).not.toBe(CAMERA)
  await bothShow(CAMERA)
  await text.click()
  await expect.poll(below).toBe(CAMERA)
})

test('a sermon that was corrected while it is on air goes on by clicker where the speaker is', async () => {
  const { page } = studio
  await take('sermon')
  await bothShow(SERMON[0]!)
  for (const [button, presses, slide] of [
    [PAGE_DOWN, 4, 4],
    [PAGE_UP, 2, 2],
  ] as const) {
    // The presses do not wait for the slides. Four from slide 0 end on 4, and two back end on 2,
    // where the speaker stays during the correction.
    for (let press = 0; press < presses; press++) await clicker.press(button)
    await bothShow(SERMON[slide]!)
  }
  await dropFiles(page, [file('corrected/sermon.pdf')])
  await until(async () => (await card('sermon').count()) === 2, { what: 'The corrected sermon' })
  await choose('sermon')
  const preview = page.locator('.lyr-preview-panel')
  // Pages the new version in the preview to its third page, which is index 2, the one on air. The
  // hall must still show the old slide until the take.
  for (const shown of ['2 / 5', '3 / 5']) {
    await preview.getByRole('button', { name: 'Следующая страница' }).click()
    await preview.getByText(shown).waitFor()
  }
  await shows(HALL, SERMON[2]!)
  await page.locator('#sceneTake').click()
  await bothShow(CORRECTED[2]!)
  await clicker.press(PAGE_DOWN)
  // One press after the take leads to the next corrected slide, so the clicker now turns the new
  // version from the page it was taken at.
  await bothShow(CORRECTED[3]!)
})

test('music fades under the prayer, and the blessing waits behind the black', async () => {
  const { page } = studio
  await page.locator('#playerModeBtn').click()
  await page.locator('#musicWaveform').dblclick()
  await chooseFile(studio, file('music.wav'))
  await page.locator('.music-track-name').click()
  await page.locator('[data-player-command=play]').click()
  await hears('music')
  await page.locator('.program-blackout-btn').click()
  await bothShow(BLACK)
  const { x, y, width, height } = (await page.locator('#musicVolume').boundingBox())!
  await page.mouse.move(x + width - 8, y + height / 2)
  await page.mouse.down()
  // Many small steps pull the slider down gradually from its right end to its left, as a hand
  // would.
  await page.mouse.move(x, y + height / 2, { steps: 20 })
  await page.mouse.up()
  await hears()
  await page.locator('#materialsModeBtn').click()
  await take('blessing')
  // The screens are black before and after the take, so their colour cannot tell whether it
  // happened. The name on the program side can, and without this wait the next check would pass
  // too early.
  await page.locator('#programMeta').getByText('blessing').waitFor()
  await bothShow(BLACK)
  await page.locator('.program-blackout-btn').click()
  await bothShow(BLESSING)
})

test('a window that is closed by mistake ends nothing, and the foyer has its own pictures during the coffee', async () => {
  const { page } = studio
  await monitors.tool('key', 'alt+F4')
  await page.getByText('Закрыть ЛИР Студию?').waitFor()
  // The question is still open at this point, and the picture has to stay on air behind it.
  await bothShow(BLESSING)
  await page.getByRole('button', { name: 'Отмена' }).click()
  await openFoyer('independent')
  await shows(FOYER, COFFEE)
  await shows(HALL, BLESSING)
  await closeFoyer()
})
