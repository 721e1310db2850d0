/*
 * Drives a running studio through its operator page and judges the overlays by the colours that a
 * monitor really shows. The set-up starts two monitors, paints its media with ffmpeg, opens the
 * studio and puts a blue picture on the air. The tests share that one studio and need their order,
 * because later ones use the picture and the slots that earlier ones left. Overlays are changed by
 * clicks or by commands sent to the page, and `shows` then waits for the result on the second
 * monitor.
 */
import { execFile } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf, chooseFile } from './choose-file.ts'
import { roughly } from './colours.ts'
import { startMonitors } from './monitors.ts'
import { goOnAir } from './on-air.ts'
import { processesOf, startStudio, temporaryFolder, until, type Studio } from './studio.ts'
import { watchDisplay } from './watch-display.ts'

const run = promisify(execFile)
/**
 * The source is a description that ffmpeg paints from, not a file. The path comes last, because
 * ffmpeg applies options to the output that follows them. A failing ffmpeg rejects the promise, so
 * the test ends there.
 */
const film = (path: string, source: string, ...args: readonly string[]) =>
  run('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', source, ...args, path])

/**
 * These are written the way `roughly` returns a colour, since `shows` compares the two for
 * equality.
 */
const RED = 'f00'
const BLUE = '00f'
const LIME = '0f0'
/** A bar of the test chart. */
const MAGENTA = 'b0b'

/**
 * `openStudio` replaces `studio` when a test starts it again, so helpers read the variable at each
 * call and keep no page of their own.
 */
let monitors: Awaited<ReturnType<typeof startMonitors>>
let folder: string
let studio: Studio

const file = (name: string) => join(folder, name)

/**
 * Each call uses the same folder and display, so a second studio finds what the first one stored.
 */
async function openStudio() {
  studio = await startStudio({ display: monitors.display, folder })
  await studio.page.locator('#overlayModeBtn').click()
}

beforeAll(async () => {
  monitors = await startMonitors([
    { width: 1600, height: 900 },
    { width: 1920, height: 1080 },
  ])
  folder = await temporaryFolder()
  await mkdir(file('pictures'))
  for (const name of ['blue', 'red'])
    await film(file(`pictures/${name}.png`), `color=${name}:s=1920x1080,format=rgb24`, '-frames:v', '1')
  // A green square on nothing, and a film that the pages can't play.
  const square = 'color=black@0:s=640x360:r=10:d=5,format=yuva420p,drawbox=x=0:y=0:w=320:h=360:color=lime@1:t=fill:replace=1'
  // The alpha channel has to survive: `yuva420p` carries it, and libvpx can't encode it together
  // with alternate reference frames. The box fills 320 of 640 pixels, so the left half is opaque
  // lime and the right half lets the program through.
  await film(file('square.webm'), square, ...'-c:v libvpx-vp9 -pix_fmt yuva420p -auto-alt-ref 0 -deadline realtime'.split(' '))
  await film(file('old.avi'), 'color=lime:s=320x180:r=10:d=20', '-c:v', 'mpeg4')
  await writeFile(file('broken.png'), 'no picture')
  await openStudio()
  await addAllOf(studio, file('pictures'))
  // The import goes on after `addAllOf`, and `take` needs the items to be there.
  await until(async () => (await studio.page.locator('.media-item:visible').count()) === 2, { what: 'The import' })
  await take('blue')
  await goOnAir(studio.page)
})
// Runs even when the set-up failed halfway, hence the question marks. The studio goes first, as it
// stands on the monitors' display.
afterAll(async () => {
  await studio?.dispose()
  await monitors?.dispose()
})

/**
 * Returns after the clicks, not when the picture has arrived; `shows` does that waiting. The name
 * may match one visible item only, or Playwright refuses the click.
 */
async function take(name: string) {
  await studio.page.locator('.media-item:visible', { hasText: name }).click()
  await studio.page.locator('#sceneTake').click()
}

/** Waits until the hall's display shows these colours at places of the program, given in its own pixels. */
async function shows(places: readonly (readonly [x: number, y: number, colour: string])[]) {
  // Only the left edge is added, so the monitor has to begin at the top of the display. With a
  // left edge of 1600, place 100 is read at 1700.
  const { x: left } = monitors.places[1]!
  const colours = async () => (await monitors.colors(places.map(([x, y]) => [left + x, y]))).map(roughly)
  const wanted = places.map(([, , colour]) => colour)
  // The first look that matches ends the wait. This proves that a state was reached, not that it
  // lasted; tests that need the latter use `watchDisplay`.
  await expect.poll(colours).toEqual(wanted)
}

const quick = (slot: number) => studio.page.locator(`[data-overlay-quick-slot="${slot}"]`)
/**
 * Goes past the buttons, straight to the page's command handler. The callback runs in the browser
 * and sees no variables from here, so the command travels as its argument.
 */
const send = (type: string, slot: number, fields: object = {}) =>
  studio.page.evaluate(
    (command) => window.lyrStudio2!.overlayCommands.handle({ ...command, commandId: crypto.randomUUID(), createdAt: 'now' }),
    { type: `overlay.slot.${type}.v1`, slot, ...fields },
  )
const put = (slot: number, overlay: object) => send('put', slot, { overlay })

test('a title made in the editor stands on the program to the pixel, whatever is taken under it', async () => {
  const { page } = studio
  await page.locator('#overlayEditor').getByText('Выбрать источник').waitFor()
  await page.locator('#overlayAddTextBtn').click()
  await page.locator('textarea[data-overlay-field="text"]').fill('.')
  const set = async (field: string, value: string) =>
    page.locator(`:is([type="number"], [type="color"])[data-overlay-field="${field}"]`).fill(value)
  for (const [tab, fields] of [
    ['offset', { x: '25', y: '50' }],
    ['scale', { width: '50', height: '50' }],
  ] as const) {
    await page.locator(`[data-overlay-tab="${tab}"]`).click()
    for (const [field, value] of Object.entries(fields)) await set(field, value)
  }
  await set('backgroundOpacity', '100')
  await set('background', '#ff0000')
  // Both clicks together must count as one: if each switched the title, the second would take it
  // off and no red would appear.
  await page.locator('[data-overlay-action="toggle"]').dblclick({ delay: 90 })
  // The centre lies at 25 and 50 percent, the size is half the program: 480 ± 480 across and 540 ±
  // 270 down. So columns 0 to 959 and rows 270 to 809 are red, and column 960 and rows 269 and 810
  // must not be.
  const plate = [
    [0, 270, RED],
    [959, 809, RED],
  ] as const
  await shows([...plate, [960, 540, BLUE], [100, 269, BLUE], [100, 810, BLUE]])
  // Meant for a page, not for the button that was clicked.
  await page.keyboard.press('Space')
  await take('red')
  await shows([...plate, [960, 540, RED]])
  await take('blue')
  // The title lives in slot 1. It is only hidden here, and later tests bring it back with the same
  // button.
  await quick(1).click()
  await shows([[100, 540, BLUE]])
})

test('an overlay comes and goes little by little, and never twice', async () => {
  await put(4, { kind: 'text', text: ' ', background: '#ff0000', backgroundOpacity: 100, x: 25, transitionDuration: 3 })
  const watch = watchDisplay(monitors.display, monitors.places[1]!)
  // The watch has to run before the first command, or the beginning of the fade would be missed.
  await watch.begun
  for (const [type, end] of [
    ['show', RED],
    ['hide', BLUE],
  ] as const) {
    await send(type, 4)
    await shows([[100, 540, end]])
  }
  const reds = (await watch.end()).map((look) => look[0]?.[0] ?? 0)
  // It was hidden as soon as it looked red, maybe a hair before its fade had ended.
  const top = reds.indexOf(Math.max(...reds))
  // Cuts at the first brightest look: 0, 90, 255, 255, 120, 0 becomes 0, 90 and 255, 255, 120, 0.
  // A fade that started twice would dip on its way, and the half would differ from its sorted
  // copy.
  const [coming, going] = [reds.slice(0, top), reds.slice(top)]
  expect(coming.some((red) => red > 20 && red < 235)).toBe(true)
  expect(coming).toEqual(coming.toSorted((one, other) => one - other))
  // A machine that is too busy for a fade takes it off at once.
  expect(going).toEqual(going.toSorted((one, other) => other - one))
  await send('remove', 4)
})

test('black picture and test chart lie over everything, one in place of the other', async () => {
  const { page } = studio
  await quick(1).dblclick({ delay: 90 })
  await page.locator('.program-blackout-btn').click()
  await shows([[100, 540, '000']])
  await page.locator('.program-calibration-btn').click()
  await shows([[1020, 352, MAGENTA]])
  await page.locator('.program-calibration-btn').dblclick({ delay: 150 })
  // The title is back and the bar's place shows the program, so the chart is gone and the black
  // picture hasn't returned from under it.
  await shows([
    [100, 540, RED],
    [1020, 352, BLUE],
  ])
  await quick(1).click()
})

test('a logo that was corrected under its old name is the one that comes next', async () => {
  const draw = (name: string) => film(file('logo.png'), `color=${name}:s=1920x1080,format=rgb24`, ...'-frames:v 1 -y'.split(' '))
  await draw('lime')
  await put(2, { kind: 'image', source: file('logo.png') })
  await quick(2).click()
  await shows([[960, 540, LIME]])
  await quick(2).click()
  await draw('red')
  await shows([[960, 540, BLUE]])
  // No new `put` was sent after the second drawing, so showing the slot must read the file again;
  // a picture remembered by its path would be lime.
  await quick(2).click()
  await shows([[960, 540, RED]])
  await quick(2).click()
  await shows([[960, 540, BLUE]])
})

test('the program shows through a clip, which leaves when it has ended', async () => {
  // It repeats until it was seen: a busy machine may need longer for a look than the clip lasts.
  await put(2, { kind: 'video', source: file('square.webm'), loop: true })
  await quick(2).click()
  await shows([
    [100, 540, LIME],
    [1800, 540, BLUE],
  ])
  await put(2, { kind: 'video', source: file('square.webm'), loop: false })
  await shows([[100, 540, BLUE]])
  // Nobody pressed the button after the clip stopped repeating, so the slot went off by itself.
  expect(await quick(2).getAttribute('aria-pressed')).toBe('false')
})

test('a clip begins with the first picture of its range each time it is shown', async () => {
  const parts = ['red:d=1', 'lime:d=2', 'yellow:d=1'].map((part, index) => `color=${part}:s=640x360:r=25[${index}]`)
  await film(file('parts.mp4'), `${parts.join(';')};[0][1][2]concat=n=3`, '-pix_fmt', 'yuv420p')
  // Starting at second 1 skips the red part. Without a transition no look can catch a mixture of
  // two colours.
  await put(2, { kind: 'video', source: file('parts.mp4'), trimStart: 1, transitionDuration: 0 })
  const watch = watchDisplay(monitors.display, monitors.places[1]!)
  await watch.begun
  const isShown = () => quick(2).getAttribute('aria-pressed')
  for (const _ of ['first', 'second']) {
    await quick(2).click()
    await expect.poll(isShown).toBe('true')
    await expect.poll(isShown).toBe('false')
    await shows([[960, 540, BLUE]])
  }
  const looks = (await watch.end()).map((look) =>
    ['red', 'green', 'blue'].filter((_, channel) => look[8]![channel]! > 128).join(),
  )
  const once = ['green', 'red,green', 'blue']
  // Runs of equal looks shrink to one. Red would betray a picture from before the range, and
  // yellow ahead of green one left over from the last showing.
  expect(looks.filter((look, index) => look !== looks[index - 1])).toEqual(['blue', ...once, ...once])
})

test('an overlay stays on air when the page that draws it ends', async () => {
  const plate = { kind: 'text', text: ' ', backgroundOpacity: 100, transitionDuration: 1 }
  await put(4, { ...plate, background: '#ff0000' })
  await send('show', 4)
  await shows([[960, 540, RED]])
  const watch = watchDisplay(monitors.display, monitors.places[1]!)
  await watch.begun
  for (const { id, command } of await processesOf(studio.folder))
    if (command.includes('--type=renderer') && command.includes('pages/hidden')) process.kill(id, 'SIGKILL')
  // Sent after the kill, so green can only appear if something draws overlays again.
  await put(4, { ...plate, background: '#00ff00' })
  await shows([[960, 540, LIME]])
  // Neither red nor green contains blue, so a blue look would mean that the program showed through
  // in between.
  expect((await watch.end()).filter((look) => look[8]![2]! > 50)).toEqual([])
  await send('remove', 4)
})

test('files that can not be shown say so, and hold up neither other overlays nor a take', async () => {
  const { page } = studio
  await page.locator('#overlayAddImageBtn').click()
  await chooseFile(studio, file('broken.png'))
  await expect.poll(() => page.locator('.notice:visible').innerText()).toContain('повреждён или отключён')
  await put(3, { kind: 'video', source: file('old.avi') })
  await quick(1).click()
  await take('red')
  // Column 1800 lies to the right of the title, so this red comes from the take.
  await shows([[1800, 540, RED]])
  await quick(1).click()
  // Converted meanwhile, without anybody waiting for it.
  const kept = () => page.evaluate(() => document.querySelector<HTMLVideoElement>('.overlay-stage video')?.src ?? '')
  await page.locator('[data-overlay-slot="3"]:visible').click()
  await expect.poll(kept).toContain('overlay-video-cache')
  await quick(3).click()
  await shows([[960, 540, LIME]])
})

test('overlays outlive a studio that is killed', async () => {
  const before = await studio.page.locator('#overlayLayerList').innerText()
  // This signal can't be handled, so the studio gets no chance to save on its way out: the layers
  // must be stored already.
  studio.process.kill('SIGKILL')
  await studio.exited
  await openStudio()
  await expect.poll(() => studio.page.locator('#overlayLayerList').innerText()).toBe(before)
  // The test before put slot 3 on the air. The layer comes back, but not its showing.
  expect(await quick(3).getAttribute('aria-pressed')).toBe('false')
})
