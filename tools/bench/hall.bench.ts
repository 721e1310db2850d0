import { execFileSync } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { dropFiles } from '../../tests/drop-files.ts'
import { openSoundServer, SAMPLE_RATE } from '../../tests/sound-server.ts'
import { startStudio, temporaryFolder, type Studio } from '../../tests/studio.ts'
import { type Stall, watchMachine } from './machine-stalls.ts'

/** MINUTES=10 npm run bench -- hall */
const MINUTES = Number(process.env['MINUTES'] ?? 1)
const BUSY_THREADS = Number(process.env['BUSY'] ?? 2 * availableParallelism())
/** The first two standstills of a machine let the outputs find out how much they need in store. */
const SETTLING_SECONDS = Number(process.env['SETTLING'] ?? 120)
const HEARD_AFTER_MS = 5_000
/** A steady tone is never so quiet for so long, in samples. */
const QUIET = 0.0005
const QUIET_FOR = 48
/** Milliseconds that a stall may lie before the hole it makes: what was in store is heard first, and recorders are late. */
const STORE = 400

const KINDS = {
  'a film': ['film.mov', '-f', 'lavfi', '-i', 'testsrc2=s=1280x720:r=60', '-preset', 'ultrafast', '-c:a', 'pcm_s16le'],
  'an audio file': ['tone.wav'],
} as const

/** As long as it takes, out of one minute with whole periods. */
function makeFile(folder: string, [name, ...more]: readonly [string, ...string[]]): string {
  const minute = join(folder, `minute-${name}`)
  const tone = ['-f', 'lavfi', '-i', `sine=440:r=${SAMPLE_RATE}`]
  execFileSync('ffmpeg', ['-v', 'error', ...tone, ...more, '-t', '60', minute])
  const length = String(60 * MINUTES + 60)
  execFileSync('ffmpeg', ['-v', 'error', '-stream_loop', '-1', '-i', minute, '-t', length, '-c', 'copy', join(folder, name)])
  return name
}

async function putOnAir({ page }: Studio, name: string): Promise<void> {
  await page.locator('.media-item.ready:visible', { hasText: name }).locator('.media-preview').click()
  await page.locator('#previewMeta').getByText(name).waitFor()
  await page.locator('#sceneTake').click()
  await page.locator('#programMeta').getByText(name).waitFor()
}

/** Where the tone is missing, in milliseconds from `start`. */
function holesOf(samples: Float32Array, start: number): readonly Stall[] {
  const holes: Stall[] = []
  const timeOf = (sample: number) => start + (sample * 1000) / SAMPLE_RATE
  let quiet = 0
  samples.forEach((sample, index) => {
    if (Math.abs(sample) < QUIET) quiet++
    else {
      if (quiet > QUIET_FOR) holes.push({ from: timeOf(index - quiet), to: timeOf(index) })
      quiet = 0
    }
  })
  return holes
}

const lengthOf = ({ from, to }: Stall) => to - from

/** What the hall hears while every core has more to do than it can. */
export async function rows() {
  const server = await openSoundServer()
  const folder = await temporaryFolder()
  const names = Object.values(KINDS).map((kind) => makeFile(folder, kind))
  const studio = await startStudio()
  studio.page.setDefaultTimeout(120_000)
  const machine = watchMachine()
  const busy = Array.from({ length: BUSY_THREADS }, () => new Worker('for (;;) {}', { eval: true }))
  await sleep(SETTLING_SECONDS * 1000)
  try {
    await dropFiles(
      studio.page,
      names.map((name) => join(folder, name)),
    )
    const found = []
    for (const [index, kind] of Object.keys(KINDS).entries()) {
      await putOnAir(studio, names[index] ?? '')
      await sleep(HEARD_AFTER_MS)
      const { samples, start } = await server.recordInTime('hall', (60 * MINUTES) / names.length)
      const holes = holesOf(samples, start)
      const own = holes.filter(
        (hole) => !machine.stalls.some((stall) => stall.from < hole.to && stall.to > hole.from - STORE && lengthOf(stall) > 20),
      )
      const name = `Sound of ${kind} in the hall, all cores busy for ${MINUTES / names.length} min, after ${SETTLING_SECONDS} s of it`
      found.push(
        { name: `${name}: gaps`, value: holes.length, unit: '' },
        {
          name: '  of them while the machine itself went on',
          value: machine.isWatching() ? own.length : NaN,
          unit: '',
          goal: '<= 0',
        },
        { name: '  missing', value: holes.reduce((sum, hole) => sum + lengthOf(hole), 0), unit: 'ms' },
      )
    }
    const longest = Math.max(0, ...machine.stalls.map(lengthOf))
    return [...found, { name: 'The machine itself stood still for at most', value: longest, unit: 'ms' }]
  } finally {
    machine.end()
    await Promise.all(busy.map((thread) => thread.terminate()))
    await studio.dispose()
    await server.close()
    await rm(folder, { recursive: true, force: true })
  }
}
