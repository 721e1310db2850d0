/*
 * Listens at the output of a sound server to two tones, 440 Hz from a film and 880 Hz from another
 * program, and checks which of them arrives and how loud. The first test joins a decoder, a sound
 * page and the program by hand; the second goes through a whole studio. Sound needs time to start
 * and to fade, so most levels are polled until they fit.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { openDecoder } from './decoder.ts'
import { dropFiles } from './drop-files.ts'
import { openSoundDesk } from './sound-desk.ts'
import { openSoundServer, SAMPLE_RATE, type SoundServer } from './sound-server.ts'
import { startStudio, temporaryFolder } from './studio.ts'

/**
 * Levels are in decibels, and a tone that is off may leave a little noise behind.
 */
const SILENT = expect.toSatisfy((level: number) => level < -35)
/** Of the film's tone, and of a program that plays at half its height. */
const FILM = expect.closeTo(-18, 0)
/**
 * Half the height is 20 * log10(0.5), about -6.02. With precision 0 the level may be off by less
 * than 0.5.
 */
const PROGRAM = expect.closeTo(-6, 0)
const settled = { timeout: 60_000 }

function makeFilm(folder: string): string {
  const film = join(folder, 'film.mp4')
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=25', '-f', 'lavfi', '-i', `sine=440:r=${SAMPLE_RATE}`]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-t', '60', '-preset', 'ultrafast', '-c:a', 'aac', film])
  return film
}

let server: SoundServer
let folder: string
let film: string
beforeAll(async () => {
  server = await openSoundServer()
  folder = await temporaryFolder()
  film = makeFilm(folder)
})
afterAll(async () => {
  await server?.close()
  await rm(folder, { recursive: true, force: true })
})

/** What the hall hears of both tones. */
const hall = () => server.listen('hall', 440, 880)

test('a film and another program reach the hall by way of the page, and only so', async () => {
  const desk = await openSoundDesk()
  onTestFinished(desk.dispose)
  const transport = loadFrameTransport()
  const receiver = transport.createReceiver()
  const decoder = await openDecoder(desk.shell, transport, receiver)
  // Has to agree with the film made above: 60 seconds at 25 pictures a second are 1500.
  const clip = { width: 320, height: 180, duration: 60, trimEnd: 60, frameCount: 1500, frameRate: '25/1' }
  await decoder.play(film, clip)
  const program = server.play(880)
  // The decoder is already playing, yet its tone must be missing, while the program still goes
  // straight to the hall.
  await vi.waitFor(async () => expect(await hall()).toEqual([SILENT, PROGRAM]), settled)
  // Asked again until it succeeds, as the program may not be known to the sound system yet.
  await vi.waitFor(() => desk.listenTo('program', program.pid ?? 0), settled)
  await desk.listenTo('film', decoder.worker.pid ?? 0)
  // The program keeps its level although it now goes by way of the page. A direct path left open
  // beside it would add to the tone and shift the level.
  await vi.waitFor(async () => expect(await hall()).toEqual([FILM, PROGRAM]), settled)

  await desk.ask({ type: 'stop', sourceId: 'film' })
  // Stopping one source must leave the other as it was.
  await vi.waitFor(async () => expect(await hall()).toEqual([SILENT, PROGRAM]), settled)
  await expect(desk.ask({ type: 'shutdown' })).resolves.toEqual({ ok: true, errors: [] })
  await vi.waitFor(() => expect(server.control('list', 'short', 'sinks').trim().split('\n')).toHaveLength(1), settled)
  program.kill()
})

test('a film is heard on Program and not on Preview, and again after the sound process was lost', async () => {
  const studio = await startStudio()
  onTestFinished(studio.dispose)
  const { page } = studio
  await dropFiles(page, [film])
  await page.locator('.media-item.ready:visible .media-preview').click()
  await page.locator('#previewMeta').getByText('film.mp4').waitFor()
  // The film is on Preview by now, as the line above has waited for its name there.
  expect(await hall()).toEqual([SILENT, SILENT])
  await page.locator('#sceneTake').click()
  await vi.waitFor(async () => expect(await hall()).toEqual([FILM, SILENT]), settled)

  // Looks among the children of the studio by command line, and gives an empty string when there
  // is none.
  const soundProcess = () =>
    spawnSync('pgrep', ['-P', String(studio.process.pid), '-f', 'звук приложений'], { encoding: 'utf8' }).stdout.trim()
  const lost = soundProcess()
  process.kill(Number(lost), 'SIGKILL')
  // Neither the old id nor an empty string will do: a new process has to be there.
  await vi.waitFor(() => expect([lost, '']).not.toContain(soundProcess()), settled)
  // What the lost one had sent is over after this.
  await hall()
  await vi.waitFor(async () => expect(await hall()).toEqual([FILM, SILENT]), settled)
})
