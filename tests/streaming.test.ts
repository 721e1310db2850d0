/*
 * Sends the studio's stream to two local RTMP servers and checks what arrives, where the stream
 * keys may show up, and how the studio closes while on air. One studio, set up once through its
 * settings page, serves all tests, and the last one ends it, so their order matters. The studio
 * runs a wrapper in place of ffmpeg, which holds back the finishing of a recording until a marker
 * file appears. That gives the last test time to look at the studio between the order to quit and
 * its exit.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dropFiles } from './drop-files.ts'
import { readFrames } from './encoded-file.ts'
import { openKeyring } from './keyring.ts'
import { startRtmpServer, type RtmpServer } from './rtmp-server.ts'
import { levelOf, openSoundServer, type SoundServer } from './sound-server.ts'
import { processesOf, startStudio, temporaryFolder, until, untilClosed, type Studio } from './studio.ts'

// Four programs of the studio's own and four of the tests' encode, send and receive side by side.
const PATIENCE_MS = 600_000
vi.setConfig({ testTimeout: PATIENCE_MS, hookTimeout: PATIENCE_MS })

/**
 * The position pairs a key with a server: setUp gives the first key to the first server's
 * destination.
 */
const KEYS = ['first-secret-key', 'second-secret-key']

/** Finishes no recording before it is told to, as if that were a long one. */
const SLOW_TOOL = `#!/bin/sh
case "$*" in *"-copyts -i"*) until [ -e "$0.go" ]; do sleep 0.1; done;; esac
exec ffmpeg "$@"
`

let folder: string
let tool: string
let sound: SoundServer
let studio: Studio
let servers: readonly RtmpServer[]
/**
 * Filled once the helpers run and called after the studio is gone, so that it does not lose its
 * servers or keyring while it still works.
 */
const closers: (() => unknown)[] = []

beforeAll(async () => {
  folder = await temporaryFolder()
  const film = join(folder, 'film.mp4')
  const inputs = ['-f', 'lavfi', '-i', 'color=red:s=320x180:r=25', '-f', 'lavfi', '-i', 'sine=440:r=48000']
  // This is the ffmpeg of the system; the wrapper is written afterwards. The film lasts 600
  // seconds, as long as one test may take.
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-t', '600', '-preset', 'ultrafast', '-c:a', 'aac', film])
  tool = join(folder, 'ffmpeg')
  // The studio starts the wrapper as a program, so it needs the right to execute. Its own call of
  // ffmpeg goes through PATH and so finds the real one.
  writeFileSync(tool, SLOW_TOOL, { mode: 0o755 })
  sound = await openSoundServer()
  const keyring = await openKeyring()
  servers = [await startRtmpServer(folder), await startRtmpServer(folder)]
  closers.push(sound.close, keyring.close, ...servers.map(({ kill }) => kill))
  const environment = { ...keyring.environment, LYR_FFMPEG_PATH: tool }
  // A folder below the common one keeps the film, the wrapper and the servers' files out of what
  // the studio owns, which the search for keys and the look at the videos go through.
  studio = await startStudio({ folder: join(folder, 'studio'), environment })
  const { page } = studio
  // A timeout set on the page goes before the shorter one that startStudio sets on its context.
  page.setDefaultTimeout(PATIENCE_MS)
  await dropFiles(page, [film])
  await page.locator('.media-item.ready:visible .media-preview').click()
  await page.locator('#previewMeta').getByText('film.mp4').waitFor()
  await page.locator('#sceneTake').click()
  await page.locator('#programMeta').getByText('film.mp4').waitFor()
  await setUp()
  await page.locator('#streamWorkspaceBtn').click()
})

/** As the operator does it. */
async function setUp(): Promise<void> {
  const { page } = studio
  await page.locator('#appSettingsBtn').click()
  await page.locator('[data-app-settings-tab=stream]').first().click()
  const section = page.locator('[data-app-settings-page=stream]')
  for (const [label, value] of Object.entries({ Ширина: '320', Высота: '180', 'Видео, Кбит/с': '500' }))
    await section.getByLabel(label, { exact: true }).fill(value)
  await section.getByLabel('Кадров в секунду').selectOption('25')
  for (const [index, { endpoint }] of servers.entries()) {
    const card = section.locator('[data-stream-destination]').nth(index)
    // The locator is evaluated anew at each use, so after the click the same position finds the
    // card that was added.
    if (!(await card.isVisible())) await section.getByText('Добавить площадку').click()
    await card.getByLabel('Использовать площадку').check()
    await card.getByLabel('Сервер RTMP/RTMPS').fill(endpoint)
    await card.getByLabel('Ключ трансляции').fill(KEYS[index]!)
  }
  await section.getByText('Сохранить', { exact: true }).click()
  await section.getByText('Настройки сохранены').waitFor()
}
afterAll(async () => {
  await studio?.dispose()
  for (const close of closers) await close()
  await rm(folder, { recursive: true, force: true })
})

const panel = () => studio.page.locator('#streamWorkspacePanel')
const button = () => panel().locator('#streamWorkspaceStatus')
const isOff = () => panel().getByRole('button', { name: 'Начать трансляцию' }).waitFor()

/** Resolves when every server takes a stream. */
const areReached = () => Promise.all(servers.map((server) => server.streamStart()))

/** The last stream that a server got. It waits for the next one in another file. */
const lastOf = (server: RtmpServer) => readFrames(readFileSync(server.files().at(-2)!), [1, 1])

test('two servers get picture and sound of the program, and one that dies is live again by itself', async () => {
  const shaky = servers[1]!
  await button().click()
  await areReached()
  // Nothing on the page is touched between the kill and the second wait, so only the studio itself
  // can bring the stream back. The first server stays up throughout.
  await shaky.kill()
  await shaky.start()
  await areReached()

  // Asked for before the stop, so that an end which comes quickly is not missed.
  const received = servers.map((server) => server.streamEnd())
  await button().click()
  await isOff()
  await Promise.all(received)
  for (const server of servers) {
    const { frames, sound } = lastOf(server)
    // The frame is read as a single pixel. Rounding forgives what the encoder changes: 250, 6, 3
    // becomes 1, 0, 0.
    expect([...frames.at(-1)!.pixels].map((value) => Math.round(value / 255))).toEqual([1, 0, 0])
    // Comparing with a tone that the film does not have makes the check independent of the volume.
    expect(levelOf(sound.samples, 440)).toBeGreaterThan(levelOf(sound.samples, 880) + 20)
  }
})

test('keys stand in no file of the studio and in nothing that it says', () => {
  // Runs after both keys were saved and used. The option -a searches binary files too, and "||
  // true" is needed because grep ends with 1 when it finds nothing, which execFileSync would throw
  // as an error.
  const found = execFileSync('sh', ['-c', `grep -rlaE '${KEYS.join('|')}' '${studio.folder}' || true`], { encoding: 'utf8' })
  expect(found).toBe('')
  expect(studio.output()).not.toMatch(new RegExp(KEYS.join('|')))
})

test('a key that is stored never comes back to the page', async () => {
  const { page } = studio
  const settings = await page.evaluate(() => window.lyrStudio2!.streamSettings.read())
  expect(JSON.stringify(settings)).not.toMatch(new RegExp(KEYS.join('|')))
  const fields = page.locator('[data-stream-secret]')
  // Two empty values also show that both destinations have a field here.
  expect(await fields.evaluateAll((all) => all.map((field) => (field as HTMLInputElement).value))).toEqual(['', ''])
})

test('a start that is taken back, and one taken back twice, leave the stream off', async () => {
  const command = (type: string) => studio.page.evaluate((given) => window.lyrStudio2!.stream.command({ type: given }), type)
  // All five orders go out without waiting for an answer, so stops meet starts that are still
  // under way. Promise.all keeps the order, which makes the last answer that of the last stop.
  const answers = await Promise.all(
    ['stream.start.v1', 'stream.stop.v1', 'stream.stop.v1', 'stream.start.v1', 'stream.stop.v1'].map(command),
  )
  expect(answers.at(-1)).toMatchObject({ state: 'stopped', diagnostics: { active: false, preparing: false } })
  await isOff()
})

test('a studio that is closed on air asks first, is silent at once, says what it still does, and ends stream and file whole', async () => {
  await button().click()
  await areReached()
  await studio.page.evaluate(() => window.lyrStudio2!.record.command({ type: 'record.start.v1' }))
  const received = servers.map((server) => server.streamEnd())
  studio.process.kill('SIGINT')
  await studio.page.getByRole('button', { name: 'Закрыть без сохранения' }).press('Enter')
  const question = await studio.dialog(PATIENCE_MS)
  question.setDefaultTimeout(PATIENCE_MS)
  await question.getByText('Трансляция').waitFor()
  await question.getByText('Запись').waitFor()
  const heard = async () => (await sound.listen('hall', 440))[0]!
  // While the question is open the programme must still sound; only the answer may silence it.
  expect(await heard()).toBeGreaterThan(-40)
  await untilClosed(question, () => question.getByRole('button', { name: 'Остановить и выйти' }).click())
  await studio.page.getByText('Запись завершается…').waitFor()
  await vi.waitFor(async () => expect(await heard()).toBeLessThan(-100))
  // Still running, because the wrapper has not let the recording finish. The silence and the
  // notice before this were therefore seen during the shutdown and not after it.
  expect(studio.process.exitCode).toBe(null)
  // The wrapper looks for its own path with ".go" added, so this file releases it. Written
  // earlier, it could let the studio exit before the checks above.
  writeFileSync(`${tool}.go`, '')
  expect(await studio.exited).toBe(0)
  await Promise.all(received)
  expect(studio.output()).not.toContain('SHUTDOWN FAILED')
  // Exactly one name may stand here, and none with a leading dot, so a leftover beside the
  // finished file fails as well.
  expect(readdirSync(join(studio.folder, 'videos'))).toEqual([expect.stringMatching(/^[^.].*\.mkv$/)])
  // On a busy machine the last sender may need a moment longer than the studio.
  for (const key of KEYS) await until(async () => (await processesOf(key)).length === 0, { what: 'The end of every sender' })
})
