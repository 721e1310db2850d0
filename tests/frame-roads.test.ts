/*
 * Sends numbered pictures through the native mixer and reads the numbers back from an operator
 * page, so that a torn, repeated, late or lost picture shows as a wrong number. The pictures come
 * from a painted page or from a decoder process; putOnAir starts a core on their provider and
 * binds its committed handle to a surface in the operator's window. That page notes the numbers it
 * sees and hands them over on request. All tests share one desk, while each starts its own core
 * and operator window and has to end them. Process files under /proc and stop signals tie the
 * tests to Linux.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { turnFilm } from '#adapters/video/numbered-clip.ts'
import type { FrameProviderHandle, FrameTexture } from '#contracts/frame/frame-texture.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor } from '#native/program-compositor/index.ts'
import { pictureOf } from '#native/tests/pictures.ts'
import type { StudioWindow } from '#platform/shell.ts'
import { makeNumberedVideo, numberOf, openDecoder } from './decoder.ts'
import { type FrameDesk, openFrameDesk } from './frame-desk.ts'
import { NUMBERED_PAGE } from './numbered-page.ts'
import { until } from './studio.ts'

/**
 * The compositor page is two rows higher than the 720 that go on air. Its callers crop 2 / 722 *
 * 100, about 0.277 percent, from the bottom, which leaves 720 rows.
 */
const [WIDTH, HEIGHT] = [1280, 722]

/** Reads what stands on the surface at every beat of the screen. */
const OPERATOR = {
  html: '',
  script: `
const copy = new OffscreenCanvas(1280, 720).getContext('2d', { willReadFrequently: true })
const seen = []
const numberAt = (y) => {
  const row = copy.getImageData(0, y, 640, 1).data
  return Array.from({ length: 16 }, (_, bit) => (row[(bit * 40 + 20) * 4 + 1] > 128 ? 1 << bit : 0)).reduce((a, b) => a + b)
}
function look() {
  requestAnimationFrame(look)
  const surface = document.querySelector('canvas[data-surface]')
  if (!surface?.width) return
  copy.drawImage(surface, 0, 0)
  seen.push([numberAt(20), numberAt(700)])
}
look()
link.on('report', () => link.send('seen', seen.splice(0)))
link.on('count', async () => link.send('counted', (await navigator.storage.estimate()).usage))
receiveTextures(link, (texture, metadata) => {
  const frame = texture.getVideoFrame()
  copy.drawImage(frame, 0, 0)
  link.send('received', { metadata, size: [frame.displayWidth, frame.displayHeight], colour: [...copy.getImageData(750, 50, 1, 1).data], number: numberAt(20) })
  frame.close()
})`,
}

/** Draws another picture at every beat, as a film does. */
const FILM = {
  html: '<canvas width="1280" height="720"></canvas>',
  script: `
const context = document.querySelector('canvas').getContext('2d')
const picture = new ImageData(1280, 720)
function show() {
  requestAnimationFrame(show)
  context.putImageData(picture, 0, 0)
}
show()`,
}

let desk: FrameDesk
beforeAll(async () => {
  desk = await openFrameDesk({ compositor: NUMBERED_PAGE, operator: OPERATOR, pdf: FILM })
})
// The desk is still undefined when its start has failed.
afterAll(() => desk?.dispose())

/**
 * Takes one message and stops listening. The listener is in place as soon as the call returns, so
 * call this before, or in the same synchronous run as, whatever makes the page answer.
 */
const heard = <Value>(channel: string) =>
  new Promise<Value>((resolve) => {
    const end = desk.shell.channels.on(channel, (_, value) => {
      end()
      resolve(value as Value)
    })
  })

/** What the operator's page saw since the last time, at the top and at the bottom of the surface. */
async function seen(operator: StudioWindow) {
  operator.page.send('report')
  return heard<readonly (readonly [number, number])[]>('seen')
}

/**
 * Sees every picture of two seconds, or more on a busy machine: none torn, none again, none older than the one before. After
 * `length` pictures they begin anew.
 */
async function expectInTurn(operator: StudioWindow, length = 2 ** 16) {
  const numbers: (readonly [number, number])[] = []
  // A picture may stand for several beats of the screen, so neighbours with the same number count
  // once: 5, 5, 6 becomes 5, 6.
  const shown = () => numbers.map(([top]) => top).filter((number, index, all) => number !== all[index - 1])
  // Throws away what the page has gathered before this check.
  await seen(operator)
  await sleep(2000)
  // Each attempt adds what has come since the last one, so a slow machine only takes longer to get
  // past ten different pictures.
  await until(async () => numbers.push(...(await seen(operator))) > 0 && shown().length > 10, { what: 'Ten pictures' })
  // The number is read near the top and near the bottom of the same copy; two different ones mean
  // parts of two pictures.
  expect(numbers.filter(([top, bottom]) => top !== bottom)).toEqual([])
  let rounds = 0
  const places = shown().map((number, index, all) => {
    // Only a fall of more than half the length counts as a new round. With 600, going from 599 to
    // 0 gives place 600, while 50 after 52 keeps place 50 and fails the order below.
    if (number + length / 2 < (all[index - 1] ?? 0)) rounds++
    return number + rounds * length
  })
  // Holds only if the places rise strictly: a picture that comes back later is lost in the Set,
  // and an older one is moved by the sorting.
  expect(places).toEqual([...new Set(places)].toSorted((a, b) => a - b))
}

/** Shows a provider's pictures through a core on the operator's page. */
async function putOnAir(provider: FrameProviderHandle, transform: Readonly<Record<string, unknown>> = {}) {
  const core = loadProgramCompositor().createInstance()
  core.start(provider, null, 1280, 720, 60, { transform, frameToken: 1, transactionId: 1, strictBaseCadence: true })
  // The core has to have a frame before it is accepted, and the committed handle is asked for only
  // after that.
  await expect.poll(() => core.getFrame().ok).toBe(true)
  core.accept(1)
  const operator = await desk.open({ page: 'operator', width: 1400, height: 900 })
  const surfaces = desk.shell.surfaces!
  // As large as the core's output, so the rows that the operator's page reads keep their places.
  const place = { x: 10, y: 10, width: 1280, height: 720 }
  expect(surfaces.bindFrameProviderSurface('program', operator.nativeHandle(), place, core.getCommittedHandle()).ok).toBe(true)
  // Returns only when the surface is being painted, so that callers find pictures at once.
  await expect.poll(() => surfaces.getNativeSurfaceDiagnostics('program')['painted']).toBeGreaterThan(10)
  return {
    core,
    operator,
    async end() {
      operator.destroy()
      await core.stopAsync()
    },
  }
}

/** The picture that the page has painted last; kept until the next one comes. */
async function openCompositor() {
  const { painting } = await desk.open({
    page: 'compositor',
    width: WIDTH,
    height: HEIGHT,
    partition: 'composition-1',
    offscreen: { frameRate: 60, transparent: true },
  })
  // At most one painted texture is held: the one before is released as the next arrives.
  let last: FrameTexture | undefined
  painting!.onPaint((texture) => {
    last?.release()
    last = texture
  })
  await expect.poll(() => last?.textureInfo.codedSize).toEqual({ width: WIDTH, height: HEIGHT })
  // Ask again for each use, because the info of an earlier call may belong to a texture that has
  // been released since.
  return () => last!.textureInfo
}

test('pictures go from a page through the mixer into a page, each in its turn and whole', async () => {
  const painted = await openCompositor()
  // The page's transparency has to survive the painting: half at the first point, full at the
  // second.
  const picture = pictureOf(painted())
  expect([picture.at(750, 50), picture.at(1000, 300)]).toEqual([
    [128, 0, 0, 128],
    [0, 0, 0, 0],
  ])
  const air = await putOnAir(painted().handle.provider, { cropBottom: (2 / HEIGHT) * 100 })
  await expectInTurn(air.operator)

  const { textures } = desk.shell
  const released = vi.fn()
  const imported = textures!.import(painted(), released)
  // Listens before sending, since the page may answer before the send settles.
  const arrival = heard('received')
  await textures!.send(imported, air.operator.page, { kind: 'test' })
  // The size has all 722 rows, because this is the page's own texture and not the cropped output
  // of the mixer.
  expect(await arrival).toMatchObject({ metadata: { kind: 'test' }, size: [WIDTH, HEIGHT], colour: [128, 0, 0, 255] })
  expect(released).not.toHaveBeenCalled()
  imported.release()
  // A second release must do nothing; the callback below is counted once.
  imported.release()
  expect(released).toHaveBeenCalledOnce()
  await air.end()
})

test('a painted page forgets the pictures that it has shown', async () => {
  // The film's process is found as the one that was not there before.
  const others = desk.renderers()
  const offscreen = { frameRate: 60, transparent: false }
  const film = await desk.open({ page: 'pdf', width: WIDTH, height: HEIGHT, offscreen })
  let painted = 0
  film.painting!.onPaint((texture) => {
    painted++
    texture.release()
  })
  const [renderer] = desk.renderers().filter((id) => !others.includes(id))
  // Linux gives this value in kB. If the line cannot be read, the result is NaN, which makes the
  // comparison at the end fail.
  const megabytes = () => Number(/RssAnon:\s+(\d+)/.exec(readFileSync(`/proc/${renderer}/status`, 'utf8'))?.[1]) / 1000
  let most = 0
  // Each takes 4 MB, or twice as much.
  while (painted < 150) {
    await sleep(100)
    most = Math.max(most, megabytes())
  }
  // 150 pictures of 1280 * 720 * 4 bytes are about 553 MB, so a page that kept them all would go
  // beyond this limit.
  expect(most).toBeLessThan(400)
  film.destroy()
})

test('pages that die hold nobody up, and show the program again when they come back, in no more room', async () => {
  const painted = await openCompositor()
  const air = await putOnAir(painted().handle.provider, { cropBottom: (2 / HEIGHT) * 100 })
  const { page } = air.operator
  const countedBytes = () => {
    page.send('count')
    return heard<number>('counted')
  }
  const bytes = await countedBytes()
  const renderers = desk.renderers()
  // Stopped pages cannot answer, which keeps the send below unfinished until they are killed.
  for (const id of renderers) process.kill(id, 'SIGSTOP')

  // The picture is on its way when its page ends.
  const released = vi.fn()
  const imported = desk.shell.textures!.import(painted(), released)
  const sent = desk.shell.textures!.send(imported, page, {})
  imported.release()
  await sleep(100)
  // The caller has let go already, yet the unfinished send still holds the texture.
  expect(released).not.toHaveBeenCalled()
  for (const id of renderers) process.kill(id, 'SIGKILL')
  await expect(sent).rejects.toMatchObject({ code: 'PAGE_GONE' })
  expect(released).toHaveBeenCalledOnce()

  const before = air.core.diagnostics()
  await sleep(500)
  const { painted: frames, repeated, dropped } = air.core.diagnostics()
  // At 60 beats a second, 500 ms have room for about 30. Repeated pictures count too, as the core
  // only has to keep its pace without its pages.
  expect(frames + repeated - before.painted - before.repeated).toBeGreaterThan(20)
  expect(dropped).toBe(before.dropped)

  await page.load()
  // A blank surface reads as 0, since no bit is bright.
  await expect.poll(async () => (await seen(air.operator)).at(-1)?.[0]).toBeGreaterThan(0)
  // The browser's own notes grow a little.
  expect(await countedBytes()).toBeLessThan(bytes + 1e6)
  await air.end()
})

test('a video goes from its own process through the mixer into a page, and a seek shows the asked picture', async () => {
  const video = join(desk.folder, 'numbered.mp4')
  makeNumberedVideo(video)
  const transport = loadFrameTransport()
  const sequences: number[] = []
  const receiver = transport.createReceiver((frame) => {
    sequences.push(frame.sequence)
    frame.release()
  })
  const decoder = await openDecoder(desk.shell, transport, receiver)
  await decoder.play(video)
  const air = await putOnAir(decoder.provider)
  // Seconds times 60 give the picture's number, and after 600 pictures, or ten seconds, the video
  // begins anew.
  await expectInTurn(air.operator, 600)
  expect(sequences.length).toBeGreaterThan(10)

  await decoder.ask({ type: 'properties', values: { pause: true } })
  // Goes forward, back and forward again, to pictures 450, 15 and 180. The last one is what the
  // killed decoder has to leave standing below.
  for (const second of [7.5, 0.25, 3]) {
    await decoder.ask({ type: 'seek', position: second })
    const texture = loadOutputView().acquireFrameProviderSharedTexture(decoder.provider)!
    // Read without polling: the asked picture must be there as soon as the seek is answered. Only
    // the way to the page may take time.
    expect(numberOf(texture.textureInfo)).toBe(second * 60)
    texture.release()
    await expect.poll(async () => (await seen(air.operator)).at(-1)).toEqual([second * 60, second * 60])
  }

  // The picture of a killed decoder stays, and its place is free for the next one.
  process.kill(decoder.worker.pid!, 'SIGKILL')
  await decoder.exited
  decoder.close()
  await expect.poll(async () => (await seen(air.operator)).at(-1)).toEqual([180, 180])
  const next = await openDecoder(desk.shell, transport, receiver)
  const broken = join(desk.folder, 'broken.mp4')
  writeFileSync(broken, 'no film')
  await expect(next.play(broken)).rejects.toThrow()
  // An answer here shows that the decoder outlives a file it could not play.
  await next.ask({ type: 'park' })

  // Telephones store films as they were held, and say how to turn them.
  const turned = join(desk.folder, 'turned.mp4')
  // Turns the stored pictures themselves; the film is then marked with 90 degrees, and playing has
  // to undo the turn for the number to be readable.
  const turn = ['-t', '1', '-vf', 'transpose=clock', '-preset', 'veryfast']
  execFileSync('ffmpeg', ['-v', 'error', '-i', video, ...turn, turned])
  await turnFilm(turned, 90)
  await next.play(turned, { rotation: 90, duration: 1, trimEnd: 1, frameCount: 60 })
  await next.ask({ type: 'properties', values: { pause: true } })
  await next.ask({ type: 'seek', position: 0.5 })
  const upright = loadOutputView().acquireFrameProviderSharedTexture(next.provider)!
  // Half a second at 60 pictures a second is picture 30.
  expect(numberOf(upright.textureInfo)).toBe(30)
  upright.release()
  next.worker.postMessage({ type: 'shutdown' })
  expect(await next.exited).toBe(0)
  transport.closeReceiver(receiver)
  await air.end()
})
