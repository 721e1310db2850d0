/*
 * Plays a film whose pictures carry their own numbers, and reads from a virtual display which
 * number the audience sees. Orders go through the bridge in the studio's page, and an eye on the
 * display reads the result from outside the studio. The tests build on one another: they share the
 * studio, the imported film and its settings, and some begin with the position in which the one
 * before has stopped. The studio is replaced when its page crashes or its process is killed, so
 * the helpers look it up anew at every call.
 */
import { spawnSync } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { VideoSettingsPatch } from '#contracts/video/video-settings-patch.ts'
import { chooseFile } from './choose-file.ts'
import { makeNumberedVideo, numberInRow } from './decoder.ts'
import { type DisplayEye, openDisplayEye } from './display-eye.ts'
import { startMonitors } from './monitors.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

const SCREEN = { width: 1920, height: 1080 }
/**
 * Turns seconds into picture numbers: a film of 4 seconds has the numbers 0 to 99.
 */
const FPS = 25
const settled = { timeout: 60_000 }

let folder: string
let monitors: Awaited<ReturnType<typeof startMonitors>>
let eye: DisplayEye
let studio: Studio
let film: string
beforeAll(async () => {
  folder = await temporaryFolder()
  makeNumberedVideo(join(folder, 'film.mp4'), { ...SCREEN, seconds: 4, fps: FPS })
  monitors = await startMonitors([{ width: 1600, height: 900 }, SCREEN])
  eye = await openDisplayEye(monitors.display)
  await openStudio()
  const location = join(folder, 'film.mp4')
  film = (await order<{ material: { id: string } }>('material.video.import.v1', { location, catalogScope: 'studio' })).material.id
}, 240_000)
afterAll(async () => {
  eye?.close()
  await studio?.dispose()
  await monitors?.dispose()
  await rm(folder, { recursive: true, force: true })
})

async function openStudio(): Promise<void> {
  studio = await startStudio({ folder, display: monitors.display })
  const run = (request: object) =>
    studio.page.evaluate((given) => window.lyrStudio2!.output.command(given), request as { type: string })
  const displays = (await run({ type: 'displays' })) as readonly { id: string; bounds: { x: number } }[]
  // The studio has its own ids for displays, so the second monitor is found by where it begins
  // from the left.
  const displayId = displays.find(({ bounds }) => bounds.x === monitors.places[1]?.x)?.id
  // A busy machine may need a second start.
  const isShown = () => run({ type: 'physical-follow-program', outputId: 'main', displayId }).then(Boolean, () => false)
  await until(isShown, { what: 'The output' })
}

function order<Answer>(type: string, payload: object): Promise<Answer> {
  const stamp = { commandId: crypto.randomUUID(), correlationId: 'films', createdAt: new Date().toISOString() }
  // The prefix of the type chooses the port, and scene orders also get the direction they are
  // meant for. For other types the spread of false adds nothing.
  return studio.page.evaluate(
    (given) => window.lyrStudio2![given.type.startsWith('scene.') ? 'sceneCommands' : 'videoCommands'].handle<Answer>(given),
    { type, version: 1, ...stamp, payload, ...(type.startsWith('scene.') && { directionId: 'main' }) },
  )
}

const change = (patch: Partial<VideoSettingsPatch>) => order('video.settings.update.v1', { materialId: film, patch })
const control = (action: string) => order('video.playback.control.v1', { materialId: film, surface: 'program', action })
const seek = (positionSeconds: number) =>
  order('video.seek.v1', { materialId: film, surface: 'program', positionSeconds, purpose: 'playback' })

/**
 * Assigns the film to Preview first, because the take brings to Program what stands there.
 */
async function take(): Promise<void> {
  await order('scene.preview.assign.v1', { materialId: film })
  await order('scene.take.v1', { transition: { type: 'cut', durationMs: 0 } })
}

/** The number of the picture that the audience sees. */
const seen = async () => numberInRow(await eye.row(monitors.places[1]?.x ?? 0, 20, 640))
const shows = (number: number) => expect.poll(seen, settled).toBe(number)

/** The pictures that the audience sees one after another, until there were so many. A busy machine leaves some out. */
async function watch(count: number): Promise<readonly number[]> {
  // Neighbours in this list always differ, because a number is added only when it has changed. The
  // first one comes before any change, so a count of 60 ends with 61 numbers and 60 steps.
  const numbers = [await seen()]
  await until(
    async () => {
      const number = await seen()
      if (number !== numbers.at(-1)) numbers.push(number)
      return numbers.length > count
    },
    { limit: settled.timeout, what: `${count} pictures` },
  )
  return numbers
}

test('a film repeats in its order, and the scale names the picture that stands on the display', async () => {
  await change({ loop: true })
  await take()
  // More changes than the film has pictures, so its end has to be passed at least once.
  const numbers = await watch(120)
  // Keeps the numbers reached by going back. From 97 to 2 keeps 2, which is a repeat; from 80 to
  // 78 would keep 78 and fail the limit of 50 below, as pictures out of order should.
  const backward = numbers.filter((number, index) => index > 0 && number < (numbers[index - 1] ?? 0))
  expect(backward.length).toBeGreaterThan(0)
  expect(Math.max(...backward)).toBeLessThan(2 * FPS)
  await control('pause')
  // These are the pictures 75, 10 and 49. The last position stays, and the next test expects to
  // find it again.
  for (const position of [3, 0.4, 1.96]) {
    await seek(position)
    await shows(position * FPS)
  }
})

test('a page whose process ended shows again where its film was paused', async () => {
  const session = await studio.page.context().newCDPSession(studio.page)
  // Listens before the crash is ordered, so that the event cannot be missed.
  const end = studio.page.waitForEvent('crash')
  // The page that should answer is gone, so the answer is not awaited and its failure is dropped.
  session.send('Page.crash').catch(() => undefined)
  await end
  // Only the page is new; the process and the way to dispose of it are carried over.
  studio = { ...studio, page: await studio.reconnect() }
  await expect.poll(() => studio.page.locator('#programProgress').inputValue(), settled).toBe('1.96')
})

/** Within its second second. */
function expectForthAndBack(numbers: readonly number[]): void {
  // From second 1 up to but not including second 2: the pictures 25 to 49.
  expect(numbers.filter((number) => number < FPS || number >= 2 * FPS)).toEqual([])
  // The slice shifts the list by one, so the number at the same index in the full list is the one
  // before.
  const steps = numbers.slice(1).map((number, index) => Math.sign(number - (numbers[index] ?? 0)))
  // More than single steps: a film that only repeats jumps back once a round.
  expect(steps.filter((step) => step < 0).length).toBeGreaterThan(10)
  // Sixty steps of a film that merely repeats 25 pictures would hold two or three jumps back if
  // none is left out.
  expect(steps.filter((step) => step > 0).length).toBeGreaterThan(10)
}

test('a film that plays forth and back is where it was when the studio was killed, and goes on', async () => {
  await change({ pingPong: true, trimStart: 1, trimEnd: 2 })
  await control('play')
  expectForthAndBack(await watch(60))
  await control('pause')
  // Picture 35, well away from both ends of the cut, so a film that starts over cannot be taken
  // for it.
  await seek(1.4)
  await shows(1.4 * FPS)
  await studio.page.getByRole('button', { name: 'Сохранить проект как' }).click()
  await chooseFile(studio, join(folder, 'Показ'))
  await studio.page.getByRole('heading', { name: 'Показ' }).waitFor()
  // Cannot be caught, so the studio has no chance to save anything on its way out.
  studio.process.kill('SIGKILL')
  await studio.exited

  await openStudio()
  await studio.page.locator('#recentProjectsBtn').click()
  await studio.page.locator('#recentProjects').getByText('Показ').click()
  // The film comes back on the display without a new take, and at its old place.
  await shows(1.4 * FPS)
  await control('play')
  expectForthAndBack(await watch(60))
})

/** The decoders that have a film open: those on the stages. A saved project plays its own copy. */
function decoders(): readonly number[] {
  const children = spawnSync('pgrep', ['-P', String(studio.process.pid)], { encoding: 'utf8' })
    .stdout.trim()
    .split('\n')
  // Every open file of a process is a link in its fd folder, and find compares where the links
  // lead. The star also matches slashes, so copies in folders below count too.
  const files = [...children.map((id) => `/proc/${id}/fd`), '-lname', `${folder}/*.mp4`]
  const found = spawnSync('find', files, { encoding: 'utf8' }).stdout.matchAll(/^\/proc\/(\d+)/gm)
  return [...found].map(([, id]) => Number(id))
}

test('the last picture of a film stays when its decoder is lost on air, which is told once, and the next take works', async () => {
  await change({ pingPong: false, loop: true, trimStart: 0, trimEnd: null })
  await take()
  await watch(20)
  // The handle keeps the list itself in the page, so later looks at it see what has been added
  // since.
  const failures = await studio.page.evaluateHandle(() => {
    const told: unknown[] = []
    window.lyrStudio2!.videoEvents.subscribe<{ type: string; surface?: string }>(({ type, surface }) => {
      if (type === 'video.runtime.failed.v1' && surface === 'program') told.push(type)
    })
    return told
  })
  const lost = decoders()
  // Without this check an empty list would kill nothing, and the wait below would fail for a
  // misleading reason.
  expect(lost.length).toBeGreaterThan(0)
  for (const id of lost) process.kill(id, 'SIGKILL')
  await expect.poll(() => failures.evaluate((told) => told.length), settled).toBe(1)
  await studio.page.locator('.notice:visible', { hasText: 'Видео «film.mp4» остановилось' }).waitFor()
  expect(await seen()).toBeGreaterThan(0)
  await take()
  await watch(20)
  // Still one after another take and twenty more pictures, so the loss was not told again.
  expect(await failures.evaluate((told) => told.length)).toBe(1)
})

test('a film that plays once goes on without a jump while its end is moved, and stops there', async () => {
  await change({ loop: false })
  await control('pause')
  await seek(0)
  // Starts from a known picture that is on the display, not from wherever the last test has left
  // the film.
  await shows(0)
  await control('play')
  // Not awaited yet: the end has to be moved while the pictures are being watched.
  const watching = watch(10)
  await change({ trimEnd: 3 })
  const numbers = await watching
  // Equal to its own sorted copy means that the film never went back.
  expect(numbers).toEqual(numbers.toSorted((a, b) => a - b))
  // The end itself is not shown: with 3 seconds the last picture is 74, as 75 would begin at the
  // end.
  await shows(3 * FPS - 1)
})
