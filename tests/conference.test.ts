/*
 * Plays through a conference with two speakers: a hall and a foyer on monitors of their own,
 * recordings, a corrected deck, a video call, and a restart from the saved project. The tests are
 * one story and must run in order, since each goes on from the slides, cards and outputs that the
 * one before left. What the audience sees is read as colours from the monitors and from the
 * recorded films. Slides carry their number and their talk in their colour, so one pixel tells
 * both.
 */
import { execFileSync } from 'node:child_process'
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { writeTestDeck } from '#adapters/presentation/test-deck.ts'
import { findBrowser, openWebSite } from './browser-desk.ts'
import { chooseFile } from './choose-file.ts'
import { roughly } from './colours.ts'
import { dropFiles } from './drop-files.ts'
import { startMonitors } from './monitors.ts'
import { goOnAir } from './on-air.ts'
import { playClicker } from './played-clicker.ts'
import { openSoundServer, type SoundServer } from './sound-server.ts'
import { startStudio, type Studio, temporaryFolder, until, untilClosed } from './studio.ts'

const PAGE_DOWN = 78
/**
 * Places in the list of monitors that beforeAll starts: the hall is the one of 1280 × 720, the
 * foyer the one of 640 × 360.
 */
const [HALL, FOYER] = [1, 2]
const AGENDA = 'ffc'
/** Far enough from each other to be told apart in a recording, too. */
const TALKS = ['5', 'a', 'f'] as const
/**
 * The signs double to the blue values 55, aa and ff, which are 85, 170 and 255. talksIn relies on
 * these equal steps and on this order.
 */
const [ANNA, BEN, CORRECTED] = TALKS
/** The call rings in these, and its speaker shares his screen at a click. */
const [CAMERA, SHARED] = ['f00', '00f']
const CALL_TONE = 700

let folder: string
let monitors: Awaited<ReturnType<typeof startMonitors>>
let sound: SoundServer
let clicker: Awaited<ReturnType<typeof playClicker>>
let site: Awaited<ReturnType<typeof openWebSite>>
let studio: Studio

/** A deck whose slides have their number and the sign of their talk as colour: "19a" is slide 19 of talk a. */
async function writeTalk(path: string, talk: string, slides: number): Promise<void> {
  // Slide 19 of talk a gets "19a", which is written into the deck as 1199aa, and roughly turns
  // that back into "19a". The number has two digits, so this holds for up to 99 slides.
  const colours = Array.from({ length: slides }, (_, index) => `${String(index + 1).padStart(2, '0')}${talk}`)
  await writeTestDeck(path, { slides: colours.map((colour) => ({ colour: colour.replaceAll(/./g, '$&$&') })) })
}

/**
 * The second start in the last test uses the same folder, display and clicker, and so finds what
 * the first one left.
 */
const start = () => startStudio({ folder, display: monitors.display, environment: clicker.environment })

// The studio comes last because it needs the display and the clicker's environment when it starts.
// All this may take up to four minutes.
beforeAll(async () => {
  folder = await temporaryFolder()
  monitors = await startMonitors([
    { width: 1600, height: 900 },
    { width: 1280, height: 720 },
    { width: 640, height: 360 },
  ])
  sound = await openSoundServer()
  clicker = await playClicker(folder)
  site = await openWebSite({ '/agenda': `<title>Agenda</title><body style="background:#${AGENDA}">` })
  for (const speaker of ['anna', 'ben']) await mkdir(join(folder, speaker))
  await writeTalk(join(folder, 'anna/Slides.pptx'), ANNA, 2)
  await writeTalk(join(folder, 'ben/Slides.pptx'), BEN, 20)
  studio = await start()
}, 240_000)
// The studio goes first, while what it uses is still there, and the folder last. Whatever was
// never opened is skipped.
afterAll(async () => {
  await studio?.dispose()
  site?.close()
  await sound?.close()
  await monitors?.dispose()
  await rm(folder, { recursive: true, force: true })
})

/**
 * Reads one pixel, half way across and a quarter down. Without a colour the answer is empty, which
 * matches nothing and lets the polls go on.
 */
async function colourOn(monitor: number): Promise<string> {
  const { x, width, height } = monitors.places[monitor]!
  return roughly((await monitors.colors([[x + width / 2, height / 4]]))[0] ?? '')
}
/**
 * Looks at the last sign only, so it holds on any slide of the talk.
 */
const showsTalk = (talk: string) => expect.poll(async () => (await colourOn(HALL)).at(-1)).toBe(talk)
const shows = (monitor: number, colour: string) =>
  expect.poll(() => colourOn(monitor), { message: `Monitor ${monitor}` }).toBe(colour)

const card = (name: string) => studio.page.locator('.media-item.ready:visible', { hasText: name })

/** The talks are called the same: their order tells them apart. */
async function take(name: string, which = 0): Promise<void> {
  // Cards of one name are counted in the order in which they were added: 0 is Anna's talk and 1 is
  // Ben's.
  await card(name).nth(which).locator('.media-preview').click()
  await studio.page.locator('#sceneTake').click()
}

async function addPage(address: string): Promise<void> {
  const { page } = studio
  await page.locator('#sourcesModeBtn').click()
  await page.getByText('＋ Браузер').click()
  await page.getByLabel('Адрес страницы').fill(address)
  await page.getByText('Открыть браузер').click()
}

/**
 * One button starts and stops, so the caller names the label that it must have after the press:
 * "Остановить запись" means that a recording now runs.
 */
async function pressRecord(next: 'Начать запись' | 'Остановить запись'): Promise<void> {
  const { page } = studio
  await page.locator('#streamWorkspaceBtn').click()
  await page.locator('#streamWorkspaceRecordBtn').click()
  await page.getByRole('button', { name: next, exact: true }).waitFor()
  await page.locator('#streamWorkspaceBtn').click()
}

test('the foyer reads the agenda on a display of its own while the hall waits for the first talk', async () => {
  const { page } = studio
  for (const [index, speaker] of ['anna', 'ben'].entries()) {
    await dropFiles(page, [join(folder, speaker, 'Slides.pptx')])
    // The second talk is dropped only when the first has its card. This fixes the order that take
    // relies on.
    await until(async () => (await card('Slides.pptx').count()) > index, { what: `The talk of ${speaker}` })
  }
  await take('Slides.pptx')
  await goOnAir(page)
  await shows(HALL, `01${ANNA}`)

  await addPage(`${site.address}agenda`)
  await card('Браузер 1').waitFor()
  await page.locator('#direction-physical-1').click()
  await page.locator('#directionSettingsBtn').click()
  // The list has one entry before the monitors, so the foyer, number 2, is at index 3.
  await page.locator('[data-output-setting=outputDisplayId]').selectOption({ index: FOYER + 1 })
  await page.locator('[data-output-close]').click()
  const foyer = page.locator('#directionWorkspacePanel')
  await foyer.getByText('Из общего каталога').click()
  await foyer.getByRole('group', { name: 'Браузер 1' }).click()
  await page.locator('#directionTakeBtn:enabled').click()
  await page.locator('#directionAirBtn').click()
  await shows(FOYER, AGENDA)
  await page.locator('#directionCloseBtn').click()
  await page.locator('#materialsModeBtn').click()
  // Setting up and starting the foyer must not have touched the hall.
  await shows(HALL, `01${ANNA}`)
})

/** The talks that a recording shows. */
function talksIn(film: string): readonly (string | undefined)[] {
  // Shrinks each frame to a single pixel and writes it as three raw bytes, so every third byte is
  // the blue of a frame.
  const args = ['-v', 'error', '-i', film, '-vf', 'scale=1:1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-']
  const blues = execFileSync('ffmpeg', args).filter((_, index) => index % 3 === 2)
  // Dividing by 85 gives the place in the list: a blue of 165 is 1.94, so 2, which is talk a.
  // Compression may thus shift a value by up to 42. The set keeps each talk once, in the order of
  // appearance.
  return [...new Set([...blues].map((blue) => ['black', ...TALKS][Math.round(blue / 85)]))]
}

test('each of two talks of one name has a recording of its own, also when its speaker goes back from slide 19 to 3', async () => {
  const { page } = studio
  const recordings = join(folder, 'recordings')
  await page.evaluate(
    (directory) => window.lyrStudio2!.recordSettings.save({ directory, profile: { width: 640, height: 360 } }),
    recordings,
  )
  await pressRecord('Остановить запись')
  await clicker.press(PAGE_DOWN)
  await shows(HALL, `02${ANNA}`)
  // The first recording ends before the second talk is taken, and the next starts only when that
  // talk is in the hall, so neither film may show both.
  await pressRecord('Начать запись')
  await take('Slides.pptx', 1)
  await shows(HALL, `01${BEN}`)
  await pressRecord('Остановить запись')
  // Eighteen presses lead from slide 1 to slide 19.
  for (let press = 1; press < 19; press++) await clicker.press(PAGE_DOWN)
  await shows(HALL, `19${BEN}`)
  const range = page.locator('#programProgress')
  const { x, y, width, height } = (await range.boundingBox())!
  // Twenty slides make 19 steps along the bar, so slide 19 is at 18/19 of its width and slide 3 at
  // 2/19.
  await page.mouse.move(x + (width * 18) / 19, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + (width * 2) / 19, y + height / 2, { steps: 8 })
  await page.mouse.up()
  await shows(HALL, `03${BEN}`)
  await pressRecord('Начать запись')
  const films = (await readdir(recordings)).toSorted()
  // The sorted names must give the films in the order of recording. A black frame or one of the
  // other talk would add an entry and fail.
  expect(films.map((name) => talksIn(join(recordings, name)))).toEqual([[ANNA], [BEN]])
})

test('a corrected deck waits until its card is pressed, and a projector that was off shows where the speaker is by then', async () => {
  await writeTalk(join(folder, 'corrected.pptx'), CORRECTED, 20)
  // Replaces the file under the deck that is on air. The hall must go on with the old one until
  // its card is taken.
  await copyFile(join(folder, 'corrected.pptx'), join(folder, 'ben/Slides.pptx'))
  await monitors.unplug(HALL)
  // The press below has to come while the studio knows that the screen is missing.
  await studio.page.locator('.efir-btn', { hasText: 'НЕТ ЭКРАНА' }).waitFor()
  await clicker.press(PAGE_DOWN)
  await monitors.plug(HALL)
  // The hall left at slide 3 and returns at 4: the press counted without a screen, and the sign is
  // still that of the old deck.
  await shows(HALL, `04${BEN}`)
  await take('Slides.pptx', 1)
  await showsTalk(CORRECTED)
  await shows(FOYER, AGENDA)
})

test('a call is heard and seen while it is on air, and not in the break', async () => {
  const { page } = studio
  // No measured level counts as -180, far below the limit, so it passes for silence.
  const isHeard = async () => ((await sound.listen('hall', CALL_TONE))[0] ?? -180) > -30
  await addPage(site.address)
  await card('Браузер 2').click()
  // The call must have reached the preview first, or the silence would only mean that it hadn't
  // been chosen yet.
  await page.locator('#previewMeta').getByText('Браузер 2').waitFor()
  expect(await isHeard()).toBe(false)
  await page.locator('#sceneTake').click()
  await shows(HALL, CAMERA)
  await expect.poll(isHeard).toBe(true)
  const call = await findBrowser(monitors, 2)
  await call.click(600, 300)
  await shows(HALL, SHARED)
  // addPage left the studio among the sources, and the decks are taken from the materials.
  await page.locator('#materialsModeBtn').click()
  await take('Slides.pptx')
  await expect.poll(isHeard).toBe(false)
  // Anna's deck was left at slide 2 and comes back there, not at its beginning.
  await shows(HALL, `02${ANNA}`)
  await shows(FOYER, AGENDA)
})

test('next month begins where this one ended, without the sticks that the speakers took home', async () => {
  let { page } = studio
  await page.getByRole('button', { name: 'Сохранить проект как' }).click()
  await chooseFile(studio, join(folder, 'Март'))
  await page.getByRole('heading', { name: 'Март' }).waitFor()
  studio.process.kill('SIGINT')
  const question = await studio.dialog()
  // The click closes the very window it is made in, so the closing is awaited together with it.
  await untilClosed(question, () => question.getByRole('button', { name: 'Остановить и выйти' }).click())
  expect(await studio.exited).toBe(0)
  // With the decks gone from where they were added, the project can only show them from what it
  // kept itself.
  for (const speaker of ['anna', 'ben']) await rm(join(folder, speaker), { recursive: true })

  studio = await start()
  // The old page went with the first studio, and so did everything found on it.
  page = studio.page
  await page.locator('#recentProjectsBtn').click()
  await page.locator('#recentProjects').getByText('Март').click()
  await page.getByRole('heading', { name: 'Март' }).waitFor()
  // The second card must bring the corrected deck, not the one that Ben began with, and the order
  // of the two cards must have survived the restart.
  await take('Slides.pptx', 1)
  await goOnAir(page)
  await showsTalk(CORRECTED)
  await take('Slides.pptx')
  await showsTalk(ANNA)
})
