/*
 * Drives the stream's workspace through its page and checks the colour in the middle of its
 * pictures, since blue stands for the hall and green for what belongs to the stream. The three
 * tests share one studio and need their order: the first adds both pictures and leaves the stream
 * following the hall, the second puts overlays on that, and the third takes the green picture
 * again before it kills the studio. The recording of the first test is decoded with ffmpeg to see
 * what a look at the page could miss.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf, chooseFile } from './choose-file.ts'
import { BLUE, coloursOf } from './colours.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

/**
 * The same colour as ffmpeg's "green" and as the overlay's #008000: hexadecimal 80 is 128.
 */
const GREEN = '0,128,0'

let folder: string
let studio: Studio
// A folder handed in is not removed by dispose, which lets the last test start a second studio on
// the data of the first.
beforeAll(async () => {
  folder = await temporaryFolder()
  studio = await startStudio({ folder })
})
afterAll(async () => {
  await studio?.dispose()
  await rm(folder, { recursive: true, force: true })
})

async function makePicture(colour: string): Promise<string> {
  const pictures = join(folder, colour)
  // Each picture gets a folder to itself, so that adding all of one folder adds just that picture.
  // A second call with the same colour fails here, because the folder exists.
  await mkdir(pictures)
  const picture = join(pictures, `${colour}.png`)
  execFileSync('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    `color=${colour}:s=640x360,format=rgb24`,
    '-frames:v',
    '1',
    picture,
  ])
  return picture
}

const order = (name: string) => studio.page.locator(`[data-stream-command="${name}"]`).click()
const middleOf = async (selector: string) => (await coloursOf(studio.page, selector, [[50, 50]]))[0]
const streamShows = (colour: string) => expect.poll(() => middleOf('#streamWorkspaceLiveMedia')).toBe(colour)

/** Every colour that a recording shows, once for each time it comes, and the longest time without a picture. */
async function readRecording(recordings: string) {
  // Takes the first name it finds, so the folder must hold one recording only.
  const [name = ''] = await readdir(recordings)
  const input = ['-v', 'error', '-i', join(recordings, name)]
  // Scaling to 1:1 leaves one pixel for a frame, which is three bytes of output.
  const pixels = execFileSync('ffmpeg', [...input, '-vf', 'scale=1:1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'])
  // Pure blue is 0,0,255 and green 0,128,0. An even mix of them, about 0,64,128, misses both
  // limits and becomes "other", as black does, so a blend or a gap between the pictures adds an
  // entry to the list.
  const colours = Array.from({ length: pixels.length / 3 }, (_, index) => {
    const [red = 0, green = 0, blue = 0] = pixels.subarray(index * 3)
    return red > 60 ? 'other' : blue > 200 ? 'blue' : green > 90 ? 'green' : 'other'
  })
  const fields = ['-select_streams', 'v', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0']
  const probe = execFileSync('ffprobe', ['-v', 'error', ...fields, join(recordings, name)])
  const times = probe.toString().trim().split('\n').map(Number.parseFloat)
  // Packets can stand in the file in another order than they are shown, hence the sorting. Times
  // of 0, 0.04 and 0.12 give steps of 0, 0.04 and 0.08; the first has no predecessor and counts as
  // 0.
  const steps = times.toSorted((a, b) => a - b).map((time, index, all) => time - (all[index - 1] ?? time))
  return { colours: colours.filter((colour, index) => colour !== colours[index - 1]), longestStep: Math.max(...steps) }
}

test('the stream leaves the hall for a scene of its own and comes back between two pictures', async () => {
  const { page } = studio
  const recordings = join(folder, 'recordings')
  await page.evaluate(
    (directory) => window.lyrStudio2!.recordSettings.save({ directory, profile: { width: 640, height: 360 } }),
    recordings,
  )
  await makePicture('blue')
  await addAllOf(studio, join(folder, 'blue'))
  await page.locator('.media-item.ready:visible .media-preview').click()
  await page.locator('#previewFrame > img').waitFor()
  await page.locator('#sceneTake').click()

  await page.locator('#streamWorkspaceBtn').click()
  await streamShows(BLUE)
  await page.locator('#streamMaterialAdd').click()
  await chooseFile(studio, await makePicture('green'))
  await page.locator('#streamMaterialGrid .media-preview').click()
  await expect.poll(() => middleOf('#streamWorkspacePreviewMedia')).toBe(GREEN)

  await page.locator('#streamWorkspaceRecordBtn').click()
  await page.getByRole('button', { name: 'Остановить запись' }).waitFor()
  // Gives the recording some blue frames before the take, without which its list would begin with
  // green.
  await page.waitForTimeout(1000)
  await order('take')
  await streamShows(GREEN)
  await order('mirror')
  await streamShows(BLUE)
  await page.locator('#streamWorkspaceRecordBtn').click()
  await page.getByRole('button', { name: 'Начать запись' }).waitFor()
  const { colours, longestStep } = await readRecording(recordings)
  expect(colours).toEqual(['blue', 'green', 'blue'])
  // A busy machine leaves out single pictures; a change that came late would leave out many.
  expect(longestStep).toBeLessThan(0.2)
})

test('the stream has overlays of its own, and says when it can not show one', async () => {
  const { page } = studio
  const put = (slot: number, overlay: object) =>
    page.evaluate(
      (command) =>
        window.lyrStudio2!.streamOverlayCommands.handle({ ...command, commandId: crypto.randomUUID(), createdAt: 'now' }),
      { type: 'overlay.slot.put.v1', slot, overlay },
    )
  await put(1, { kind: 'text', text: ' ', background: '#008000', backgroundOpacity: 100 })
  await put(2, { kind: 'image', source: join(folder, 'none.png') })
  // The overlay must still be on after both clicks: a second click that counted as a new order
  // would take it off again.
  await page.locator('[data-stream-command="overlay-1"]').dblclick({ delay: 90 })
  await streamShows(GREEN)
  // Space must not press the button that was just clicked. If it did, the later order for overlay
  // 1 would switch it on instead of off, and blue would not come.
  await page.keyboard.press('Space')
  await order('overlay-2')
  await page.locator('.notice:visible', { hasText: 'Оверлей 2 недоступен' }).waitFor()
  await order('overlay-1')
  await streamShows(BLUE)
  await order('overlay-2')
})

test('the own scene is back after the studio was killed, and the hall shows its own', async () => {
  await studio.page.locator('#streamMaterialGrid .media-preview').click()
  await order('take')
  await streamShows(GREEN)
  // A kill loses only what happened since the last writing of unsaved work.
  const unsaved = () => readFile(join(folder, 'data/unsaved-work.json'), 'utf8').catch(() => '')
  // The pattern asks for a quote after the colon, so a null does not match. A file that is not
  // there yet reads as empty, and the wait goes on.
  await until(async () => /"liveMaterialId":\s*"/.test(await unsaved()), { what: 'The writing of unsaved work' })
  studio.process.kill('SIGKILL')
  await studio.exited
  await studio.dispose()

  studio = await startStudio({ folder })
  await expect.poll(() => middleOf('#programFrame')).toBe(BLUE)
  await studio.page.locator('#streamWorkspaceBtn').click()
  await streamShows(GREEN)
})
