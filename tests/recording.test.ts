/*
 * Records the program of a real studio and measures the files with ffprobe and ffmpeg. Commands go
 * either through the buttons or straight to the record interface of the page, and a test compares
 * the folder before and after to find its new files. The studio is crashed, killed and closed in
 * turn, while the folder with the recordings outlives each process. The order of the tests
 * matters, since the last two deal with a studio that was started again after a kill.
 */
import { execFileSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { isRecording, type RecordOutputSnapshot } from '#contracts/record/record-output-snapshot.ts'
import { addAllOf } from './choose-file.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

let folder: string
let recordings: string
let studio: Studio
beforeAll(async () => {
  // Made here and not by the studio, so that it can be handed to each new studio and is removed
  // after the last one.
  folder = await temporaryFolder()
  recordings = join(folder, 'recordings')
  await openStudio()
  await studio.page.evaluate(
    (directory) => window.lyrStudio2!.recordSettings.save({ directory, profile: { width: 640, height: 360 } }),
    recordings,
  )
})
afterAll(async () => {
  await studio?.dispose()
  await rm(folder, { recursive: true, force: true })
})

/**
 * Also opens the panel, without which the record button could not be pressed.
 */
async function openStudio(): Promise<void> {
  studio = await startStudio({ folder })
  await openPanel()
}

const openPanel = () => studio.page.locator('#streamWorkspaceBtn').click()
const button = (name: string) => studio.page.getByRole('button', { name, exact: true })
const command = (type: string) =>
  studio.page.evaluate((given) => window.lyrStudio2!.record.command<RecordOutputSnapshot>({ type: given }), type)
/**
 * Names with a leading dot are included; callers that want finished files leave them out
 * themselves.
 */
const filesOf = async (end: string) => (await readdir(recordings)).filter((name) => name.endsWith(end))
/**
 * Undefined for a file that has gone in the meantime, where statSync would otherwise throw.
 */
const sizeOf = (name: string) => statSync(join(recordings, name), { throwIfNoEntry: false })?.size

/** What the sound of a fiftieth of a second takes as it is written. */
const SHORTEST_SOUND = 960 * 8

/** How many frames a file really has, and how long its picture lasts: the sound goes on until the last of it has arrived. */
function measure(name: string) {
  const fields = ['-count_frames', '-select_streams', 'v', '-show_entries', 'stream=nb_read_frames:packet=pts_time']
  const probe = execFileSync('ffprobe', ['-v', 'error', ...fields, '-of', 'json', join(recordings, name)])
  const { streams, packets } = JSON.parse(probe.toString())
  const times = packets.map(({ pts_time: time }: { pts_time: string }) => Number(time))
  // The time runs from the first picture to the last: 61 frames at 30 a second give 2 seconds and
  // a rate of 30.5. A file with one picture lasts 0 seconds.
  return { frames: Number(streams[0].nb_read_frames), seconds: Math.max(...times) - Math.min(...times) }
}

/** The colour in the middle of a file's last picture. On a busy machine its sound may last longer. */
function lastColour(name: string): readonly number[] {
  // Decodes the last three seconds and shrinks each picture to one pixel, so that a picture is
  // three bytes.
  const end = ['-sseof', '-3', '-i', join(recordings, name), '-vf', 'scale=1:1']
  const pixels = execFileSync('ffmpeg', ['-v', 'error', ...end, '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'])
  // The last three bytes are the last picture. Rounding to 0 or 1 absorbs the losses of the
  // encoding: 2, 0, 250 becomes 0, 0, 1.
  return [...pixels.subarray(-3)].map((value) => Math.round(value / 255))
}

test('one button records what is on air, from its press to the next', async () => {
  const { page } = studio
  const pictures = join(folder, 'pictures')
  await mkdir(pictures)
  const picture = ['-f', 'lavfi', '-i', 'color=blue:s=640x360,format=rgb24', '-frames:v', '1', join(pictures, 'blue.png')]
  execFileSync('ffmpeg', ['-v', 'error', ...picture])
  await button('Начать запись').click()
  await button('Остановить запись').waitFor()
  expect(await page.locator('#streamModeLine').innerText()).toBe('Только локальная запись · зеркало студии')

  await button('Закрыть').click()
  await addAllOf(studio, pictures)
  await page.locator('.media-item.ready:visible .media-preview').click()
  // The take must wait until the preview has its picture.
  await page.locator('#previewFrame > img').waitFor()
  await page.locator('#sceneTake').click()
  await page.waitForTimeout(2000)
  await openPanel()
  await button('Остановить запись').click()
  await button('Начать запись').waitFor()
  // Names with a dot are listed too, so an empty rest also rules out leftovers of the recording.
  const [name = '', ...others] = await readdir(recordings)
  expect(others).toEqual([])
  const { frames, seconds } = measure(name)
  // How many a busy machine leaves out is judged by the bench.
  expect(frames / seconds).toBeLessThan(31.5)
  expect(frames / seconds).toBeGreaterThan(15)
  // Blue went on air after the recording had begun, so the end of the file shows that it follows
  // the program.
  expect(lastColour(name)).toEqual([0, 0, 1])
})

test('stopping, starting and stopping again at any moment ends in one state and leaves nothing half', async () => {
  const before = await readdir(recordings)
  // The commands are sent without waiting for one another. The start may be answered before or
  // after the stop has overtaken it, hence two allowed states, but both stops must find it
  // completed.
  const [start, stop, again] = await Promise.all(['start', 'stop', 'stop'].map((verb) => command(`record.${verb}.v1`)))
  expect([start!.state, stop!.state, again!.state]).toEqual([
    expect.stringMatching(/configured|completed/),
    'completed',
    'completed',
  ])
  // A recording stopped in the moment of its start must not add a visible file.
  await until(async () => (await readdir(recordings)).filter((name) => !name.startsWith('.')).length === before.length)

  await command('record.start.v1')
  // The stop ends the running recording, the first start begins another and the second start joins
  // that one.
  const [stopped, started, joined] = await Promise.all(['stop', 'start', 'start'].map((verb) => command(`record.${verb}.v1`)))
  expect([stopped!.state, started!.state, joined!.state]).toEqual(['completed', 'recording', 'recording'])
  const { lastResult } = await command('record.stop.v1')
  // Without a result the name is empty, and the measuring fails on the folder itself.
  expect(measure(lastResult?.path.split('/').at(-1) ?? '').frames).toBeGreaterThan(0)
})

test("a recording that ended with the operator's page goes on in another file when it is back, also when it is lost again at once", async () => {
  const before = await filesOf('.mkv')
  await command('record.start.v1')
  await studio.page.waitForTimeout(2000)
  // The second crash follows as soon as the page is back, when the new recording may not have
  // begun yet.
  for (const _loss of ['while it records', 'while it begins anew']) {
    const session = await studio.page.context().newCDPSession(studio.page)
    session.send('Page.crash').catch(() => undefined)
    studio = { ...studio, page: await studio.reconnect() }
  }
  // The text of the button tells the state: it offers to stop once the recording runs again.
  const stateNow = () => studio.page.evaluate(() => document.querySelector('#streamWorkspaceRecordBtn')?.textContent)
  await until(async () => (await stateNow()) === 'Остановить запись', { what: 'The next file' })
  await studio.page.waitForTimeout(2000)
  expect((await command('record.stop.v1')).state).toBe('completed')
  const added = await until(
    async () => {
      const names = (await filesOf('.mkv')).filter((name) => !before.includes(name))
      // One that was cut off before its first sound stays for the recovery.
      const made = names.filter((name) => !name.startsWith('.') || (sizeOf(name) ?? SHORTEST_SOUND) >= SHORTEST_SOUND)
      // A name with a dot that holds enough sound, 960 * 8 = 7680 bytes or more, is still being
      // finished, so undefined asks for another round. One of 5000 bytes is passed over. A file
      // that vanished after the listing counts as large enough, which also leads to a fresh look.
      return made.some((name) => name.startsWith('.')) ? undefined : made.toSorted()
    },
    { what: 'The end of every file' },
  )
  // Between the two losses there may have been time for a short one.
  expect(added.length).toBeGreaterThan(1)
  // The first and the last file each had about two seconds to record; those between may be shorter
  // and are not measured.
  expect([added.at(0), added.at(-1)].map((name = '') => measure(name).seconds > 1)).toEqual([true, true])
})

test('a recording that died with the studio is offered by the next one and plays to its end', async () => {
  await command('record.start.v1')
  await studio.page.waitForTimeout(6000)
  // SIGKILL leaves the process no chance to close its file, unlike the SIGTERM in the last test.
  studio.process.kill('SIGKILL')
  await studio.exited
  await studio.dispose()

  studio = await startStudio({ folder })
  await studio.page.getByRole('heading', { name: 'Восстановление записей' }).waitFor()
  // Listed after the new start and before the press, so that the difference is what the recovery
  // made.
  const before = await filesOf('.mkv')
  await studio.page.getByRole('button', { name: 'Восстановить запись' }).first().click()
  await studio.page.getByText('Запись восстановлена.').waitFor()
  const added = (await filesOf('.mkv')).filter((name) => !before.includes(name))
  // Of about six seconds more than four must be there. The list with a single true also proves
  // that just one file was added.
  expect(added.map((name) => measure(name).seconds > 4)).toEqual([true])
})

test('a studio that closes while it records finishes the file first', async () => {
  // Either button may be there, depending on what the recovery dialog still has to offer.
  await studio.page
    .getByRole('button', { name: 'Позже' })
    .or(studio.page.getByRole('button', { name: 'Закрыть' }))
    .first()
    .click()
  const before = await filesOf('.mkv')
  // A studio that has only just started may have no program yet on a busy machine.
  const started = await until(() => command('record.start.v1').catch(() => undefined))
  // A refusal says why.
  expect(started).toMatchObject({ state: expect.toSatisfy(isRecording), lastError: '' })
  await studio.page.waitForTimeout(2000)
  studio.process.kill('SIGTERM')
  await studio.exited
  // A name that still has its dot would be an unfinished file; leaving those out means that the
  // closing studio must have completed its own.
  const added = (await filesOf('.mkv')).filter((name) => !before.includes(name) && !name.startsWith('.'))
  expect(added.map((name) => measure(name).seconds > 1)).toEqual([true])
})
