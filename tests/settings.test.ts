/*
 * Works the sound settings of the studio by keyboard and mouse and measures at a sound server what
 * really comes out. A steady tone goes on Program before the tests and is the source for the hall
 * and for the microphone; a made-up sound desk gives the other input. Server, studio and the open
 * panel are shared, and the last test needs the microphone that an earlier one installs.
 */
import { execFileSync, spawn } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dropFiles } from './drop-files.ts'
import { levelOf, openSoundServer, SAMPLE_RATE, type SoundServer } from './sound-server.ts'
import { startStudio, temporaryFolder, type Studio } from './studio.ts'

const TONE = 440
const DESK_CHANNELS = 'aux0,aux1,aux2,aux3'
const MICROPHONE = 'studio.lyr.conference-audio'
/**
 * A matcher and not a number, so it can stand where `toEqual` expects a level.
 */
const SILENT = expect.toSatisfy((level: number) => level < -55)

let folder: string
let server: SoundServer
let studio: Studio
beforeAll(async () => {
  folder = await temporaryFolder()
  server = await openSoundServer()
  const map = [`channel_map=${DESK_CHANNELS}`, 'channels=4']
  server.control('load-module', 'module-null-sink', 'sink_name=desk', ...map)
  // What is played into the sink comes back from its monitor as an input of four channels. Without
  // remix=no the server could mix them, and one channel could no longer be told from another.
  const channels = [...map, `master_channel_map=${DESK_CHANNELS}`, 'remix=no']
  server.control('load-module', 'module-remap-source', 'source_name=desk_in', 'master=desk.monitor', ...channels)
  studio = await startStudio({ folder: join(folder, 'studio') })
  const tone = join(folder, 'tone.wav')
  // Fifteen minutes, so that the tone does not end before the tests do.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `sine=${TONE}:r=${SAMPLE_RATE}:d=900`, tone])
  await dropFiles(studio.page, [tone])
  await studio.page.locator('.media-item.ready:visible .media-preview').click()
  await studio.page.locator('#previewMeta').getByText('tone.wav').waitFor()
  await studio.page.locator('#sceneTake').click()
})
afterAll(async () => {
  await studio?.dispose()
  await server?.close()
  await rm(folder, { recursive: true, force: true })
})

/**
 * A function, because `studio` has no value yet when the file is loaded.
 */
const panel = () => studio.page.locator('#appSettingsPanel')
/**
 * Listens again until the level fits. The list must hold exactly one level, and `level` may be a
 * matcher.
 */
const heard = (output: string, level: unknown, frequency = TONE) =>
  vi.waitFor(async () => expect(await server.listen(output, frequency)).toEqual([level]))

async function open(section: string, pane: string): Promise<void> {
  if (!(await panel().isVisible())) await studio.page.locator('#appSettingsBtn').click()
  await panel().locator(`[data-app-settings-tab=${section}]`).first().click()
  await panel().locator(`[data-audio-section=${pane}]`).click()
}

test('the keyboard opens the settings, lends the panel of the outputs and comes back to where it began', async () => {
  const { page } = studio
  const button = page.locator('#appSettingsBtn')
  await button.press('Enter')
  await page.keyboard.press('Shift+Tab')
  await panel().locator('[data-app-settings-tab=screens]').press('Enter')
  await panel().locator('#outputSettingsPanel').waitFor()
  await panel().locator('[data-output-close]').press('Enter')
  await panel().waitFor({ state: 'hidden' })
  await button.press('Enter')
  await panel().locator('#outputSettingsPanel').waitFor()
  await page.keyboard.press('Escape')
  expect(await button.evaluate((element) => element === document.activeElement)).toBe(true)
  // The panel of the outputs is at home again and opens by itself.
  await page.locator('#outputSettingsBtn').click()
  // The same panel is lent to the settings, so it is a direct child of the body only after it was
  // given back.
  await page.locator('body > #outputSettingsPanel').waitFor()
})

test('a press in the matrix raises what the hall hears by one decibel, however fast the presses come', async () => {
  await open('audio', 'matrix')
  await heard('hall', expect.closeTo(-18, 0))
  const level = studio.page.getByLabel('Уровень Материалы, Эфир / зал, дБ')
  const louder = panel().locator('td', { has: level }).getByLabel('Увеличить уровень на 1 дБ')
  await louder.press('Enter')
  // One digit means within 0.05, so the start is taken as about -18.07 and one press gives -17.07.
  // The check before it, with no digits, allows 0.5.
  await heard('hall', expect.closeTo(-17.07, 1))
  // The three clicks run in one go in the page, with no time for an answer between them. Each must
  // still count: -17.07 and 3 make -14.07, and the field ends at 1 + 3 = 4, which the refused 20
  // must not change.
  await louder.evaluate((button: HTMLElement) => [1, 2, 3].forEach(() => button.click()))
  await heard('hall', expect.closeTo(-14.07, 1))
  await level.fill('20')
  await level.press('Enter')
  await panel().getByText('Изменение не применено: Неверный уровень или состояние связи.').waitFor()
  expect(await level.inputValue()).toBe('4')
})

test('another program takes the studio for its microphone and hears what was chosen for it', async () => {
  await open('audio', 'virtual')
  const pane = panel().locator('[data-conference-settings]')
  await pane.getByText('Установить вход').click()
  await pane.getByText('Включить отправку').click()
  await pane.getByText('Отправка включена').waitFor()

  async function listen(): Promise<number> {
    const format = ['--format=float32le', `--rate=${SAMPLE_RATE}`, '--channels=1', '--latency-msec=20']
    const call = spawn('parec', ['-d', MICROPHONE, ...format], { env: server.environment, stdio: ['ignore', 'pipe', 'ignore'] })
    const chunks: Buffer[] = []
    for await (const chunk of call.stdout) {
      chunks.push(chunk as Buffer)
      // Four bytes a sample and one channel, so this is a little more than one second.
      if (Buffer.concat(chunks).length > SAMPLE_RATE * 4) break
    }
    call.kill()
    // The copy gives a buffer that starts at 0, which a Buffer need not do. The offset is in
    // bytes: twice the rate is half a second, so the beginning is skipped, and 4800 samples are
    // measured. With too little sound this throws, and `waitFor` tries again.
    return levelOf(new Float32Array(new Uint8Array(Buffer.concat(chunks)).buffer, SAMPLE_RATE * 2, 4800), TONE)
  }
  // Still -18, though the hall was raised by 4: the matrix level for the hall does not reach the
  // microphone.
  await vi.waitFor(async () => expect(await listen()).toBeCloseTo(-18, 0))
  await pane.getByLabel('Материалы основного экрана').click()
  await vi.waitFor(async () => expect(await listen()).toEqual(SILENT))
})

test('one channel of a sound desk comes into the hall, and no other', async () => {
  const format = ['--format=float32le', `--rate=${SAMPLE_RATE}`, '--channels=4', `--channel-map=${DESK_CHANNELS}`]
  const desk = spawn('pacat', ['--playback', '-d', 'desk', ...format], {
    env: server.environment,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  // Killing the player breaks the pipe while sound may still be waiting, and an error without a
  // listener would be thrown.
  desk.stdin.on('error', () => undefined)
  const tones = [500, 600, 700, 800].map((frequency) => (2 * Math.PI * frequency) / SAMPLE_RATE)
  // Samples of the four channels take turns: `at` 6 is channel 6 % 4 = 2, so 700 Hz, in frame 6 >>
  // 2 = 1. The whole lasts 120 seconds.
  const sound = Float32Array.from({ length: SAMPLE_RATE * 4 * 120 }, (_, at) => 0.1 * Math.sin(tones[at % 4]! * (at >> 2)))
  desk.stdin.write(Buffer.from(sound.buffer))

  await open('audio', 'virtual')
  const pane = panel().locator('[data-hardware-audio-settings]')
  await pane.getByText('Добавить вход').click()
  const card = pane.locator('.input-card')
  // Counted from one, so this is the channel with 700 Hz; 600 Hz is its neighbour.
  await card.getByLabel('Канал', { exact: true }).selectOption('3')
  await card.getByLabel('Эфир').check()
  await card.getByRole('button', { name: 'Включить' }).click()
  await card.getByText('Принимается звук').waitFor()
  await heard('hall', expect.closeTo(-17, 0), 700)
  // Where sound is late on a busy machine there is a little of everything.
  await heard(
    'hall',
    expect.toSatisfy((level: number) => level < -35),
    600,
  )
  desk.kill()
})

test('the microphone of the studio is there again after the sound server was restarted', async () => {
  await server.restart()
  // Nothing is pressed after the restart, so the microphone must return without help from the
  // page.
  await vi.waitFor(() => expect(server.control('list', 'short', 'sources')).toContain(MICROPHONE))
})
