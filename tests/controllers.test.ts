import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { chooseFile } from './choose-file.ts'
import { dropFiles } from './drop-files.ts'
import { playControllers } from './played-controllers.ts'
import { openSoundServer, SAMPLE_RATE, type SoundServer } from './sound-server.ts'
import { startStudio, type Studio } from './studio.ts'

const TONE = 440
/** As Linux calls it. */
const APC = 'APC mini mk2 APC mini mk2 Contro'
const [NOTE, FADER] = [0x90, 0xb0]

let server: SoundServer
let studio: Studio
let page: Studio['page']
let desk: Awaited<ReturnType<typeof playControllers>>['desk']
beforeAll(async () => {
  server = await openSoundServer()
  studio = await startStudio()
  ;({ page, desk } = await playControllers(studio))
  const tone = join(studio.folder, 'tone.wav')
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `sine=${TONE}:r=${SAMPLE_RATE}:d=900`, tone])
  await dropFiles(page, [tone])
  await page.locator('.media-item.ready:visible .media-preview').click()
  await page.locator('#previewMeta').getByText('tone.wav').waitFor()
  await page.locator('#sceneTake').click()
})
afterAll(async () => {
  await studio?.dispose()
  await server?.close()
})

const panel = () => page.locator('#appSettingsPanel')
const levelOf = (bus: string) => panel().locator(`[data-audio-level=${bus}]`)

async function openSection(name: string): Promise<void> {
  if (!(await panel().isVisible())) await page.locator('#appSettingsBtn').click()
  await panel().locator(`nav [data-app-settings-tab=${name}]`).first().click()
}

/** By a right click on what the control is to do, as the operator does. */
async function learn(control: Locator, ...message: readonly number[]): Promise<void> {
  await control.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Назначить МИДИ' }).click()
  await desk('say', 'one', [message])
  await page.locator('#midiLearnOverlay').waitFor({ state: 'hidden' })
}

test('a fader that is learnt by a right click moves what the hall hears, and of 500 values a second the last one stays', async () => {
  await desk('plug', 'one', APC)
  await openSection('midi')
  await panel().getByText('Подключить к Студии').click()
  await panel().getByText('Отключить от Студии').waitFor()
  await openSection('audio')
  await learn(levelOf('material'), FADER, 48, 1)
  await vi.waitFor(async () => expect(await server.listen('hall', TONE)).toEqual([expect.closeTo(-18, 0)]))
  const values = Array.from({ length: 1000 }, (_, index) => [FADER, 48, (index * 7) % 128])
  await desk('say', 'one', [...values, [FADER, 48, 64]], 2)
  await vi.waitFor(async () => expect(await server.listen('hall', TONE)).toEqual([expect.closeTo(-18.06 - 5.95, 1)]))
  expect(await levelOf('material').inputValue()).toBe('50')
})

/** The last thing that each light was told: its kind and how it shines. */
async function lights(): Promise<Readonly<Record<number, readonly number[]>>> {
  for (const [kind = 0, key = 0, value = 0, ...more] of await desk('heard', 'one')) {
    if (more.length > 0) shining.clear()
    else shining.set(key, [kind, value])
  }
  return Object.fromEntries(shining)
}
const shining = new Map<number, readonly number[]>()
const press = (key: number) =>
  desk('say', 'one', [
    [NOTE, key, 127],
    [NOTE, key, 0],
  ])

test('its lights follow the player, pads, overlays and mutes, and go out when it is released', async () => {
  const [PLAY, OVERLAY, MUTE, PAD] = [100, 101, 102, 0]
  await openSection('audio')
  await learn(panel().locator('[data-audio-mute=material]'), NOTE, MUTE, 1)
  await openSection('midi')
  await panel().locator('[data-midi-learn-pad="0"]').click()
  await press(PAD)
  await panel().locator('.midi-pad.assigned').waitFor()
  await page.keyboard.press('Escape')
  const song = join(studio.folder, 'tone.wav')
  await page.locator('#playerModeBtn').click()
  await page.locator('#musicWaveform').dblclick()
  await chooseFile(studio, song)
  await learn(page.locator('[data-player-command=play]'), NOTE, PLAY, 1)
  await page.locator('#samplerModeBtn').click()
  await page.locator('[data-pad="1"]').dblclick()
  await chooseFile(studio, song)
  await page.locator('#overlayModeBtn').click()
  await page.locator('#overlayAddTextBtn').click()
  await learn(page.locator('[data-overlay-quick-slot="1"]:enabled'), NOTE, OVERLAY, 1)

  const dark = { [PLAY]: [0x90, 1], [OVERLAY]: [0x90, 1], [MUTE]: [0x90, 1] }
  await vi.waitFor(async () => expect(await lights()).toMatchObject({ ...dark, [PAD]: [0x96, expect.any(Number)] }))
  for (const key of [PLAY, OVERLAY, MUTE, PAD]) await press(key)
  await vi.waitFor(async () =>
    expect(await lights()).toMatchObject({ [PLAY]: [0x90, 2], [OVERLAY]: [0x90, 2], [MUTE]: [0x90, 2] }),
  )
  await vi.waitFor(async () => expect(await lights()).toMatchObject({ [PAD]: [0x96, 0] }))
  await vi.waitFor(async () => expect((await lights())[PAD]?.[1]).toBeGreaterThan(0))
  await openSection('midi')
  await panel().getByText('Отключить от Студии').click()
  await vi.waitFor(async () => expect(await lights()).toEqual({}))
})
