/*
 * Runs whole programs on one shared frame desk and judges them by the colours, sizes and material
 * ids of the frames that went on air. Each test opens a program of its own, makes takes, disturbs
 * it by cancelling, resizing, stalling the core or killing page processes, and then looks at the
 * recorded frames. Counters for pages, leases and open files show whether a picture took the
 * expected way and whether its resources were given back. The first test does this for three
 * programs at once, one to each colour channel, so that a frame in the wrong place betrays itself
 * by its colour.
 */
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { CUT, SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor } from '#native/program-compositor/index.ts'
import { type Colour, pngOf } from '#native/tests/pictures.ts'
import { type FrameDesk, openFrameDesk } from './frame-desk.ts'
import { openProgram, pngAddress } from './program-desk.ts'
import { image, picture, type Shown } from './stage-page.ts'

let desk: FrameDesk
beforeAll(async () => void (desk = await openFrameDesk({ compositor: 'built' })))
afterAll(() => desk?.dispose())

const RED: Colour = [255, 0, 0, 255]
const GREEN: Colour = [0, 255, 0, 255]
const BLUE: Colour = [0, 0, 255, 255]
const BLACK: Colour = [0, 0, 0, 255]
/**
 * One shared object, so that the tests can check by identity that a rejection carries the very
 * reason given to the cancel.
 */
const superseded = codedError(SCENE_SUPERSEDED, 'Another command came.')

/**
 * A layer fills the frame unless the place says otherwise, since the place is spread last. Its id
 * doubles as role and material id.
 */
const layer = (id: string, presentation: Shown, place: object = {}) => ({
  ...{ id, role: id, materialId: id, x: 0, y: 0, width: 100, height: 100, presentation },
  ...place,
})
const composition = (...layers: readonly object[]): Shown => ({
  kind: 'composition',
  ...{ width: 1920, height: 1080, settings: {}, layers },
})
/**
 * The id is the key under which openProgram looks up the colour of the film.
 */
const film = (nativeSourceId: string): Shown => ({
  kind: 'video',
  ...{ nativeSourceId, playing: true, frameRate: 60, settings: { loop: true } },
})

/** Every kind of picture in turn, each brighter than the last but of the direction's own colour. */
function* pictures(channel: number) {
  // It never ends by itself; whoever loops over it has to break.
  for (let number = 0; ; number++) {
    // Four levels in turn: 60, 120, 180, 240, then 60 again. Number 5 gives 60 + 1 * 60 = 120.
    const level = 60 + (number % 4) * 60
    const colour = [0, 1, 2].map((one) => (one === channel ? level : 0))
    const css = `rgb(${colour.join()})`
    const drawn = image(picture(css))
    const window = { role: 'window', x: 25, y: 25, width: 50, height: 50, scale: 100 }
    const read = image(pngAddress(pngOf(16, 9, () => [colour[0]!, colour[1]!, colour[2]!, 255])))
    const kinds = [
      drawn,
      film(String(level)),
      { ...drawn, kind: 'image-folder' },
      composition(layer('background', drawn)),
      composition(layer('background', film(String(level))), layer('window:1', read, window)),
    ]
    // Five kinds against four levels: the same pair comes back only after 20 pictures, so a kind
    // meets another level on each round.
    const presentation = kinds[number % kinds.length]!
    yield { materialId: `${number}`, level, presentation }
  }
}

test('takes on three directions at once, some cancelled, show no foreign frame and leave nothing behind', async () => {
  const takes = Number(process.env['TAKES'] ?? 14)

  async function direct(channel: number) {
    // The keys are the levels as text, the same ids that the generator gives to its films.
    const films = Object.fromEntries(
      [60, 120, 180, 240].map((level) => {
        const [red, green, blue] = [0, 1, 2].map((one) => (one === channel ? level : 0))
        return [String(level), [red!, green!, blue!, 255] as const]
      }),
    )
    const { program, air, problems, pages, leases, prepare } = openProgram(desk, { films })
    // Holds committed takes alone, in the order of their commits; the checks below use both the
    // levels and that order.
    const levels = new Map<string | null, number>()
    const endings: Promise<unknown>[] = []
    let taken = 0
    for (const { materialId, level, presentation } of pictures(channel)) {
      if (Number(materialId) === takes) break
      const isCancelled = Number(materialId) % 6 === 3
      // Not awaited, so the cancel races with the take. With 14 takes it comes for number 3 after
      // 27 ms and for number 9 after 81 ms, and may hit the preparation, the staging or a later
      // take, or come too late.
      if (isCancelled) void setTimeout(Number(materialId) * 9).then(() => program.cancelPreparation?.(superseded))
      try {
        // Every third take dissolves, and the cancelled ones are among them, as a number that
        // leaves 3 when divided by 6 is a multiple of 3.
        const transition = Number(materialId) % 3 === 0 ? { type: 'dissolve', durationMs: 250 } : CUT
        const staged = await program.stageCommit(await prepare(materialId, presentation), { transition })
        staged.commit(() => void levels.set(materialId, level))
        // Kept for later instead of awaited, so that the next take can begin while this transition
        // still runs.
        endings.push(staged.finalize())
        taken++
      } catch (error) {
        // Being superseded is an expected end here; any other error fails the test.
        if (errorCode(error) !== SCENE_SUPERSEDED) throw error
      }
    }
    await Promise.all(endings)
    expect(taken).toBeGreaterThan(takes / 2)
    expect(problems).toEqual([])
    // They go round. One that a busy machine holds up is replaced.
    expect(pages()).toBeLessThan(takes / 2)
    // Polled, because the last frame may still be in the middle of a dissolve. The level is that
    // of the frame's own material, whichever take came last.
    await expect.poll(() => air.at(-1)?.colours[0]?.[channel]).toBe(levels.get(air.at(-1)?.materialId ?? null))

    const order = [...levels.keys()]
    // Each frame becomes the place of its take, such as 0, 0, 1, 2, 2. A frame of an earlier take
    // after a later one would break the rising order.
    const places = air.map(({ materialId }) => order.indexOf(materialId))
    expect(places).toEqual(places.toSorted((a, b) => a - b))
    const times = air.map(({ timestamp }) => timestamp)
    expect(times).toEqual(times.toSorted((a, b) => a - b))
    for (const { materialId, colours } of air) {
      const [colour = []] = colours
      expect(levels.has(materialId)).toBe(true)
      // The own channel may have any value in a dissolve, and index 3 is alpha. The two others
      // must be 0, or the frame holds a picture of another direction.
      for (const [index, value] of colour.entries()) if (index !== channel && index < 3) expect(value).toBe(0)
    }
    await program.dispose()
    // Read after dispose, which has to release what the last scene still held.
    expect(leases()).toBe(0)
  }

  await Promise.all([0, 1, 2].map(direct))
  // The browser keeps one process in reserve.
  await expect.poll(() => desk.renderers().length).toBeLessThanOrEqual(1)
}, 600_000)

test('a cancelled preparation leaves the program as it is, and the next take works', async () => {
  const { program, air, prepare, take } = openProgram(desk)
  await take('red', image(picture('#f00')))
  // A source that never comes.
  const waiting = prepare('silent', { kind: 'capture' })
  await setTimeout(100)
  // This cancel meets a preparation that is still waiting; the one below meets a staging that has
  // begun but not settled. Both must reject with the reason itself.
  program.cancelPreparation?.(superseded)
  await expect(waiting).rejects.toBe(superseded)
  const staged = program.stageCommit(await prepare('green', image(picture('#0f0'))))
  program.cancelPreparation?.(superseded)
  await expect(staged).rejects.toBe(superseded)
  await setTimeout(100)
  // Neither the silent source nor the green picture, though that was fully prepared, may have
  // reached the air.
  expect(new Set(air.map(({ materialId }) => materialId))).toEqual(new Set(['red']))
  await take('blue', image(picture('#00f')))
  expect(air.at(-1)).toMatchObject({ materialId: 'blue', colours: [BLUE] })
  await program.dispose()
})

test("a picture drawn ahead is there for its take, and in nobody else's way", async () => {
  const { program, air, take, prepare } = openProgram(desk)
  const ahead = (materialId: string, colour: string) =>
    program.prewarm?.({ materialId, presentation: image(picture(colour)), metadata: { sceneRevision: 0 } })
  await take('red', image(picture('#f00')))
  expect(await ahead('green', '#0f0')).toBe(true)
  const { compositions } = program.diagnostics()
  const green = await prepare('green', image(picture('#0f0')))
  // An unchanged count shows that the preparation used the picture drawn ahead and composed
  // nothing new.
  expect(program.diagnostics()['compositions']).toBe(compositions)
  const dissolve = await program.stageCommit(green, { transition: { type: 'dissolve', durationMs: 1000 } })
  dissolve.commit()
  const dissolved = dissolve.finalize()
  // Started during a dissolve of one second and followed at once by a take. The drawing has to
  // give way, which it reports as false.
  const drawing = ahead('red', '#f00')
  await take('blue', image(picture('#00f')))
  expect(await drawing).toBe(false)
  await dissolved
  expect(air.at(-1)?.colours).toEqual([BLUE])
  await program.dispose()
})

test('the program grows from 1080 to 2160 lines without a dark frame, or stays as it is', async () => {
  const { program, air, take } = openProgram(desk, { width: 1920, height: 1080 })
  await take('red', image(picture('#f00')))
  // The second argument rejects, and the size on air must then still be the old one.
  const refusal = program.resize({ width: 3840, height: 2160 }, () => Promise.reject(new Error('The disk is full.')))
  await expect(refusal).rejects.toThrow('The disk is full.')
  expect(air.at(-1)?.width).toBe(1920)
  await program.resize({ width: 3840, height: 2160 })
  await expect.poll(() => air.at(-1)?.width).toBe(3840)
  // Colours are compared as text, since a Set tells arrays apart by identity. A single dark frame
  // would add a second entry.
  expect(new Set(air.map(({ colours }) => String(colours)))).toEqual(new Set([String(RED)]))
  await program.dispose()
})

test('a direction whose first start was too slow starts with the next take', async () => {
  let isSlow = true
  const createCore = () => {
    const core = loadProgramCompositor().createInstance()
    return new Proxy(core, {
      get(_, name) {
        // The flag is read at each access, so the same core starts to deliver as soon as it is
        // cleared.
        if (name === 'getFrame' && isSlow) return () => ({ ok: false })
        // Bound to the real core, as a method called through the proxy would otherwise get the
        // proxy as its this.
        return Reflect.get(core, name, core).bind(core)
      },
    })
  }
  const { program, air, take } = openProgram(desk, { createCore, films: { film: RED }, timeoutMs: 400 })
  // The core and whoever waits for it have the same patience.
  const late = expect.stringMatching(/^NATIVE_PROGRAM_(START|WARM)_TIMEOUT$/)
  await expect(take('film', film('film'))).rejects.toMatchObject({ code: late })
  isSlow = false
  // A take may still fail while the program recovers, so failures count as false and it is tried
  // again.
  await expect
    .poll(() =>
      take('film', film('film')).then(
        () => true,
        () => false,
      ),
    )
    .toBe(true)
  expect(air.at(-1)?.colours).toEqual([RED])
  await program.dispose()
})

test('a program outlives the pages that draw it, and so does a take in that moment', async () => {
  // Renderers that were there before this program are left alive, so that the kills below hit its
  // own pages alone.
  const others = new Set(desk.renderers())
  const { program, air, take } = openProgram(desk, { prewarmAssetHosts: 2 })
  await program.start()
  await take('red', image(picture('#f00')))
  for (const id of desk.renderers()) if (!others.has(id)) process.kill(id, 'SIGKILL')
  await take('green', image(picture('#0f0')))
  expect(new Set(air.map(({ colours }) => String(colours)))).toEqual(new Set([String(RED), String(GREEN)]))

  for (const id of desk.renderers()) if (!others.has(id)) process.kill(id, 'SIGKILL')
  // Only a page that lives can do this.
  const turnBlack = () => program.previewMaterial({ materialId: 'green', settings: { offsetX: 100 } }).catch(() => false)
  // The offset of 100 moves the picture out of the frame, which is why black proves that a living
  // page has drawn again.
  await expect.poll(turnBlack).toBe(true)
  await expect.poll(() => air.at(-1)?.colours).toEqual([BLACK])
  await take('blue', image(picture('#00f')))
  expect(air.at(-1)?.colours).toEqual([BLUE])
  await program.dispose()
})

test('a still goes on air without a page, unless nobody else can read it', async () => {
  const red = loadOutputView().createStaticImageFrameProvider(
    pngOf(16, 9, () => RED),
    160,
    90,
  )
  let open = 0
  const openStill = async (path: string) => {
    // The address of the blue picture gets here too, as stillFileOf passes on any url. It is
    // refused, and a page has to draw it.
    if (path !== 'readable') throw new Error('An unknown kind of file.')
    open++
    const close = async () => {
      open--
    }
    return { provider: red, close }
  }
  const { program, air, take, pages } = openProgram(desk, { stillFileOf: ({ url }) => url, openStill, shares: [0.1, 0.5] })
  await take('red', image('readable', { scale: 50 }))
  // At half scale the picture covers the middle from 25 to 75 percent: the share 0.1 is black and
  // 0.5 is red.
  expect(air.at(-1)?.colours).toEqual([BLACK, RED])
  expect(await program.previewMaterial({ materialId: 'red', settings: { scale: 100 } })).toBe(true)
  await expect.poll(() => air.at(-1)?.colours).toEqual([RED, RED])
  // The larger scale was reached with the same open file and still without a page.
  expect([pages(), open]).toEqual([0, 1])
  await take('blue', image(picture('#00f')))
  expect(air.at(-1)?.colours).toEqual([BLUE, BLUE])
  expect(open).toBe(0)
  await program.dispose()
})

test('a film goes on air without a page, and under the layers of a composition as well', async () => {
  const { program, air, take, pages, leases, problems } = openProgram(desk, { films: { film: GREEN }, shares: [0.1, 0.5] })
  await take('film', film('film'))
  expect(pages()).toBe(0)
  expect(air.at(-1)?.colours).toEqual([GREEN, GREEN])
  const window = { role: 'window', x: 25, y: 25, width: 50, height: 50, scale: 100 }
  const set = composition(layer('background', film('film')), layer('window:1', image(picture('#f00')), window))
  await take('set', set)
  // The window spans 25 to 75 percent, so the film shows at 0.1 and the red picture at 0.5.
  expect(air.at(-1)).toMatchObject({ materialId: 'set', colours: [GREEN, RED] })
  // The film has moved from one scene to the next, and just one lease is left for it.
  expect(leases()).toBe(1)
  expect(problems).toEqual([])
  await take('nothing', null)
  expect(air.at(-1)?.colours).toEqual([BLACK, BLACK])
  expect(leases()).toBe(0)
  await program.dispose()
})
