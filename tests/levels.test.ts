import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dropFiles } from './drop-files.ts'
import { openSoundServer, SAMPLE_RATE, type SoundServer } from './sound-server.ts'
import { startStudio, type Studio } from './studio.ts'

const settled = { timeout: 60_000 }
const SILENT = expect.toSatisfy((level: number) => level < -55)

let server: SoundServer
let studio: Studio
const failures: Error[] = []
beforeAll(async () => {
  server = await openSoundServer()
  studio = await startStudio()
  studio.page.on('pageerror', (error) => failures.push(error))
  // The tone is as loud as a file can be.
  const sound = `aevalsrc='sin(1000*2*PI*t)|sin(1000*2*PI*t)':s=${SAMPLE_RATE}:d=120`
  const files = { 'tone.wav': ['-f', 'lavfi', '-i', sound], 'film.mp4': ['-f', 'lavfi', '-i', 'testsrc2=r=25:s=320x180:d=120'] }
  for (const [name, inputs] of Object.entries(files)) {
    const own = name === 'film.mp4' ? ['-f', 'lavfi', '-i', `sine=440:r=${SAMPLE_RATE}:d=120`, '-preset', 'ultrafast'] : []
    execFileSync('ffmpeg', ['-v', 'error', ...inputs, ...own, join(studio.folder, name)])
  }
  await dropFiles(
    studio.page,
    Object.keys(files).map((name) => join(studio.folder, name)),
  )
  await studio.page.locator('.media-item.ready:visible').nth(1).waitFor()
})
afterAll(async () => {
  await studio?.dispose()
  await server?.close()
})

const card = (name: string) => studio.page.locator('.media-item:visible', { hasText: name })
/** What the left bar of a card says, in decibels. */
const bar = async (of: Locator) => Number(await of.getByRole('meter', { name: 'Левый канал' }).getAttribute('aria-valuenow'))
const hall = async (frequency: number) => (await server.listen('hall', frequency))[0]

test.each([
  ['tone.wav', 1000, 0],
  ['film.mp4', 440, -18],
])('the strip of %s shows what is heard, its fader sets it, and its mute silences it', async (name, frequency, level) => {
  const { page } = studio
  await card(name).locator('.media-preview').click()
  await page.locator('#previewMeta').getByText(name).waitFor()
  await page.locator('#sceneTake').click()
  await card(name).getByRole('button', { name: 'Уровень звука материала' }).click()
  await vi.waitFor(async () => expect(await bar(card(name))).toBeCloseTo(level, -0.5), settled)
  await vi.waitFor(async () => expect(await hall(frequency)).toBeCloseTo(level, -0.5), settled)
  if (level === 0) await card(name).getByText('Пик').waitFor()

  const fader = card(name).getByRole('slider', { name: 'Громкость материала' })
  const { x, y, width, height } = (await fader.boundingBox()) ?? expect.fail('The fader has no place')
  await page.mouse.move(x + width / 2, y + 5)
  await page.mouse.down()
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 10 })
  await page.mouse.up()
  expect(Number(await fader.inputValue())).toBeCloseTo(50, -1)
  const quieter = level + 20 * Math.log10(Number(await fader.inputValue()) / 100)
  await vi.waitFor(async () => expect(await hall(frequency)).toBeCloseTo(quieter, -0.5), settled)
  await vi.waitFor(async () => expect(await bar(card(name))).toBeCloseTo(quieter, -0.5), settled)

  const mute = card(name).locator('[data-material-control="sound"]')
  await mute.click()
  await vi.waitFor(async () => expect(await hall(frequency)).toEqual(SILENT), settled)
  await vi.waitFor(async () => expect(await bar(card(name))).toBe(-60), settled)
})

test('a strip goes on quietly when its material has left the air', () => expect(failures).toEqual([]))

test('the clip of an overlay is heard while it is seen', async () => {
  const overlay = (fields: object) =>
    studio.page.evaluate(
      (command) => window.lyrStudio2!.overlayCommands.handle({ ...command, commandId: crypto.randomUUID(), createdAt: 'now' }),
      { ...fields, slot: 1 },
    )
  const clip = join(studio.folder, 'clip.mp4')
  const inputs = ['-f', 'lavfi', '-i', 'color=s=320x180:d=60', '-f', 'lavfi', '-i', `sine=660:r=${SAMPLE_RATE}:d=60`]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-preset', 'ultrafast', clip])
  const source = { uri: 'file:clip', lastKnownPath: clip }
  await overlay({ type: 'overlay.slot.put.v1', overlay: { kind: 'video', source, hasAudio: true, loop: true } })
  expect(await hall(660)).toEqual(SILENT)
  // Its file has to be loaded first.
  await vi.waitFor(() => overlay({ type: 'overlay.slot.show.v1' }))
  await vi.waitFor(async () => expect(await hall(660)).toBeCloseTo(-18, -0.5))
  await overlay({ type: 'overlay.slot.hide.v1' })
  await vi.waitFor(async () => expect(await hall(660)).toEqual(SILENT))
})
