import { expect, test } from 'vitest'
import { createSteadyPace } from './steady-pace.ts'

/** How far each of so many beats goes on, with one picture a beat that comes so much after it. */
function steps(beats: number, delayOf: (picture: number) => number): number[] {
  const pace = createSteadyPace()
  let last = 0
  return Array.from({ length: beats }, (_, beat) => {
    let newest = last
    while (newest + 1 + delayOf(newest + 1) <= beat) newest++
    const step = pace(newest - last)
    last += step
    return step
  })
}

test('pictures that come just before or just after the beat are all shown, one a beat', () => {
  const shown = steps(1000, (picture) => Math.sin(picture * 7) / 5)
  expect(shown.slice(10).filter((step) => step !== 1)).toEqual([])
})

test('a hiccup makes later pictures late only for a while', () => {
  const shown = steps(400, (picture) => (picture === 50 ? 1.5 : 0.5))
  const uneven = shown.map((step, beat) => [beat, step]).filter(([beat, step]) => beat! > 10 && step !== 1)
  // One beat stands still, and two seconds later one picture is left out.
  expect(uneven).toHaveLength(2)
  // At the end it is the newest again.
  expect(shown.reduce((sum, step) => sum + step)).toBe(398)
})
