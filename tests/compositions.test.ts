/*
 * Holds two ways of drawing a composition against each other: one that needs no page, and one that
 * is drawn by a page. The first test puts the same compositions on air through both and counts the
 * pixels that differ. The second lets transitions run between a composition without a page and one
 * on a page, and watches the colour channels of what goes on air. The programs share one desk,
 * which is opened before the tests and disposed of after them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { SCENE_TAKE_TRANSITION_TYPES } from '#contracts/scene/take-transition.ts'
import { pictureOf, pngOf, type Colour, type Picture } from '#native/tests/pictures.ts'
import { type FrameDesk, openFrameDesk } from './frame-desk.ts'
import { openProgram, pngAddress } from './program-desk.ts'
import { image, picture, type Shown } from './stage-page.ts'

let desk: FrameDesk
beforeAll(async () => void (desk = await openFrameDesk({ compositor: 'built' })))
afterAll(() => desk?.dispose())

/** Cells of different colours, so that any shift, turn or mirroring shows, and some that things shine through. */
function cells(width: number, height: number, alpha = 255): string {
  // The cell at column 3, row 1 becomes 108, 50, 40 and is opaque, as 3 + 1 is even and not
  // divisible by 3. The given alpha goes to cells whose column and row add up to a multiple of 3.
  const colourAt = (x: number, y: number): Colour => {
    const [column, row] = [Math.floor(x / 40), Math.floor(y / 40)]
    return [column * 36, row * 50, (column + row) % 2 ? 230 : 40, (column + row) % 3 ? 255 : alpha]
  }
  return pngAddress(pngOf(width, height, colourAt))
}
/**
 * One picture has the shape of the canvas, one is upright and one is 4:3, so fitting them into a
 * layer leaves different margins. Only the last has cells that let things through.
 */
const [WIDE, HIGH, GLASS] = [cells(320, 180), cells(160, 280), cells(320, 240, 100)]

const WHOLE = { x: 0, y: 0, width: 100, height: 100 }
/**
 * Later spreads win: the place replaces the whole canvas where it names a side. The role is the id
 * up to the colon, so "window:1" has the role "window".
 */
const layer = (id: string, url: string, place: object = {}, settings: object = {}) => ({
  ...{ id, role: id.split(':')[0], materialId: id, ...WHOLE, ...place },
  presentation: image(url, settings),
})
/**
 * Whatever is in more is laid over the composition last, such as an order of layers.
 */
const composition = (layers: readonly object[], settings: object = {}, more: object = {}): Shown => ({
  ...{ kind: 'composition', width: 1920, height: 1080, settings, layers },
  ...more,
})
const background = layer('background', WIDE)
/**
 * The windows overlap from 40 to 70 % across and from 30 to 70 % down, so a wrong order of layers
 * shows in the picture.
 */
const pair = [
  layer('window:1', GLASS, { x: 10, y: 10, width: 60, height: 60, scale: 100 }),
  layer('window:2', HIGH, { x: 40, y: 30, width: 50, height: 60, scale: 100 }),
]

/**
 * The order of the entries counts: the square format below runs only the first two.
 */
const CASES: Readonly<Record<string, Shown>> = {
  'windows that picture and window fill each in their own way': composition([background, ...pair]),
  'an order of its own, with what shines through': composition(
    [...pair.toReversed(), layer('background', GLASS)],
    {},
    {
      layerOrder: ['window:2', 'window:1', 'background', 'frame'],
    },
  ),
  'a window with its picture cut, moved, enlarged and turned': composition([
    background,
    layer(
      'window:1',
      WIDE,
      {
        x: 20,
        y: 15,
        width: 55,
        height: 70,
        scale: 140,
        panX: 12,
        panY: -8,
        rotationDeg: 20,
        crop: { top: 5, right: 20, bottom: 0, left: 10 },
      },
      { cropLeft: 10, scale: 80, rotate: 5, offsetX: 4 },
    ),
  ]),
  'a background that was moved, under a frame': composition([
    layer('background', WIDE, { x: 5, y: 10, width: 80, height: 70, scale: 60 }, { background: '#308050' }),
    layer('frame', GLASS),
  ]),
  'the whole of it shrunk, cut and turned on a colour': composition([background, ...pair], {
    ...{ scale: 70, rotate: 15, offsetX: 5, cropLeft: 10, cropBottom: 5, background: '#602020' },
  }),
  'a composition stretched into a moved background': composition([
    {
      ...{ id: 'background', role: 'background', materialId: 'inner', x: 10, y: 5, width: 40, height: 90, scale: 100 },
      presentation: composition([background, ...pair].map((inner) => ({ ...inner, id: `["background","${inner.id}"]` }))),
    },
  ]),
  'a composition in a window of another': composition([
    background,
    {
      ...{ id: 'window:3', role: 'window', materialId: 'inner', x: 25, y: 20, width: 40, height: 60, scale: 110, panX: 5 },
      presentation: composition([background, ...pair].map((inner) => ({ ...inner, id: `["window:3","${inner.id}"]` }))),
    },
  ]),
}

/**
 * Needs a frame on air already, so it is called after a take. The pixels are read before the frame
 * is released, as its texture isn't ours afterwards.
 */
async function pictureOnAir({ program }: ReturnType<typeof openProgram>): Promise<Picture> {
  const { frame } = program.sampleCommittedFrame()!
  const shown = pictureOf(frame.textureInfo)
  frame.release()
  return shown
}

test.each([
  { width: 640, height: 360, fits: ['contain'], cases: Object.entries(CASES) },
  { width: 480, height: 480, fits: ['contain', 'cover', 'stretch'], cases: Object.entries(CASES).slice(0, 2) },
])('compositions look the same without a page: $width × $height', async ({ width, height, fits, cases }) => {
  const direct = openProgram(desk, { width, height })
  // Without a file for its stills this program can't mix them directly and has to let a page draw
  // them.
  const drawn = openProgram(desk, { width, height, stillFileOf: () => undefined })
  for (const fit of fits)
    for (const [name, shown] of cases) {
      // Both roads take the same composition at once. The results keep the order of the list, so
      // the mixed picture comes first and the page's second.
      const [mixed, page] = await Promise.all(
        [direct, drawn].map(async (road) => {
          await road.take(name, { ...shown, fit })
          return pictureOnAir(road)
        }),
      )
      // Both formats have 230,400 pixels, so fewer than 5,760 may differ.
      let different = 0
      for (let y = 0; y < height; y++)
        for (let x = 0; x < width; x++) {
          const expected = page!.at(x, y)
          // One channel that is off by more than 24 is enough to count the pixel, and it counts
          // once however many channels are off.
          if (mixed!.at(x, y).some((value, channel) => Math.abs(value - expected[channel]!) > 24)) different++
        }
      // Edges between the cells are smoothed a little otherwise; a shift by one pixel would make twice as many differ.
      expect.soft(different / (width * height), `${name}, ${fit}`).toBeLessThan(0.025)
    }
  // If the direct road had quietly used a page, the comparison would have held a page against a
  // page and proved nothing.
  expect(direct.pages()).toBe(0)
  expect(direct.problems).toEqual([])
  await Promise.all([direct.program.dispose(), drawn.program.dispose()])
})

test('every transition leads from a composition without a page to one on a page and back', async () => {
  const { program, air, take, problems } = openProgram(desk, { shares: [0.3] })
  // Red is a PNG, which can be mixed without a page, while the green picture needs one.
  const red = composition([layer('background', pngAddress(pngOf(16, 9, () => [255, 0, 0, 255])))])
  const green = composition([layer('background', picture('#0f0'))])
  await take('red', red)
  // Each type starts on red, goes to green and returns to red, so it is tried in both directions
  // and leaves the next type where it began. The two numbers are the channels of the old and the
  // new colour: 0 for red, 1 for green.
  for (const type of SCENE_TAKE_TRANSITION_TYPES)
    for (const [name, shown, old, fresh] of [
      ['green', green, 0, 1],
      ['red', red, 1, 0],
    ] as const) {
      // Frames of earlier takes stay in the list, so only those from here on belong to this one.
      const before = air.length
      await take(name, shown, { type, durationMs: type === 'cut' ? 0 : 200 })
      const shares = (channel: number) => air.slice(before).map(({ colours }) => colours[0]![channel]!)
      const what = `${type} to ${name}`
      // The old one only goes, the new one only comes, and there is nothing else.
      expect(shares(old), what).toEqual(shares(old).toSorted((a, b) => b - a))
      // A list that equals its own sorted copy never steps back; frames with equal values are
      // allowed.
      expect(shares(fresh), what).toEqual(shares(fresh).toSorted((a, b) => a - b))
      // Blue is in neither picture. With no frames the maximum would be -Infinity, so this also
      // demands at least one.
      expect(Math.max(...shares(2)), what).toBe(0)
      // The next take must not begin before the new colour is there in full, or its first frames
      // would still belong to this transition.
      await expect.poll(() => air.at(-1)?.colours[0]?.[fresh]).toBe(255)
    }
  expect(problems).toEqual([])
  await program.dispose()
})
