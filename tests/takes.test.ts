/*
 * Plays the studio's part towards a stage page: the tests press the page's controls, read the
 * command it sends, answer with events and new scenes, and compare colours on the frames. Red is
 * the old programme picture and blue the new one. All tests share one desk, so the first sets both
 * scenes back to nothing at the start of each run. To look at an exact moment of a take it stops
 * the page's animations and sets their time by hand.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { BLACK, BLUE, RED, type Place } from './colours.ts'
import { image, openStages, picture, type StageGlobal } from './stage-page.ts'

let desk: Awaited<ReturnType<typeof openStages>>
beforeAll(async () => void (desk = await openStages()))
afterAll(() => desk?.dispose())

interface Half {
  /** Places that still show the old picture at the middle of the take, and places that show the new one. */
  readonly old: readonly Place[]
  /**
   * Listed close to the edge on the other side from the old places, so that the two lists enclose
   * it.
   */
  readonly new: readonly Place[]
}

/**
 * Places are percentages from the left and the top. The zoom's 59 % leaves 20.5 % free on each
 * side, so 20 is old and 21 new. For the iris an ellipse that just reaches the corners has a
 * radius of 50 × √2, about 70.7 %; half of it ends 14.6 % from the side, between 13 and 15. Kinds
 * without such an edge have no entry.
 */
const HALF: Readonly<Record<string, Half>> = {
  'wipe-left': { old: [[51, 50]], new: [[49, 50]] },
  'wipe-right': { old: [[49, 50]], new: [[51, 50]] },
  'wipe-up': { old: [[50, 49]], new: [[50, 51]] },
  'wipe-down': { old: [[50, 51]], new: [[50, 49]] },
  blinds: {
    old: [
      [6, 50],
      [96, 50],
    ],
    new: [
      [4, 50],
      [94, 50],
    ],
  },
  iris: {
    old: [
      [50, 13],
      [13, 50],
    ],
    new: [
      [50, 15],
      [15, 50],
    ],
  },
  // Between 18 % and all: 59 % of each side.
  zoom: {
    old: [
      [20, 50],
      [50, 80],
    ],
    new: [
      [21, 50],
      [50, 79],
    ],
  },
}

test.each(['cut', 'dissolve', 'fade-black', 'wipe-left', 'wipe-right', 'wipe-up', 'wipe-down', 'iris', 'blinds', 'zoom'])(
  'a take by "%s" goes from the old picture to the new one',
  async (type) => {
    const { page, send, take, colours } = desk
    await take(null, null)
    await take(image(picture('blue')), image(picture('red')))
    await page.locator('#programFrame > img').waitFor()
    await page.selectOption('#takeEffectKind1', type)
    await page.selectOption('#takeDuration', '3000')
    await page.locator('#takeEffect1').click()
    // A cut has to report 0 although 3000 is selected as the duration.
    const durationMs = type === 'cut' ? 0 : 3000
    const command = await page.evaluate(() => (globalThis as StageGlobal).probe.commands.at(-1))
    expect(command).toMatchObject({ type: 'scene.take.v1', payload: { transition: { type, durationMs } } })

    await send({ type: 'scene.take.prepared.v1' })
    // On a busy machine the looks at it alone take longer than such a take.
    const lasts = 100 * durationMs
    // A take of 3000 becomes one of 300000 ms; for a cut it stays 0.
    await take(image(picture('red')), image(picture('blue')), { type, durationMs: lasts })
    // The animations must exist before they can be stopped; a cut has none to wait for.
    if (type !== 'cut') await page.locator('#programFrame .lyr-take-old-frame-running').waitFor()
    const at = (share: number) =>
      page.evaluate((time) => {
        // Pausing comes with each look, so the page stands still while its colours are read. For
        // 0.5 the time is set to 150000.
        for (const animation of document.getAnimations()) {
          animation.pause()
          animation.currentTime = time
        }
      }, share * lasts)
    const places = [
      [1, 1],
      [99, 99],
      [70, 50],
    ] as const

    await at(0)
    // A cut has no beginning to look at: the new picture is there at once.
    const first = type === 'cut' ? BLUE : RED
    expect(await colours('#programFrame', places)).toEqual([first, first, first])
    await at(0.5)
    const half = HALF[type]
    if (half) {
      expect(await colours('#programFrame', half.old)).toEqual(half.old.map(() => RED))
      expect(await colours('#programFrame', half.new)).toEqual(half.new.map(() => BLUE))
    }
    // Half of 255 is 127.5, which may be rounded either way.
    if (type === 'dissolve') expect((await colours('#programFrame', [[50, 50]]))[0]).toMatch(/^12[78],0,12[78]$/)
    if (type === 'fade-black') expect(await colours('#programFrame', [[50, 50]])).toEqual([BLACK])
    await at(1)
    expect(await colours('#programFrame', places)).toEqual([BLUE, BLUE, BLUE])
  },
)

test('the TAKE button itself always cuts, and an old picture goes when its take ends', async () => {
  const { page, send, take } = desk
  await take(image(picture('blue')), image(picture('red')))
  await page.locator('#takeEffect2').click()
  // An earlier take that it took the place of.
  await send({ type: 'scene.take.failed.v1', error: { code: 'SCENE_OPERATION_SUPERSEDED', message: '' } })
  // The failure before this belongs to another take, so the one under way must still accept its
  // answer and play.
  await send({ type: 'scene.take.prepared.v1' })
  await take(image(picture('red')), image(picture('blue')), { type: 'dissolve', durationMs: 3000 })
  await page.locator('#previewFrame .lyr-take-old-frame-running').waitFor()
  // The locator looks for the first match anew, so this ends only when no old picture is left in
  // either frame.
  await page.locator('.lyr-take-old-frame').first().waitFor({ state: 'detached' })

  await page.locator('#sceneTake').click()
  const command = await page.evaluate(() => (globalThis as StageGlobal).probe.commands.at(-1))
  // The duration chosen for the effects must not carry over to this button.
  expect(command?.payload).toEqual({ transition: { type: 'cut', durationMs: 0 } })
})
