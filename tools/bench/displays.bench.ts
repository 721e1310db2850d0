import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { addAllOf } from '../../tests/choose-file.ts'
import { startMonitors } from '../../tests/monitors.ts'
import { startStudio, type Studio, until } from '../../tests/studio.ts'
import { coresOf } from './studio-use.ts'

const SCREEN = { width: 1920, height: 1080 }
const OUTPUTS = ['main', 'physical-1', 'physical-2']
const SECONDS = 10
const PRESSES = 15

type Monitors = Awaited<ReturnType<typeof startMonitors>>

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN

function makeMaterials(folder: string): string {
  const materials = join(folder, 'materials')
  mkdirSync(materials)
  const make = (source: string, name: string, ...options: string[]) =>
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, ...options, join(materials, name)])
  for (const colour of ['blue', 'red']) make(`color=${colour}:s=1920x1080,format=rgb24`, `${colour}.png`, '-frames:v', '1')
  make('testsrc2=s=1920x1080:r=60:d=60', 'film.mp4', '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p')
  return materials
}

async function take({ page }: Studio, name: string): Promise<void> {
  await page.locator('.media-item:visible', { hasText: name }).click()
  await page.locator('#sceneTake').click()
  await sleep(1500)
}

async function command(
  { page }: Studio,
  request: { readonly type: string; readonly [field: string]: unknown },
): Promise<unknown> {
  return page.evaluate((given) => window.lyrStudio2.output.command(given), request)
}

async function showEverywhere(studio: Studio, { places }: Monitors): Promise<void> {
  const displays = (await command(studio, { type: 'displays' })) as readonly { id: string; bounds: { x: number } }[]
  for (const [index, outputId] of OUTPUTS.entries()) {
    const displayId = displays.find(({ bounds }) => bounds.x === places[index + 1]?.x)?.id
    if (index > 0) await command(studio, { type: 'physical-configure', outputId, configuration: { sourceMode: 'main' } })
    await command(studio, { type: 'physical-follow-program', outputId, displayId })
  }
}

/** Milliseconds from the press of the mouse until the hall's display has changed its colour. */
async function timeToDisplay({ page }: Studio, { display, places }: Monitors): Promise<number> {
  const place = `${display}+${places[1]?.x},540`
  const source = ['-f', 'x11grab', '-framerate', '500', '-draw_mouse', '0', '-video_size', '16x2', '-i', place]
  const camera = spawn('ffmpeg', ['-v', 'error', '-fflags', 'nobuffer', ...source, '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let colour: number | undefined
  let changed = 0
  camera.stdout.on('data', (pixels: Buffer) => {
    const now = pixels[pixels.length - 3]
    if (colour !== undefined && now !== colour && changed === 0) changed = Date.now()
    colour = now
  })
  await until(() => colour !== undefined, { what: 'A look at the display' })
  await sleep(300)
  const pressed = page.evaluate(
    () =>
      new Promise<number>((resolve) => addEventListener('mousedown', () => resolve(Date.now()), { once: true, capture: true })),
  )
  await page.locator('#sceneTake').click()
  await until(() => changed > 0, { what: 'The take' })
  camera.kill()
  return changed - (await pressed)
}

/** What the audience's displays cost, and how soon they follow the operator. */
export const rows = async () => {
  const monitors = await startMonitors([{ width: 1600, height: 900 }, SCREEN, SCREEN, SCREEN])
  const studio = await startStudio({ display: monitors.display })
  studio.page.setDefaultTimeout(300_000)
  try {
    await addAllOf(studio, makeMaterials(studio.folder))
    await until(async () => (await studio.page.locator('.media-item.ready:visible').count()) === 3, { what: 'The import' })
    await take(studio, 'film')
    const film = await coresOf(studio, SECONDS)
    await showEverywhere(studio, monitors)
    await sleep(3000)
    const shownFilm = await coresOf(studio, SECONDS)
    await take(studio, 'blue')
    await sleep(3000)
    const still = await coresOf(studio, SECONDS)
    await studio.page.locator('.media-item:visible', { hasText: 'red' }).click()
    const times: number[] = []
    for (let press = 0; press < PRESSES; press++) times.push(await timeToDisplay(studio, monitors))
    return [
      { name: 'a still on three displays of 1080p, the whole studio', value: still, unit: 'cores', goal: '< 0.2' },
      {
        name: 'a film of 60 frames/s on three displays: more than on none',
        value: shownFilm - film,
        unit: 'cores',
        goal: '<= 0.3',
      },
      { name: 'press on TAKE to the new picture on the display', value: median(times), unit: 'ms', goal: '< 60' },
    ]
  } finally {
    await studio.dispose()
    await monitors.dispose()
  }
}
