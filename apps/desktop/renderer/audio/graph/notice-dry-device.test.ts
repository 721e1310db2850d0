import { expect, test, vi } from 'vitest'
import { noticeDryDevice } from './notice-dry-device.ts'

test('a device that had nothing to play is told once, however unsteady its times are', () => {
  vi.useFakeTimers()
  const tell = vi.fn()
  let [now, missing] = [0, 0]
  const context = {
    state: 'running',
    getOutputTimestamp: () => ({ performanceTime: now, contextTime: (now - 40 - missing - ((now / 200) % 3) * 4) / 1000 }),
  } as AudioContext
  const end = noticeDryDevice(context, tell)
  const play = (seconds: number) => {
    for (let look = 0; look < seconds * 5; ++look) {
      now += 200
      vi.advanceTimersByTime(200)
    }
  }
  play(20)
  expect(tell).not.toHaveBeenCalled()
  missing = 30
  play(20)
  expect(tell).toHaveBeenCalledOnce()
  missing = 1530
  play(20)
  expect(tell.mock.calls[1]).toEqual([expect.closeTo(1500, -2)])
  end()
  missing = 1600
  play(20)
  expect(tell).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
})
