/*
 * Drives three directions of the studio on three virtual displays and films them, to prove that no
 * display shows a picture of another direction or goes dark. The setup gives each direction one
 * colour channel and fills a list of materials for it; takes pick from that list and note in a
 * shared map how bright the picture on air must be. Two checks use this: one compares the middle
 * of each display with the map, the other goes through all filmed points. The tests share studio,
 * displays and map and run in order, as the later ones need the outputs that the first one opens.
 */
import { spawn } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { addAllOf } from './choose-file.ts'
import { startMonitors } from './monitors.ts'
import { processesOf, startStudio, type Studio, until } from './studio.ts'

/**
 * Takes per direction in the long test; its timeout grows by 15 seconds for each of them.
 */
const TAKES = Number(process.env['TAKES'] ?? 10)
const SCREEN = { width: 640, height: 360 }
/** Each direction shows nothing but shades of its own colour, on a display of its own. */
const DIRECTIONS = ['main', 'physical-1', 'physical-2'] as const
type Direction = (typeof DIRECTIONS)[number]
/**
 * The steps of 60 are far wider than the tolerance of 10 in the checks, so one level is never
 * taken for another. The first must stay the lowest, as it is the limit for a foreign picture.
 */
const LEVELS = [120, 180, 240] as const

let monitors: Awaited<ReturnType<typeof startMonitors>>
let studio: Studio
/** Ids of what each direction shows, and how bright it is. */
const shown = new Map<Direction, { readonly id: string; readonly level: number }[]>()

beforeAll(async () => {
  // The first display is not filmed; the direction with index 0 gets place 1, index 1 gets place
  // 2, and so on. All the checks rely on this shift by one.
  monitors = await startMonitors([{ width: 1600, height: 900 }, SCREEN, SCREEN, SCREEN])
  studio = await startStudio({ display: monitors.display })
  const folder = join(studio.folder, 'pictures')
  await mkdir(folder)
  for (const [channel, direction] of DIRECTIONS.entries())
    for (const [index, level] of LEVELS.entries()) {
      // Only the channel of the direction is lit: level 180 of physical-1 becomes [0, 180, 0].
      const [r, g, b] = [0, 1, 2].map((one) => (one === channel ? level : 0))
      const picture = sharp({ create: { width: 1920, height: 1080, channels: 3, background: { r, g, b } } })
      // Pages draw these; all others are read directly.
      await picture.toFile(join(folder, `${direction} ${level}.${index === 1 ? 'gif' : 'png'}`))
    }
  await addAllOf(studio, folder)
  const cards = studio.page.locator('.media-item.ready:visible')
  // All nine cards must be ready before their ids are read, or some names would be missing from
  // the map.
  await until(async () => (await cards.count()) === DIRECTIONS.length * LEVELS.length, { what: 'The import' })
  const ids = new Map(
    await cards.evaluateAll((all) =>
      all.map((card) => [card.querySelector('.media-title-name')?.textContent, card.getAttribute('data-material-id')] as const),
    ),
  )
  for (const direction of DIRECTIONS) {
    const pictures = LEVELS.map((level, index) => ({
      id: ids.get(`${direction} ${level}.${index === 1 ? 'gif' : 'png'}`) ?? '',
      level,
    }))
    const [dark, drawn, light] = pictures
    // What is seen in the middle is the window.
    const compositions = [
      { id: await compose(dark!.id, light!.id), level: light!.level },
      { id: await compose(light!.id, drawn!.id), level: drawn!.level },
    ]
    // Five entries, whose order the take numbers rely on: 0 is the dark PNG, 1 the GIF, 2 the
    // light PNG, 3 and 4 the compositions with levels 240 and 180.
    shown.set(direction, [...pictures, ...compositions])
  }
}, 240_000)
afterAll(async () => {
  await studio?.dispose()
  await monitors?.dispose()
})

const stamp = () => ({ commandId: crypto.randomUUID(), correlationId: 'show', createdAt: new Date().toISOString() })

/**
 * Saves a composition with one window from 25 to 75 percent both ways, so the middle of the
 * display shows the given material and the edges show the background.
 */
async function compose(backgroundId: string, materialId: string): Promise<string> {
  const inside = { id: 'inside', materialId, x: 25, y: 25, width: 50, height: 50, scale: 100 }
  const payload = { label: 'Композиция', composition: { backgroundId, frameId: null, windows: [inside] } }
  const command = { ...stamp(), type: 'composition.save.v1', payload }
  const saved = await studio.page.evaluate(
    (given) => window.lyrStudio2!.compositionCommands.handle<{ readonly materialId: string }>(given),
    command,
  )
  return saved.materialId
}

/** False when a newer command took its place, or the machine was too busy for it: then everything stays as it was. */
async function order(directionId: Direction, type: string, payload: object): Promise<boolean> {
  try {
    const command = { ...stamp(), type, directionId, payload }
    await studio.page.evaluate((given) => window.lyrStudio2!.sceneCommands.handle(given), command)
    return true
  } catch (error) {
    // Only these two outcomes are part of a busy show; any other error goes on and fails the test.
    if (/SCENE_OPERATION_SUPERSEDED|_TIMEOUT/.test(errorMessage(error))) return false
    throw error
  }
}

/** Looks at places of all displays again and again; answers every picture of them, display by display. */
function watch() {
  // Twelve columns over three displays make four for each, so a picture of the film is 36 points
  // or 108 bytes.
  const [columns, rows] = [12, 3]
  const { x, width, height } = monitors.places[1]!
  // One strip covers all three displays, which therefore must stand side by side, starting at
  // place 1.
  const area = ['-video_size', `${width * 3}x${height}`, '-i', `${monitors.display}+${x},0`]
  // Nearest neighbour picks real pixels. An averaging filter would blend colours across the border
  // of two displays and report foreign pictures that nobody saw.
  const look = ['-vf', `scale=${columns}:${rows}:flags=neighbor`, '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-']
  const camera = spawn('ffmpeg', ['-loglevel', 'error', '-f', 'x11grab', '-framerate', '30', ...area, ...look], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const parts: Buffer[] = []
  camera.stdout.on('data', (part: Buffer) => parts.push(part))
  return async () => {
    // Listens for the end before asking for it, so the event cannot be missed. After "close" the
    // output has been read completely.
    const ended = new Promise((resolve) => camera.once('close', resolve))
    camera.stdin.write('q')
    await ended
    const film = Buffer.concat(parts)
    const colours = DIRECTIONS.map((): number[][] => [])
    // Points come row by row: point 17 is column 5 and belongs to the second direction, with bytes
    // 51 to 53. An incomplete last point is left out.
    for (let place = 0; place * 3 + 3 <= film.length; place++)
      colours[Math.floor((place % columns) / 4)]!.push([...film.subarray(place * 3, place * 3 + 3)])
    return colours
  }
}

async function showOn(direction: Direction, monitor: number): Promise<void> {
  const place = monitors.places[monitor]!
  const run = (request: object) =>
    studio.page.evaluate((given) => window.lyrStudio2!.output.command(given), request as { type: string })
  const displays = (await run({ type: 'displays' })) as readonly { id: string; bounds: { x: number } }[]
  // The place on the desktop is what the studio's list and the test's own list have in common, so
  // the display is found by its left edge.
  const displayId = displays.find(({ bounds }) => bounds.x === place.x)?.id
  if (direction !== 'main')
    await run({ type: 'physical-configure', outputId: direction, configuration: { sourceMode: 'independent' } })
  // A busy machine may need a second start.
  const isShown = () => run({ type: 'physical-follow-program', outputId: direction, displayId }).then(Boolean, () => false)
  await until(isShown, { what: `The output of ${direction}` })
}

const pages = async () => (await processesOf(studio.folder)).filter(({ command }) => command.includes('--type=renderer')).length

/** How bright the picture is that each direction took last. */
const onAir = new Map<Direction, number>()

/** With a patience the operator does not wait for the end of the take: he does something else after so many milliseconds. */
async function take(direction: Direction, number: number, patience?: number): Promise<boolean> {
  const all = shown.get(direction)!
  const { id, level } = all[number % all.length]!
  // Without its picture on preview a take would bring something else on air, so none is ordered.
  if (!(await order(direction, 'scene.preview.assign.v1', { materialId: id }))) return false
  const transition = number % 3 === 0 ? { type: 'dissolve', durationMs: 250 } : { type: 'cut', durationMs: 0 }
  // The map is updated when the take ends, even if the caller has gone on long before.
  const taken = order(direction, 'scene.take.v1', { transition }).then((isTaken) => {
    if (isTaken) onAir.set(direction, level)
    return isTaken
  })
  // An impatient caller gets false after the pause, whatever becomes of the take.
  return patience === undefined ? taken : sleep(patience, false)
}

async function showsWhatIsOnAir(): Promise<void> {
  for (const [channel, direction] of DIRECTIONS.entries()) {
    const { x, width, height } = monitors.places[channel + 1]!
    const level = onAir.get(direction)!
    const look = async () => {
      // The colour is read as hexadecimal pairs: for channel 1 "00b400" gives b4, which is 180. An
      // empty answer gives NaN, which fails the comparison, so the wait goes on.
      const [colour = ''] = await monitors.colors([[x + width / 2, height / 2]])
      return Math.abs(Number.parseInt(colour.slice(channel * 2, channel * 2 + 2), 16) - level) < 10
    }
    await until(look, { what: `${level} on ${direction}` })
  }
}

/** Nothing but its own colour, and never nothing, on any display that was there all the time. */
function expectNoForeignPicture(colours: readonly (readonly number[][])[], unplugged?: Direction): void {
  for (const [channel, direction] of DIRECTIONS.entries()) {
    if (direction === unplugged) continue
    // For the red direction [113, 0, 0] passes, while [105, 0, 0] is too dark and [180, 40, 0] has
    // too much green. A dissolve between two of its shades stays within the limits; black does
    // not.
    const foreign = colours[channel]!.filter((colour) =>
      colour.some((value, index) => (index === channel ? value < LEVELS[0] - 10 : value > 10)),
    )
    // An empty film has no foreign points either, so it must not count as a success.
    expect(colours[channel]!.length).toBeGreaterThan(0)
    expect(foreign.slice(0, 5), direction).toEqual([])
  }
}

test(
  'three directions change at once, some takes give way to others, and no display ever shows a foreign picture',
  { timeout: 180_000 + TAKES * 15_000 },
  async () => {
    // One after the other, each direction gets a picture before its output opens, so no display
    // starts empty.
    for (const [index, direction] of DIRECTIONS.entries()) {
      // Drawn by a page.
      await until(() => take(direction, 1))
      await showOn(direction, index + 1)
    }
    await showsWhatIsOnAir()
    // Filming starts only when all displays show their picture; the dark time before that would
    // count as foreign.
    const endWatch = watch()
    const before = await pages()
    await Promise.all(
      DIRECTIONS.map(async (direction) => {
        // Takes 3, 8, 13 and so on are not waited for: number 3 goes on after 111 ms, number 8
        // after 296 % 200 = 96 ms. The next order then meets one that may still be running.
        for (let number = 1; number <= TAKES; number++)
          await take(direction, number, number % 5 === 3 ? (number * 37) % 200 : undefined)
        // The last take is repeated until it succeeds, so the map holds a definite level for the
        // comparison below.
        await until(() => take(direction, TAKES + 1))
      }),
    )
    await showsWhatIsOnAir()
    expectNoForeignPicture(await endWatch())
    // While one picture is on air, another one is drawn and a third one prepared ahead.
    expect(await pages()).toBeLessThanOrEqual(before + DIRECTIONS.length * 2)
  },
)

test.each(['hidden', 'operator'])('the show goes on while the browser of its %s pages ends', async (name) => {
  const endWatch = watch()
  // The browser's main process names the folder of its pages with no --type= after it; its helper
  // processes have one and are passed over. The shell that may have started it is left out below.
  const isBrowser = new RegExp(`chromium.*pages/${name}(?!.*--type=)`)
  const browser = (await processesOf(studio.folder)).find(({ command }) => isBrowser.test(command) && !command.startsWith('sh '))
  process.kill(browser!.id, 'SIGKILL')
  // The old page died with its browser. The helpers read the shared variable at each call, so they
  // all use the new page from here on.
  if (name === 'operator') studio = { ...studio, page: await studio.reconnect() }
  // One is read, the next one drawn by a page.
  for (const number of [5, 6]) {
    // Number 5 is entry 0, the PNG, and number 6 is entry 1, the GIF.
    await Promise.all(DIRECTIONS.map((direction) => until(() => take(direction, number))))
    await showsWhatIsOnAir()
  }
  expectNoForeignPicture(await endWatch())
})

test('a display that goes away and comes back has its picture again, and the others never blink', async () => {
  const endWatch = watch()
  // Place 2 belongs to physical-1, because place 0 is the display that no direction uses.
  await monitors.unplug(2)
  const isLost = async () =>
    (
      (await studio.page.evaluate(() => window.lyrStudio2!.output.command({ type: 'physical-list' }))) as readonly {
        id: string
        state: string
      }[]
    ).some(({ id, state }) => id === 'physical-1' && state === 'lost')
  // Plugging in before the studio has noticed the loss would test nothing.
  await until(isLost, { what: 'The loss of the display' })
  await monitors.plug(2)
  // No take happened in between, so the map still holds the old level and the picture must return
  // by itself.
  await showsWhatIsOnAir()
  expectNoForeignPicture(await endWatch(), 'physical-1')
})
