import { spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { openColourWindow } from '../../tests/colour-window.ts'
import { startMonitors } from '../../tests/monitors.ts'
import { playCameras } from '../../tests/played-cameras.ts'
import { startStudio } from '../../tests/studio.ts'
import { coresOf } from './studio-use.ts'

const SIZE = { width: 1920, height: 1080 }
const SECONDS = 10
const WINDOWS = 20
/** The clock of a picture has so many milliseconds. */
const ROUND = 2 ** 16
/** Two rows of 640 points. */
const LOOK = 1280

/** What stands on the display: how old it is, and whether it ever went back. */
async function watchClock(display: string, { x, y }: { readonly x: number; readonly y: number }, seconds: number) {
  const row = [
    '-f',
    'x11grab',
    '-draw_mouse',
    '0',
    '-framerate',
    '240',
    '-video_size',
    '640x2',
    '-i',
    `${display}+${x},${y + 20}`,
  ]
  const output = ['-fps_mode', 'passthrough', '-f', 'rawvideo', '-pix_fmt', 'gray', '-']
  const look = spawn('ffmpeg', ['-v', 'fatal', ...row, ...output], { stdio: ['ignore', 'pipe', 'inherit'] })
  const ages: number[] = []
  let last: number | undefined
  let falling = 0
  let rest = Buffer.alloc(0)
  look.stdout.on('data', (chunk: Buffer) => {
    const now = Date.now()
    const looks = Buffer.concat([rest, chunk])
    const whole = looks.length - (looks.length % LOOK)
    rest = looks.subarray(whole)
    if (whole === 0) return
    // The newest look.
    const squares = Array.from({ length: 16 }, (_, bit) => looks[whole - LOOK + bit * 40 + 20] ?? 0)
    const time = squares.reduce((sum, light, bit) => sum + (light > 128 ? 1 << bit : 0), 0)
    if (time === last) return
    if (last !== undefined && (time - last + ROUND) % ROUND > ROUND / 2) falling++
    last = time
    ages.push(((now % ROUND) - time + ROUND) % ROUND)
  })
  await sleep(seconds * 1000)
  look.kill()
  ages.sort((a, b) => a - b)
  return { pictures: ages.length, falling, middle: ages[ages.length >> 1] ?? NaN, oldest: ages.at(-1) ?? NaN }
}

/** Live sources: how late a camera is on the display of the hall, and what it costs to look at all that there is. */
export const rows = async () => {
  const monitors = await startMonitors([{ width: 1600, height: 900 }, SIZE])
  const { display } = monitors
  const windows: Awaited<ReturnType<typeof openColourWindow>>[] = []
  const studio = await startStudio({ display })
  try {
    const { page } = studio
    const play = await playCameras(page)
    const camera = { id: 'cam', label: 'Camera', colour: '#234', modes: [[SIZE.width, SIZE.height, 60]] } as const
    await play('plug', { ...camera, clock: true })
    await page.locator('.efir-btn').click()

    // What the played camera itself costs belongs to nobody.
    await page.evaluate(async () => {
      const stream = await navigator.mediaDevices.getUserMedia({ video: { deviceId: { exact: 'cam' } } })
      setTimeout(() => stream.getTracks().forEach((track) => track.stop()), 13_000)
    })
    await sleep(2000)
    const idle = await coresOf(studio, SECONDS)
    await sleep(2000)

    await page.locator('#sourcesModeBtn').click()
    await page.locator('.source-choice-card', { hasText: 'Camera' }).click()
    await page.locator('#captureMaterials .media-item').click()
    await page.locator('#previewFrame > video').waitFor()
    await page.locator('#sceneTake').click()
    await sleep(3000)
    const busy = await coresOf(studio, SECONDS)
    const seen = await watchClock(display, monitors.places[1] ?? { x: 0, y: 0 }, SECONDS)

    // What the played camera itself costs belongs to nobody.
    await play('plug', { ...camera, still: true })
    await page.locator('#sourcesModeBtn').click()
    await sleep(3000)
    const before = await coresOf(studio, SECONDS)
    for (let index = 0; index < WINDOWS; index++)
      windows.push(await openColourWindow(display, { title: `Window ${index}`, colour: index * 0x0c0804 }))
    // The desktop takes a moment to list them.
    await sleep(2000)
    await page.locator('#sourcesWorkspacePane').getByText('Обновить', { exact: true }).click()
    await page.locator('.source-choice-card').nth(WINDOWS).waitFor()
    await sleep(5000)
    const thumbnails = await coresOf(studio, SECONDS)
    return [
      { name: `camera 1080p60 on the display of the hall: pictures in ${SECONDS} s`, value: seen.pictures, unit: '' },
      { name: '  an older picture after a newer one', value: seen.falling, unit: '', goal: '<= 0' },
      { name: '  from its frame to the display', value: seen.middle, unit: 'ms', goal: '<= 100' },
      { name: '  the latest of them', value: seen.oldest, unit: 'ms' },
      { name: '  the studio busier than without it', value: busy - idle, unit: 'cores', goal: '<= 1' },
      { name: `thumbnails of ${WINDOWS} windows`, value: thumbnails - before, unit: 'cores', goal: '<= 0.25' },
    ]
  } finally {
    await studio.dispose()
    for (const window of windows) window.close()
    await monitors.dispose()
  }
}
