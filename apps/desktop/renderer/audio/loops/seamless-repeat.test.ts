import { expect, test, vi } from 'vitest'
import { createSeamlessRepeat } from './seamless-repeat.ts'

test.each([
  { what: 'a song is read as samples once', duration: 300, readings: 1 },
  { what: 'music for a whole evening, whose samples would fill gigabytes, is not', duration: 4 * 60 * 60, readings: 0 },
])('to repeat without a hole $what', ({ duration, readings }) => {
  const element = Object.assign(new EventTarget(), { duration: NaN, currentTime: 0, paused: true, loop: false })
  const openLoop = vi.fn(() => new Promise<never>(() => undefined))
  const repeat = createSeamlessRepeat({
    element: element as unknown as HTMLMediaElement,
    runtime: { replaceMediaSound() {} },
    openLoop,
  })
  repeat.set(true)
  // A file that has just been opened knows its length a moment later.
  element.duration = duration
  element.dispatchEvent(new Event('loadedmetadata'))
  repeat.set(true)
  expect(element.loop).toBe(true)
  expect(openLoop).toHaveBeenCalledTimes(readings)
  repeat.dispose()
})
