import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createShutdownSequence, type ShutdownStep } from './shutdown-sequence.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

test('a hanging step is cut at its limit and the next one runs', async () => {
  const onError = vi.fn(() => {
    throw new Error('the report fails too')
  })
  const next = vi.fn(() => {
    throw Object.assign(new Error('Занято.'), { code: 'BUSY' })
  })
  const steps: ShutdownStep[] = [
    { name: 'outputs', run: () => wait(6000), timeoutMs: 5000 },
    { name: 'project', run: next, timeoutMs: 0 },
  ]
  const sequence = createShutdownSequence({ steps, onError })
  const result = sequence.run()
  await vi.advanceTimersByTimeAsync(4999)
  expect(next).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(next).toHaveBeenCalledTimes(1)
  const message = 'Не завершён этап закрытия «outputs» за 5000 мс.'
  const failures = [
    { step: 'outputs', code: 'SHUTDOWN_STEP_TIMEOUT', message },
    { step: 'project', code: 'BUSY', message: 'Занято.' },
  ]
  expect(await result).toEqual({ ok: false, failures })
  expect(onError).toHaveBeenCalledWith(expect.objectContaining({ step: 'outputs', timeoutMs: 5000 }), failures[0])
})

test('steps start once each, in order, never before the wait for the one before has ended', async () => {
  const step = fc.record({
    takes: fc.integer({ min: 1, max: 20 }),
    limit: fc.option(fc.integer({ min: 1, max: 20 }), { nil: undefined }),
    ends: fc.constantFrom('well', 'throws', 'rejects', 'asks again'),
  })
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 8 }), async (steps) => {
      const started: number[] = []
      const expected: number[] = []
      let time = Date.now()
      for (const { takes, limit = 100, ends } of steps) {
        expected.push(time)
        time += ends === 'throws' ? 0 : Math.min(takes, limit)
      }
      const sequence = createShutdownSequence({
        steps: steps.map(({ takes, limit, ends }, index) => ({
          name: String(index),
          ...(limit !== undefined && { timeoutMs: limit }),
          run: () => {
            started.push(Date.now())
            if (ends === 'throws') throw new Error('now')
            if (ends === 'asks again') void sequence.run()
            return wait(takes).then(() => (ends === 'rejects' ? Promise.reject(new Error('later')) : undefined))
          },
        })),
      })
      const result = sequence.run()
      expect(sequence.run()).toBe(result)
      await vi.advanceTimersByTimeAsync(200)
      expect(started).toEqual(expected)
      // Work that takes exactly as long as its limit is in time.
      const failed = steps.flatMap(({ takes, limit = 100, ends }, index) =>
        takes > limit || ends === 'throws' || ends === 'rejects' ? [String(index)] : [],
      )
      expect((await result).failures.map((failure) => failure.step)).toEqual(failed)
      expect(vi.getTimerCount()).toBe(0)
    }),
    { numRuns: 1000 },
  )
})
