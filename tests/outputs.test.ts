import { execFile } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { connectX, findExtension, words } from '#platform/x11/x-connection.ts'
import { addAllOf } from './choose-file.ts'
import { coloursOf } from './colours.ts'
import { startMonitors } from './monitors.ts'
import { goOnAir } from './on-air.ts'
import { processesOf, startStudio, type Studio, until } from './studio.ts'
import { watchDisplay } from './watch-display.ts'

const run = promisify(execFile)

const [, HALL, FOYER] = [0, 1, 2]
const RED = 'ff0000'
const BLUE = '0000ff'
const BLACK = '000000'
/** Each pixel of a picture in which every neighbour looks different. */
const GRAIN = [
  ['r', 7, 13],
  ['g', 5, 3],
  ['b', 11, 17],
] as const
const grainAt = (x: number, y: number) =>
  GRAIN.map(([, across, down]) => ((across * x + down * y) % 256).toString(16).padStart(2, '0')).join('')

let monitors: Awaited<ReturnType<typeof startMonitors>>
let studio: Studio
beforeAll(async () => {
  monitors = await startMonitors([
    { width: 1600, height: 900 },
    { width: 1280, height: 720 },
    { width: 1920, height: 1080 },
  ])
  studio = await startStudio({ display: monitors.display })
  const folder = join(studio.folder, 'pictures')
  await mkdir(folder)
  for (const name of ['blue', 'red'])
    await run('ffmpeg', [
      '-loglevel',
      'error',
      '-f',
      'lavfi',
      '-i',
      `color=${name}:s=1920x1080,format=rgb24`,
      '-frames:v',
      '1',
      join(folder, `${name}.png`),
    ])
  const grain = GRAIN.map(([channel, across, down]) => `${channel}='mod(${across}*X+${down}*Y,256)'`).join(':')
  const source = `nullsrc=s=1920x1080,format=gbrp,geq=${grain},format=rgb24`
  await run('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', source, '-frames:v', '1', join(folder, 'grain.png')])
  await addAllOf(studio, folder)
  await until(async () => (await studio.page.locator('.media-item:visible').count()) === 3, { what: 'The import' })
})
afterAll(async () => {
  await studio?.dispose()
  await monitors?.dispose()
})

/** Waits until a monitor shows one colour from edge to edge. */
async function shows(monitor: number, color: string) {
  const { x, y, width, height } = monitors.places[monitor]!
  const places = [
    [x, y],
    [x + width - 1, y],
    [x + width / 2, y + height / 2],
    [x, y + height - 1],
    [x + width - 1, y + height - 1],
  ] as const
  await until(async () => (await monitors.colors(places)).every((one) => one === color), {
    what: `Monitor ${monitor} in ${color}`,
  })
}

async function take(name: string) {
  await studio.page.locator('.media-item:visible', { hasText: name }).click()
  await studio.page.locator('#sceneTake').click()
}

const command = (request: object) =>
  studio.page.evaluate((given) => window.lyrStudio2!.output.command(given), request as { type: string })

test('the program stands on a display of its own, whatever happens to the page under it or to the plug', async () => {
  await take('red.png')
  await goOnAir(studio.page)
  await shows(HALL, RED)
  // What a clicker or an arm sends must not press the button once more.
  await studio.page.keyboard.press('Space')
  expect(await studio.page.locator('.efir-btn').innerText()).toBe('ЭФИР: ВКЛЮЧЕН')
  await take('blue.png')
  await shows(HALL, BLUE)

  const [browser] = (await processesOf(studio.folder)).filter(({ command }) => /pages\/hidden(?!.*--type=)/.test(command))
  process.kill(browser!.id, 'SIGKILL')
  for (let look = 0; look < 10; look++)
    expect(
      new Set(
        await monitors.colors([
          [1700, 100],
          [2800, 700],
        ]),
      ),
    ).toEqual(new Set([BLUE]))
  await take('red.png')
  await shows(HALL, RED)

  await monitors.unplug(HALL)
  await until(async () => (await studio.page.locator('.efir-btn').innerText()) === 'ЭФИР: НЕТ ЭКРАНА')
  await monitors.plug(HALL)
  await shows(HALL, RED)
})

test('the hall keeps its picture while the monitor of the operator goes and comes back', async () => {
  for (const away of [300, 1000]) {
    await monitors.unplug(0)
    await sleep(away)
    // The others had moved up.
    for (const monitor of [0, HALL, FOYER]) await monitors.plug(monitor)
    await shows(HALL, RED)
  }
  await take('blue.png')
  await shows(HALL, BLUE)
  await take('red.png')
  await shows(HALL, RED)
})

test('no display goes dark while nobody touches the machine', async () => {
  const x = await connectX(monitors.display)
  const { opcode = 0 } = (await findExtension(x, 'MIT-SCREEN-SAVER')) ?? {}
  await run('xset', ['-display', monitors.display, 's', '1'])
  await sleep(2_500)
  const [, isDark] = await x.ask(opcode, 1, words(x.root))
  expect(isDark).toBe(0)
  x.close()
})

/** Closes what lies on top of a monitor, as whoever has the mouse there can. */
async function closeWindowOn(monitor: number, how: 'windowclose' | 'windowkill') {
  const { x, y, width, height } = monitors.places[monitor]!
  const env = { ...process.env, DISPLAY: monitors.display }
  const middle = [x + width / 2, y + height / 2].map(String)
  const { stdout } = await run('xdotool', ['mousemove', ...middle, 'getmouselocation', '--shell'], { env })
  await run('xdotool', [how, /WINDOW=(\d+)/.exec(stdout)?.[1] ?? ''], { env })
}

test('a window of the program that somebody closes comes back', async () => {
  for (const how of ['windowclose', 'windowkill'] as const) {
    await closeWindowOn(HALL, how)
    await shows(HALL, RED)
  }
  await take('blue.png')
  await shows(HALL, BLUE)
  await take('red.png')
  await shows(HALL, RED)
})

test('the operator keeps his window when the program takes the display where it stands', async () => {
  const window = ['search', '--name', 'ЛИРDarave']
  await monitors.tool(...window, 'windowmove', `${monitors.places[FOYER]!.x + 100}`, '100')
  await command({ type: 'physical-follow-program', outputId: 'physical-1', displayId: await displayOf(FOYER) })
  await expect.poll(() => monitors.tool(...window, 'getwindowgeometry', '--shell')).toMatch(/^X=\d{1,3}$/m)
  await monitors.tool(...window, 'windowmove', '0', '0')
  await command({ type: 'physical-stop', outputId: 'physical-1' })
})

test('a further display follows the program, or shows a program of its own', async () => {
  await command({ type: 'physical-configure', outputId: 'physical-1', configuration: { sourceMode: 'main' } })
  await command({ type: 'physical-follow-program', outputId: 'physical-1', displayId: await displayOf(FOYER) })
  await shows(FOYER, RED)
  await take('blue.png')
  await shows(FOYER, BLUE)

  await take('grain.png')
  const places = Array.from({ length: 2000 }, (_, index) => [(index * 877) % 1920, (index * 541) % 1080] as const)
  const left = monitors.places[FOYER]!.x
  const colours = () => monitors.colors(places.map(([x, y]) => [left + x, y]))
  await expect.poll(colours).toEqual(places.map(([x, y]) => grainAt(x, y)))
  await take('blue.png')
  await shows(HALL, BLUE)
  await command({ type: 'physical-configure', outputId: 'physical-1', configuration: { sourceMode: 'independent' } })
  await shows(FOYER, BLACK)
  await shows(HALL, BLUE)
})

test('a further display shows its own program until the other one is there, and back', async () => {
  const materialId = await studio.page.locator('.media-item', { hasText: 'red' }).getAttribute('data-material-id')
  await order('scene.preview.assign.v1', { materialId })
  await order('scene.take.v1', { transition: { type: 'cut', durationMs: 0 } })
  await shows(FOYER, RED)
  const watch = watchDisplay(monitors.display, monitors.places[FOYER]!)
  await watch.begun
  for (const [sourceMode, colour] of [
    ['main', BLUE],
    ['independent', RED],
  ] as const) {
    await command({ type: 'physical-configure', outputId: 'physical-1', configuration: { sourceMode } })
    await shows(FOYER, colour)
  }
  const seen = (await watch.end()).map(([colour]) => Buffer.from(colour ?? []).toString('hex'))
  expect(seen.filter((colour, index) => colour !== seen[index - 1])).toEqual([RED, BLUE, RED])
})

function order(type: string, payload: object) {
  const stamp = { commandId: crypto.randomUUID(), correlationId: 'outputs', createdAt: new Date().toISOString() }
  const command = { ...stamp, type, directionId: 'physical-1', payload }
  return studio.page.evaluate((given) => window.lyrStudio2!.sceneCommands.handle(given), command)
}

async function displayOf(monitor: number) {
  const displays = (await command({ type: 'displays' })) as readonly { id: string; bounds: { x: number } }[]
  return displays.find(({ bounds }) => bounds.x === monitors.places[monitor]!.x)!.id
}

test('the operator sees what the audience sees', async () => {
  const program = (await studio.page.locator('#programFrame').boundingBox())!
  const [color] = await monitors.colors([[Math.round(program.x + program.width / 2), Math.round(program.y + program.height / 2)]])
  expect(color).toBe(BLUE)
})

test('a menu stands above the program that it covers', async () => {
  const { x, y, width, height } = (await studio.page.locator('#programFrame').boundingBox())!
  await studio.page.evaluate(
    ([left, top]) => {
      const menu = document.createElement('div')
      menu.role = 'menu'
      menu.style.cssText = `position:fixed;left:${left}px;top:${top}px;height:40px;background:red`
      document.body.append(menu)
    },
    [x + width * 0.2, y + height / 2 - 20] as const,
  )
  const places = [
    [25, 50],
    [75, 50],
  ] as const
  await expect.poll(() => coloursOf(studio.page, '#programFrame', places)).toEqual(['255,0,0', '0,0,255'])
})

test('a dialog darkens the program like the rest of the desk', async () => {
  await studio.page.evaluate(() => {
    const dialog = document.createElement('dialog')
    dialog.append('?')
    document.body.append(dialog)
    dialog.showModal()
  })
  const corners = [
    [5, 5],
    [95, 95],
  ] as const
  const look = () => coloursOf(studio.page, '#programFrame', corners)
  const shaded = '0,0,115'
  await expect.poll(look).toEqual([shaded, shaded])
  // Whoever hides it needs a moment.
  await sleep(500)
  expect(await look()).toEqual([shaded, shaded])
  await studio.page.evaluate(() => document.querySelector('dialog:modal')?.remove())
})
