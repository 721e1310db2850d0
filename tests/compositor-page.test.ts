/*
 * Tests the real compositor page from outside: what it is told to show is compared with the pixels
 * of the frames that it gives out. Most tests open a compositor through openWatched, which notes
 * the token and the middle colour of each frame; others attach a listener of their own and look at
 * several places. They cover takes, transitions, compositions, overlays, the death of the page's
 * process and a live native source. One desk serves them all, so each test disposes of its
 * compositors.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { SCENE_TAKE_TRANSITION_TYPES } from '#contracts/scene/take-transition.ts'
import type { GpuProgramCompositorOptions } from '#desktop/adapters/compositor/gpu-program-compositor.ts'
import { type Colour, type Picture, pictureOf, pngOf } from '#native/tests/pictures.ts'
import { openCompositor, openNumberedSource, prepare } from './compositor-desk.ts'
import { type FrameDesk, openFrameDesk } from './frame-desk.ts'
import { NUMBERED_PAGE } from './numbered-page.ts'
import { image, picture } from './stage-page.ts'

let desk: FrameDesk
beforeAll(async () => {
  // The numbered page is there for the last test, whose source paints it.
  desk = await openFrameDesk({ compositor: 'built', encoder: NUMBERED_PAGE })
})
afterAll(() => desk?.dispose())

const [WIDTH, HEIGHT] = [640, 360]
const RED: Colour = [255, 0, 0, 255]
const BLUE: Colour = [0, 0, 255, 255]
const BLACK: Colour = [0, 0, 0, 255]

/** A compositor with everything that it shows in the middle of its picture. */
async function openWatched(options: Partial<GpuProgramCompositorOptions> = {}) {
  // The middle is worked out from WIDTH and HEIGHT, so options that change the size would move the
  // watched point away from it. Callers get the list itself, which keeps growing while the
  // compositor runs.
  const onError = vi.fn()
  const compositor = await openCompositor(desk, { width: WIDTH, height: HEIGHT, onError, ...options })
  const frames: { readonly token: string; readonly colour: Colour }[] = []
  compositor.attachNative('test', ({ textureInfo, metadata: { token } }) => {
    frames.push({ token, colour: pictureOf(textureInfo).at(WIDTH / 2, HEIGHT / 2) })
  })
  return { compositor, frames, onError }
}

test('the first frame of a take shows the old picture only, and its last one the new', async () => {
  const red = Buffer.from(pngOf(16, 9, () => RED))
  // The red picture comes through a scheme that is registered for the compositor's partition, so
  // this take also proves that the page can load such assets.
  const registerAssetProtocols = (partition: string) => ({
    dispose: desk.shell.schemes.handle('lyr-image', () => new Response(red), partition),
  })
  const { compositor, frames } = await openWatched({ registerAssetProtocols })
  await compositor.commit(await prepare(compositor, 'red', image('lyr-image://media/red')))
  expect(frames.at(-1)).toEqual({ token: '1', colour: RED })

  // Staging prepares the second take without showing it: the newest frame still has the token of
  // the first.
  const staged = await compositor.stageCommit(await prepare(compositor, 'blue', image(picture('#00f'))), {
    transition: { type: 'dissolve', durationMs: 1000 },
  })
  expect(frames.at(-1)?.token).toBe('1')
  staged.commit()
  // Nothing is awaited after the commit, so the first frame under the new token must have gone out
  // within that call, and it must still be fully red.
  expect(frames.at(-1)).toEqual({ token: '2', colour: RED })
  await staged.finalize()
  await expect.poll(() => frames.at(-1)).toEqual({ token: '2', colour: BLUE })
  // Only frames of the second take count. Their red may stay or fall, but never rise.
  const reds = frames.filter(({ token }) => token === '2').map(({ colour }) => colour[0])
  expect(reds).toEqual(reds.toSorted((a, b) => b - a))
  // A hard switch would give only 255 and 0. More than three values prove that at least two
  // mixtures were shown between them.
  expect(new Set(reds).size).toBeGreaterThan(3)
  await compositor.dispose()
})

test('the page outlives every effect', async () => {
  const { compositor, frames } = await openWatched()
  // Each type stands twice in a row, and red goes to even places and blue to odd ones. So each
  // effect leads to both colours, and the last take is a blue one.
  const effects = SCENE_TAKE_TRANSITION_TYPES.flatMap((type) => [type, type])
  for (const [index, type] of effects.entries()) {
    const colour = index % 2 === 0 ? '#f00' : '#00f'
    const prepared = await prepare(compositor, String(index), image(picture(colour)))
    await compositor.commit(prepared, { transition: { type, durationMs: 100 } })
  }
  // The last effect may still be running, so the colour is awaited.
  await expect.poll(() => frames.at(-1)?.colour).toEqual(BLUE)
  await compositor.dispose()
})

/**
 * The content is encoded because the # of a colour would otherwise start a fragment and cut the
 * address short.
 */
const svg = (content: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="160" height="90">${content}</svg>`)}`

test('a composition comes out with its windows cropped, its frame on top and its settings on the fly', async () => {
  const { compositor } = await openWatched()
  const layer = (id: string, role: string, url: string, place: object) => ({
    ...{ id, role, materialId: id, x: 0, y: 0, width: 100, height: 100, presentation: image(url) },
    ...place,
  })
  // The left half is blue and the right half green. The window crops away the right 50 %, so no
  // green may be seen and blue has to fill the window.
  const halves = svg('<rect width="80" height="90" fill="#00f"/><rect x="80" width="80" height="90" fill="#0f0"/>')
  // On 640 × 360 the window covers 160 to 480 across and 90 to 270 down, and the yellow strip, 9
  // of 90 high, covers the top 36 pixels.
  const layers = [
    layer('background', 'background', picture('#f00'), {}),
    layer('window:1', 'window', halves, { x: 25, y: 25, width: 50, height: 50, scale: 100, crop: { right: 50 } }),
    layer('frame', 'frame', svg('<rect width="160" height="9" fill="#ff0"/>'), {}),
  ]
  const composition = { kind: 'composition', width: 1920, height: 1080, settings: {}, layers }
  await compositor.commit(await prepare(compositor, 'set', composition))
  let last: Picture | undefined
  compositor.attachNative('look', ({ textureInfo }) => (last = pictureOf(textureInfo)))
  // In turn: the frame, the background, and the window just inside its left and its right edge.
  const look = () => [last?.at(10, 5), last?.at(10, 180), last?.at(170, 180), last?.at(470, 180)]
  // Read without waiting, so attaching a listener must already have brought it the picture on air.
  expect(look()).toEqual([[255, 255, 0, 255], RED, BLUE, BLUE])
  expect(await compositor.previewMaterial({ materialId: 'set', settings: { scale: 50 } })).toBe(true)
  // At half size the composition covers 160 to 480 across, so the first two places fall outside
  // it. The window has shrunk to 240 to 400, which leaves the red background at 170 and 470.
  await expect.poll(look).toEqual([BLACK, BLACK, RED, RED])
  await compositor.dispose()
})

test('overlays come out where they stand, with what is behind them, and leave nothing behind', async () => {
  const { compositor } = await openWatched({ transparent: true })
  // An empty program under the overlays: whatever can be seen afterwards comes from them.
  const nothing = { presentation: null, materialId: null, metadata: { sceneRevision: 0 } }
  await compositor.commit(await compositor.prepare(nothing))
  let last: Picture | undefined
  compositor.attachNative('look', ({ textureInfo }) => (last = pictureOf(textureInfo)))
  // The blank text leaves just the coloured plate, and a transition of no length lets it appear at
  // once. x is the middle: at 25 % of 640 a plate of 160 pixels reaches from 80 to 240.
  const plate = (slot: number, x: number, colour: string): OverlayLayer => ({
    ...normalizeOverlayDefinition({ text: ' ', width: 25, height: 50, x, background: colour, backgroundOpacity: 100 }, slot),
    ...{ transitionDuration: 0, visible: true, startedAt: 0, effectRevision: 0 },
  })
  // The corners of the left and of the right half, and the middle between them.
  const places = [
    [81, 91],
    [238, 268],
    [320, 180],
    [401, 91],
    [558, 268],
  ] as const
  const look = () => places.map(([x, y]) => last?.at(x, y))
  // Alpha counts as well: an opaque black between the plates would fail.
  const CLEAR: Colour = [0, 0, 0, 0]
  await compositor.paintOverlays([plate(1, 25, '#ff0000'), plate(2, 75, '#0000ff')], { revision: 1 })
  await expect.poll(look).toEqual([RED, RED, CLEAR, BLUE, BLUE])
  // Plate 1 moves to where plate 2 was, and plate 2 is no longer listed. Its blue must be gone,
  // and so must the red on the left.
  await compositor.paintOverlays([plate(1, 75, '#ff0000')], { revision: 2 })
  await expect.poll(look).toEqual([CLEAR, CLEAR, CLEAR, RED, RED])
  await compositor.paintOverlays([], { revision: 3 })
  await expect.poll(look).toEqual(places.map(() => CLEAR))
  await compositor.dispose()
})

test('a compositor whose page died says so at once, and the next one shows pictures again', async () => {
  // The renderers that exist already belong to others. What is new after opening is the
  // compositor's, and only that gets killed below.
  const others = new Set(desk.renderers())
  const { compositor, onError } = await openWatched()
  await compositor.commit(await prepare(compositor, 'red', image(picture('#f00'))))
  // Left waiting on purpose: this command has to be under way when the page dies.
  const waiting = prepare(compositor, 'lost', { kind: 'capture' })
  // Killing before the command is counted would test a late call instead of an interrupted one.
  await expect.poll(() => compositor.diagnostics()['commands']).toBe(1)
  for (const id of desk.renderers()) if (!others.has(id)) process.kill(id, 'SIGKILL')
  await expect(waiting).rejects.toMatchObject({ code: 'COMPOSITION_RENDERER_GONE' })
  await compositor.lost
  // The lists must be of equal length, so the loss is reported exactly once.
  expect(onError.mock.calls.map(([error]) => error)).toMatchObject([{ code: 'COMPOSITION_RENDERER_GONE' }])
  // A call after the loss is refused with its own message instead of waiting for a page that won't
  // answer.
  await expect(prepare(compositor, 'late', image(picture('#00f')))).rejects.toThrow('Композитор недоступен.')
  await compositor.dispose()

  // The desk is the same as before, so the death of one page must not have spoilt it for the next
  // compositor.
  const { compositor: next, frames } = await openWatched()
  await next.commit(await prepare(next, 'red', image(picture('#f00'))))
  expect(frames.at(-1)?.colour).toEqual(RED)
  await next.dispose()
})

test.each([1, 2])(
  'the pictures of a native source go through a composition in their turn, drawn %i times as large',
  async (scale) => {
    const size = { width: 1280, height: 720 }
    // The composition stays 1280 × 720. At scale 2 the source has 640 × 360 and has to be drawn
    // enlarged.
    const source = { width: size.width / scale, height: size.height / scale }
    const { router, composition, dispose } = await openNumberedSource(desk, source)
    const onError = vi.fn()
    const compositor = await openCompositor(desk, {
      ...size,
      onError,
      onSourceRequired: router.prepare,
      onStageReleased: router.release,
    })
    const numbers: number[] = []
    compositor.attachNative('numbers', ({ textureInfo }) => {
      const { at } = pictureOf(textureInfo)
      // The page shows its number as 16 cells of 40 pixels, the lowest bit first and lit where
      // green is high. Each is read in its middle: bit 3 at 140, 20, or at 280, 40 when drawn
      // twice as large. If only bits 0 and 2 are lit, the number is 1 + 4 = 5.
      const bits = Array.from({ length: 16 }, (_, bit) => (at((bit * 40 + 20) * scale, 20 * scale)[1] > 128 ? 1 << bit : 0))
      numbers.push(bits.reduce((sum, bit) => sum + bit))
    })
    await compositor.commit(await prepare(compositor, 'set', composition))
    await expect.poll(() => new Set(numbers).size).toBeGreaterThan(5)
    // A picture may be shown twice or left out, but an older one must not follow a newer one.
    expect(numbers).toEqual(numbers.toSorted((a, b) => a - b))
    await compositor.dispose()
    // Disposing of the compositor has to release its stages, which leaves the router without
    // entries. This is checked before the router itself is disposed of.
    expect(router.diagnostics().entries).toBe(0)
    expect(onError).not.toHaveBeenCalled()
    await dispose()
  },
)
