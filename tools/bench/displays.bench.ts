import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { addAllOf } from '../../tests/choose-file.ts'
import { makeNumberedVideo, numberInRow } from '../../tests/decoder.ts'
import { startMonitors } from '../../tests/monitors.ts'
import { startStudio, type Studio, until } from '../../tests/studio.ts'
import { type DisplayEye, openDisplayEye } from '../../tests/display-eye.ts'
import { watchMachine } from './machine-stalls.ts'
import { PROGRAM } from './program-frames.ts'
import { coresOf } from './studio-use.ts'

/** MINUTES=10 npm run bench -- displays */
const MINUTES = Number(process.env['MINUTES'] ?? 1)
const OUTPUTS = ['main', 'physical-1', 'physical-2']
const SECONDS = 10
const PRESSES = 15
/** Of the film that repeats. */
const FRAMES = 600
const FRAME_MS = 1000 / 60
/** A frame that was due while the machine stood still is missed some pictures later. */
const ON_ITS_WAY = 100

type Monitors = Awaited<ReturnType<typeof startMonitors>>

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN

function makeMaterials(folder: string): string {
  const materials = join(folder, 'materials')
  mkdirSync(materials)
  for (const colour of ['blue', 'red']) {
    const picture = ['-f', 'lavfi', '-i', `color=${colour}:s=1920x1080,format=rgb24`, '-frames:v', '1']
    execFileSync('ffmpeg', ['-v', 'error', ...picture, join(materials, `${colour}.png`)])
  }
  const short = join(folder, 'short.mp4')
  makeNumberedVideo(short, PROGRAM)
  const repeated = ['-stream_loop', String(6 * (MINUTES + 3)), '-i', short, '-an', '-c', 'copy']
  execFileSync('ffmpeg', ['-v', 'error', ...repeated, join(materials, 'film.mp4')])
  return materials
}

async function take({ page }: Studio, name: string): Promise<void> {
  await page.locator('.media-item:visible', { hasText: name }).click()
  // TAKE takes what stands on Preview, and a film needs a moment to get there.
  await sleep(1000)
  await page.locator('#sceneTake').click()
  await sleep(3000)
}

async function command({ page }: Studio, request: { readonly type: string; readonly [field: string]: unknown }) {
  return page.evaluate((given) => window.lyrStudio2?.output.command(given), request)
}

async function showEverywhere(studio: Studio, { places }: Monitors): Promise<void> {
  const displays = (await command(studio, { type: 'displays' })) as readonly { id: string; bounds: { x: number } }[]
  for (const [index, outputId] of OUTPUTS.entries()) {
    const displayId = displays.find(({ bounds }) => bounds.x === places[index + 1]?.x)?.id
    if (index > 0) await command(studio, { type: 'physical-configure', outputId, configuration: { sourceMode: 'main' } })
    await command(studio, { type: 'physical-follow-program', outputId, displayId })
  }
}

/** Milliseconds from the press of the mouse until the picture on the display is another one. */
async function timeToDisplay({ page }: Studio, eye: DisplayEye, left: number): Promise<number> {
  const look = async () => (await eye.row(left + 960, 540, 1)).readUInt32LE()
  const before = await look()
  const pressed = page.evaluate(
    () =>
      new Promise<number>((resolve) => addEventListener('mousedown', () => resolve(Date.now()), { once: true, capture: true })),
  )
  const click = page.locator('#sceneTake').click()
  while ((await look()) === before) await sleep(1)
  const changed = Date.now()
  await click
  await sleep(500)
  return changed - (await pressed)
}

/** When frames of the film never stood on a display, where each stands until the next one comes. */
async function missedOnDisplay(eye: DisplayEye, left: number): Promise<readonly number[]> {
  const missed: number[] = []
  let shown: number | undefined
  let seen = 0
  let lookedAt = performance.now()
  for (const over = lookedAt + MINUTES * 60_000; lookedAt < over; await sleep(3)) {
    const number = numberInRow(await eye.row(left, 20, 640))
    const now = performance.now()
    // What was missed here says nothing about the display.
    if (now - lookedAt > FRAME_MS / 2) shown = undefined
    lookedAt = now
    if (number === shown) continue
    const gap = shown === undefined ? 0 : ((number - shown + FRAMES) % FRAMES) - 1
    missed.push(...Array.from({ length: gap }, () => performance.timeOrigin + now))
    shown = number
    seen++
  }
  if (seen < FRAMES) throw new Error('The film does not stand on the display')
  return missed
}

/** What a display missed, and what of it while the machine itself went on. */
async function missesOf(eye: DisplayEye, left: number) {
  const machine = watchMachine()
  try {
    const missed = await missedOnDisplay(eye, left)
    const own = missed.filter((time) => !machine.stalls.some(({ from, to }) => from < time && to > time - ON_ITS_WAY))
    return { missed: missed.length, own: machine.isWatching() ? own.length : NaN }
  } finally {
    machine.end()
  }
}

/** What the audience's displays cost, how soon they follow the operator, and whether they miss anything. */
export const rows = async () => {
  const monitors = await startMonitors([{ width: 1600, height: 900 }, PROGRAM, PROGRAM, PROGRAM])
  const studio = await startStudio({ display: monitors.display })
  const eye = await openDisplayEye(monitors.display)
  const left = monitors.places[1]?.x ?? 0
  studio.page.setDefaultTimeout(300_000)
  try {
    await addAllOf(studio, makeMaterials(studio.folder))
    await until(async () => (await studio.page.locator('.media-item.ready:visible').count()) === 3, { what: 'The import' })
    await take(studio, 'film')
    const unseen = await coresOf(studio, SECONDS)
    await showEverywhere(studio, monitors)
    await sleep(3000)
    const film = await coresOf(studio, SECONDS)
    await take(studio, 'blue')
    const still = await coresOf(studio, SECONDS)
    await studio.page.locator('.media-item:visible', { hasText: 'red' }).click()
    await sleep(1000)
    const times: number[] = []
    for (let press = 0; press < PRESSES; press++) times.push(await timeToDisplay(studio, eye, left))
    await take(studio, 'film')
    const { missed, own } = await missesOf(eye, left)
    const film60 = 'a film of 60 frames/s on three displays'
    return [
      { name: 'a still on three displays of 1080p, the whole studio', value: still, unit: 'cores', goal: '< 0.2' },
      { name: `${film60}: more than on none`, value: film - unseen, unit: 'cores', goal: '<= 0.3' },
      { name: '  the whole studio', value: film, unit: 'cores' },
      { name: 'press on TAKE to the new picture on the display', value: median(times), unit: 'ms', goal: '< 60' },
      { name: '  the longest', value: Math.max(...times), unit: 'ms' },
      { name: `${film60}: frames that a display missed in ${MINUTES} min`, value: missed, unit: '' },
      { name: '  of them while the machine itself went on', value: own, unit: '', goal: '<= 0' },
    ]
  } finally {
    eye.close()
    await studio.dispose()
    await monitors.dispose()
  }
}
