import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStreamSource } from './stream-source.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A graph that tells which connections to a microphone are heard, by their numbers. */
function open() {
  const levels: number[] = []
  let standStill: (milliseconds: number) => void = () => undefined
  const context = {
    createMediaStreamSource: () => ({ connect: (stage: object) => stage, disconnect() {} }),
    createGain() {
      const own = levels.push(0) - 1
      const set = (value: number) => void (levels[own] = value)
      const gain = {
        set value(value: number) {
          set(value)
        },
        setValueAtTime: set,
        linearRampToValueAtTime: set,
      }
      return { context, gain, connect: (stage: object) => stage, disconnect: () => set(0) }
    },
  }
  const stream = { getAudioTracks: () => ['microphone'] } as unknown as MediaStream
  const source = createStreamSource(context as unknown as AudioContext, stream, (_, tell) => {
    standStill = tell
    return () => undefined
  })
  const heard = () => levels.flatMap((level, own) => (level > 0 ? [own] : []))
  return { source, heard, standStill: (milliseconds: number) => standStill(milliseconds) }
}

test('after a standstill a microphone is connected anew, and always heard by one connection', () => {
  const { source, heard, standStill } = open()
  expect(heard()).toEqual([1])
  standStill(15)
  vi.advanceTimersByTime(1000)
  expect(heard()).toEqual([1])
  standStill(50)
  vi.advanceTimersByTime(200)
  expect(heard()).toEqual([1])
  // The next one comes before the new connection is heard.
  standStill(50)
  vi.advanceTimersByTime(200)
  expect(heard()).toEqual([1])
  vi.advanceTimersByTime(300)
  expect(heard()).toEqual([3])
  standStill(250)
  vi.advanceTimersByTime(100)
  expect(heard()).toEqual([4])
  standStill(50)
  source.close()
  vi.advanceTimersByTime(1000)
  expect(heard()).toEqual([])
})
