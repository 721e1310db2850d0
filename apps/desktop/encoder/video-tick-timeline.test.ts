import { expect, test } from 'vitest'
import { createVideoTickTimeline } from './video-tick-timeline.ts'

test('moments fall on the grid of the first', () => {
  const { next } = createVideoTickTimeline(30)
  const origin = 5_000_000
  const places = [0, 10_000, 40_000, 100_000, 116_000, 117_000].map((late) => next(origin + late))
  expect(places.map((place) => place && place - origin)).toEqual([0, undefined, 33_333, 100_000, undefined, 133_333])
  expect(() => next(0.5)).toThrow('VIDEO_TICK_TIMESTAMP_INVALID')
})

test.each([0, 121, NaN])('%d frames a second are refused', (fps) => {
  expect(() => createVideoTickTimeline(fps)).toThrow('VIDEO_TICK_FPS_INVALID')
})
