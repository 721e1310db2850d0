import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startStudio, type Studio } from '../../tests/studio.ts'
import { coresOf } from './studio-use.ts'

const PRESSES = 9
const SECONDS = 5

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

const put = ({ page }: Studio, slot: number, overlay: object) =>
  page.evaluate(
    (command) => window.lyrStudio2.overlayCommands.handle({ ...command, commandId: crypto.randomUUID(), createdAt: 'now' }),
    { type: 'overlay.slot.put.v1', slot, overlay },
  )

/** From the press of a quick button until the middle of the operator's Program, which follows the hall's, looks different. */
const timeToAir = ({ page }: Studio, slot: number) =>
  page.evaluate(async (number) => {
    const program = document.querySelector('#programFrame')?.getBoundingClientRect()
    const surfaces = [...document.querySelectorAll<HTMLCanvasElement>('canvas[data-surface]')]
    const shown = surfaces.find((one) => one.getBoundingClientRect().width > 100)
    const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
    if (!program || !shown || !context) throw new Error('The page shows no program.')
    const look = () => {
      context.drawImage(shown, shown.width / 2, shown.height / 2, 1, 1, 0, 0, 1, 1)
      return context.getImageData(0, 0, 1, 1).data.join()
    }
    const before = look()
    const start = performance.now()
    document.querySelector<HTMLElement>(`[data-overlay-quick-slot="${number}"]`)?.click()
    while (look() === before && performance.now() - start < 5000) await new Promise(requestAnimationFrame)
    return performance.now() - start
  }, slot)

async function pressTimes(studio: Studio, slot: number): Promise<number> {
  const times: number[] = []
  for (let press = 0; press < PRESSES; press++) {
    times.push(await timeToAir(studio, slot))
    await sleep(700)
    await studio.page.locator(`[data-overlay-quick-slot="${slot}"]`).click()
    await sleep(700)
  }
  return median(times)
}

async function cores(studio: Studio): Promise<number> {
  await sleep(1500)
  return coresOf(studio, SECONDS)
}

/** How soon overlays are on air, and what they cost the machine while they are. */
export const rows = async () => {
  const studio = await startStudio()
  try {
    const clip = join(studio.folder, 'clip.mp4')
    const source = ['-f', 'lavfi', '-i', 'color=lime:s=1920x1080:r=30:d=60']
    execFileSync('ffmpeg', ['-loglevel', 'error', ...source, '-c:v', 'libx264', '-preset', 'ultrafast', clip])
    const title = { kind: 'lower-third', text: 'Андрей Лебедев', subtitle: 'ведущий', background: '#00aa00', width: 40 }
    await put(studio, 1, title)
    await put(studio, 2, { kind: 'video', source: clip })
    await put(studio, 3, { ...title, effect: 'wander' })
    await sleep(2000)
    const titleTime = await pressTimes(studio, 1)
    const clipTime = await pressTimes(studio, 2)

    const idle = await cores(studio)
    const toggle = (slot: number) => studio.page.locator(`[data-overlay-quick-slot="${slot}"]`).click()
    await toggle(1)
    const still = await cores(studio)
    await toggle(1)
    await toggle(3)
    const moving = await cores(studio)
    return [
      { name: 'press on a slot to its title on Program', value: titleTime, unit: 'ms', goal: '< 100' },
      { name: 'press on a slot to its clip on Program', value: clipTime, unit: 'ms', goal: '< 300' },
      { name: 'a still title on air', value: Math.max(0, still - idle), unit: 'cores', goal: '< 0.03' },
      { name: 'a moving title on air', value: moving - idle, unit: 'cores', goal: '< 0.6' },
    ]
  } finally {
    await studio.dispose()
  }
}
