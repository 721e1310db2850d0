/*
 * Drives a running studio with a generated film whose picture encodes its own frame number, so
 * that a test can read off which frame is shown. The setup makes the film with ffmpeg, opens a
 * sound server, a keyring and an RTMP server, and starts the studio with the film chosen. Both
 * tests then work one after the other on that one studio and material. The first compares a trim
 * position with the frame in Preview, the second compares the sound in a recorded file with that
 * in a streamed one.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { coloursOf } from './colours.ts'
import { dropFiles } from './drop-files.ts'
import { readFrames } from './encoded-file.ts'
import { openKeyring } from './keyring.ts'
import { startRtmpServer, type RtmpServer } from './rtmp-server.ts'
import { openSoundServer } from './sound-server.ts'
import { startStudio, temporaryFolder, type Studio } from './studio.ts'

const PATIENCE_MS = 600_000
vi.setConfig({ testTimeout: PATIENCE_MS, hookTimeout: PATIENCE_MS })

/**
 * Ten bits count up to 1023, and 20 seconds at 25 frames make 500 frames, so each frame has a
 * number of its own.
 */
const BITS = 10
const SECONDS = 20
/** Ten columns, each white where the number of the frame has a one. */
const NUMBERED = `nullsrc=s=640x360:r=25:d=${SECONDS},format=gray,geq=lum='255*mod(floor(N/pow(2,floor(X/64))),2)',format=yuv420p`

let folder: string
let studio: Studio
let server: RtmpServer
const closers: (() => unknown)[] = []

beforeAll(async () => {
  folder = await temporaryFolder()
  const film = join(folder, 'numbers.mp4')
  const inputs = ['-f', 'lavfi', '-i', NUMBERED, '-f', 'lavfi', '-i', `sine=440:r=48000:d=${SECONDS}`]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-preset', 'ultrafast', '-c:a', 'aac', film])
  const sound = await openSoundServer()
  const keyring = await openKeyring()
  server = await startRtmpServer(folder)
  closers.push(sound.close, keyring.close, server.kill)
  studio = await startStudio({ folder: join(folder, 'studio'), environment: keyring.environment })
  studio.page.setDefaultTimeout(PATIENCE_MS)
  await dropFiles(studio.page, [film])
  await studio.page.locator('.media-item.ready:visible .media-preview').click()
  await studio.page.locator('#previewMeta').getByText('numbers.mp4').waitFor()
})
afterAll(async () => {
  // The studio goes first, as it uses the servers that are closed after it. It may be undefined
  // here if the setup failed before it started.
  await studio?.dispose()
  for (const close of closers) await close()
  await rm(folder, { recursive: true, force: true })
})

const panel = () => studio.page.locator('.material-settings-panel-v2')

async function open(section: string): Promise<void> {
  await studio.page.locator('.media-item:visible [data-material-settings]').click()
  await studio.page.locator(`[data-material-quick-section="${section}"]`).click()
}

/** The number of the frame that Preview shows. */
async function previewedFrame(): Promise<number> {
  // The middle of each column in percent: bit 0 lies at 5 across, bit 9 at 95, all of them halfway
  // down.
  const places = Array.from({ length: BITS }, (_, bit) => [((bit + 0.5) / BITS) * 100, 50] as const)
  const colours = await coloursOf(studio.page, '#previewFrame', places)
  // Column 0 is the lowest bit. Frame 250 has columns 1, 3, 4, 5, 6 and 7 white: 2 + 8 + 16 + 32 +
  // 64 + 128. The threshold in the middle leaves room for what encoding does to black and white.
  return colours.reduce((sum, colour, bit) => sum + (Number.parseInt(colour, 10) > 127 ? 2 ** bit : 0), 0)
}

test('a trim handle shows on Preview the frame where it stands', async () => {
  const { page } = studio
  await open('playback')
  const handle = panel().locator('input[type="range"][data-video-setting="trimStart"]')
  const start = panel().locator('input[type="number"][data-video-setting="trimStart"]')
  await handle.scrollIntoViewIfNeeded()
  const { x, y, width, height } = (await handle.boundingBox())!
  const cap = 8
  // The centre of the handle travels only the width less one handle, from x + 4 to x + width - 4.
  // Ten seconds of twenty therefore lie exactly in the middle.
  const at = (seconds: number) => [x + cap / 2 + ((width - cap) * seconds) / SECONDS, y + height / 2] as const
  await page.mouse.move(...at(0))
  await page.mouse.down()
  await page.mouse.move(...at(4), { steps: 10 })
  await page.mouse.move(...at(9.5), { steps: 10 })
  await page.mouse.up()
  // A pixel of the slider is too coarse to hit 10 seconds for sure, so the drag ends near it and
  // the arrow keys do the rest, reading the value again after each press.
  while (Number(await start.inputValue()) < 10) await handle.press('ArrowRight')
  while (Number(await start.inputValue()) > 10) await handle.press('ArrowLeft')
  expect(await panel().locator('.material-settings-preview-position').innerText()).toBe('Кадр: 10.0 с')
  // 10 seconds at 25 frames a second is frame 250. It is polled because the picture may follow
  // later than the text.
  await expect.poll(previewedFrame).toBe(250)
})

test('a material that may not be recorded is silent in the recording and heard in the stream', async () => {
  const { page } = studio
  await open('playback')
  // Repeating keeps the film sounding however long the two outputs take to start.
  await panel().getByText('Зациклить видео').click()
  await panel().locator('[data-settings-tab="sound"]').click()
  await panel().getByRole('button', { name: 'Запись' }).click()
  await panel().getByRole('button', { name: 'Закрыть' }).click()
  await page.locator('#sceneTake').click()
  await page.locator('#programMeta').getByText('numbers.mp4').waitFor()

  const recordings = join(folder, 'recordings')
  // The function runs in the page and can't see the variables of the test, so the folder and the
  // endpoint are handed over as an argument.
  await page.evaluate(
    async ([directory, endpoint]) => {
      const profile = { width: 320, height: 180, fps: 25 }
      await window.lyrStudio2!.recordSettings.save({ directory, profile })
      await window.lyrStudio2!.streamSettings.save({
        profile: { ...profile, videoBitrateKbps: 500 },
        destinations: [{ id: 'server', enabled: true, endpoint, secret: 'key' }],
        replaceDestinations: true,
      })
      await window.lyrStudio2!.record.command({ type: 'record.start.v1' })
      await window.lyrStudio2!.stream.command({ type: 'stream.start.v1' })
    },
    [recordings, server.endpoint] as const,
  )
  await server.streamStart()
  await page.waitForTimeout(4000)
  // Asked for before the stop command and awaited only after it, so that the end of the stream
  // can't slip by unseen.
  const received = server.streamEnd()
  await page.evaluate(async () => {
    // A busy machine may end the stream late, which the studio tells. What came before that counts.
    await window.lyrStudio2!.stream.command({ type: 'stream.stop.v1' }).catch(() => undefined)
    await window.lyrStudio2!.record.command({ type: 'record.stop.v1' })
  })
  await received
  const [recorded = ''] = readdirSync(recordings)
  // A reduce, because spreading this many samples into Math.max could exceed the number of
  // arguments a call can take.
  const loudest = (path: string) =>
    readFrames(readFileSync(path), [1, 1]).sound.samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0)
  expect(loudest(server.files().at(-2)!)).toBeGreaterThan(0.05)
  // 0.001 is 60 decibels below full scale: traces left by an encoder may pass, the tone may not.
  expect(loudest(join(recordings, recorded))).toBeLessThan(0.001)
})
