import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { addAllOf } from '../../tests/choose-file.ts'
import { makeNumberedVideo } from '../../tests/decoder.ts'
import { startMonitors } from '../../tests/monitors.ts'
import { startStudio, type Studio, until } from '../../tests/studio.ts'
import { findProgram, PROGRAM } from './program-frames.ts'
import { useOf } from './studio-use.ts'

/** MINUTES=60 npm run bench -- on-air */
const MINUTES = Number(process.env['MINUTES'] ?? 1)
const SECONDS_PER_TAKE = 10
/** So long the browser keeps pictures that it has shown: only then it holds as much as it ever will. */
const SETTLING_MINUTES = Math.min(6, MINUTES)

const transport = loadFrameTransport()

/** Milliseconds from the beat of a frame until it is here, and the longest time that the program had none. */
async function ageOfFrames(program: FrameProviderHandle, seconds = 20) {
  const ages: number[] = []
  let last = { generation: 0, timestamp: 0 }
  let gap = 0
  const end = transport.follow(program, ({ generation, textureInfo: { timestamp = 0 }, release }) => {
    release()
    // What was missed here says nothing about the program.
    if (generation === last.generation + 1) gap = Math.max(gap, (timestamp - last.timestamp) / 1000)
    last = { generation, timestamp }
    ages.push((Number(process.hrtime.bigint() / 1000n) - timestamp) / 1000)
  })
  await sleep(seconds * 1000)
  end()
  return { age: ages.toSorted((a, b) => a - b)[ages.length >> 1] ?? NaN, gap }
}

function makeMaterials(folder: string): string {
  const materials = join(folder, 'materials')
  mkdirSync(materials)
  makeNumberedVideo(join(materials, 'film.mp4'), PROGRAM)
  for (const color of ['red', 'blue']) {
    const picture = ['-f', 'lavfi', '-i', `color=${color}:s=4000x2250,format=rgb24`, '-frames:v', '1']
    execFileSync('ffmpeg', ['-v', 'error', ...picture, join(materials, `${color}.png`)])
  }
  return materials
}

/** Takes one card after another, the film with a dissolve. */
async function take({ page }: Studio, number: number): Promise<void> {
  const cards = page.locator('.media-item:visible')
  await cards.nth(number % (await cards.count())).click()
  await page.locator(number % 2 ? '#sceneTake' : '#takeEffect1').click()
}

/** A show in small: everything that it needs at its end it must have needed soon after its beginning. */
export const rows = async () => {
  const monitors = await startMonitors([{ width: 1600, height: 900 }, PROGRAM])
  const studio = await startStudio({ display: monitors.display })
  // A machine that is busy with other things may keep a click waiting.
  studio.page.setDefaultTimeout(300_000)
  try {
    await addAllOf(studio, makeMaterials(studio.folder))
    await until(async () => (await studio.page.locator('.media-item.ready:visible').count()) === 3, { what: 'The import' })
    await studio.page.locator('.efir-btn').click()
    let number = 0
    const takeFor = async (minutes: number) => {
      for (const end = performance.now() + minutes * 60_000; performance.now() < end; number++) {
        await take(studio, number)
        await sleep(SECONDS_PER_TAKE * 1000 - 200)
        if (number % 60 === 59) console.log(`after ${number + 1} takes`, useOf(studio))
      }
      // The same things on air whenever it is measured: a round of all cards that ends with a still picture.
      do {
        await take(studio, number)
        await sleep(3000)
      } while (number++ % 3 !== 0)
    }
    await takeFor(SETTLING_MINUTES)
    const program = await findProgram()
    const measure = async () => ({ ...useOf(studio), ...(await ageOfFrames(program)) })
    const before = await measure()
    console.log('at the beginning', before)
    await takeFor(MINUTES)
    const after = await measure()
    console.log('at the end', after)
    const name = `${MINUTES} min on air, a take every ${SECONDS_PER_TAKE} s`
    return [
      {
        name: `${name}: processes more than at the beginning`,
        value: after.processes - before.processes,
        unit: '',
        goal: '<= 0',
      },
      { name: '  file handles', value: after.handles - before.handles, unit: '', goal: '<= 10' },
      { name: '  memory of all processes', value: after.megabytes - before.megabytes, unit: 'MB', goal: '<= 100' },
      { name: '  shared pictures', value: after.pictures - before.pictures, unit: 'MB', goal: '<= 50' },
      { name: '  age of a frame at the beginning', value: before.age, unit: 'ms' },
      { name: '  age of a frame at the end', value: after.age, unit: 'ms' },
      { name: '  longest time without a frame at the end', value: after.gap, unit: 'ms' },
    ]
  } finally {
    await studio.dispose()
    await monitors.dispose()
  }
}
