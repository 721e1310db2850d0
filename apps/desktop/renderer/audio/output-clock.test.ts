import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CLOCK, clocksOf, SOUND_BYTES } from '#contracts/audio/sound-lanes.ts'
import { followOutputClock } from './output-clock.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('sound does not follow a device that is wrong about itself for a moment, but one that has changed', () => {
  const memory = new SharedArrayBuffer(SOUND_BYTES)
  const getOutputTimestamp = () => ({ contextTime: 1, performanceTime: 0 })
  const context = { state: 'running', getOutputTimestamp } as AudioContext
  let heard = 1000
  const end = followOutputClock({ context, memory, heardAt: () => heard, pictureDelay: () => 45 })
  const after = (milliseconds: number) => {
    vi.advanceTimersByTime(milliseconds)
    return Math.round(clocksOf(memory)[CLOCK.Heard] ?? 0)
  }
  expect([after(1500), after(1000)]).toEqual([0, 1000])
  after(2000)
  heard = 1300
  expect(after(1500)).toBe(1000)
  // It has a little more in store.
  heard = 1050
  expect(after(6000)).toBe(1000)
  heard = 1150
  const values = Array.from({ length: 60 }, () => after(100))
  expect([Math.max(...values), values.at(-1)]).toEqual([1150, 1150])
  // After a sleep nobody waits for it.
  heard = 31_030
  expect(after(1000)).toBe(31_030)
  expect([after(100), after(3000)]).toEqual([31_030, 31_030])
  end()
})
