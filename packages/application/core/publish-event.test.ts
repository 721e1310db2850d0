import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { publishEvent } from './publish-event.ts'

test('whatever subscribers do, each of them gets the event unchanged and the publisher hears nothing', async () => {
  const conduct = fc.constantFrom('listens', 'changes', 'throws', 'rejects', 'leaves', 'removes all', 'brings another')
  await fc.assert(
    fc.asyncProperty(fc.array(conduct), fc.boolean(), async (conducts, reportThrows) => {
      const subscribers = new Set<(event: DomainEvent) => unknown>()
      const seen: number[] = []
      for (const [index, behaviour] of conducts.entries()) {
        const subscriber = (event: DomainEvent) => {
          seen.push(index)
          expect(event).toEqual({ type: 'thing.changed.v1', list: [1] })
          if (behaviour === 'changes') (event['list'] as number[]).push(2)
          if (behaviour === 'throws') throw new Error(String(index))
          if (behaviour === 'rejects') return Promise.reject(new Error(String(index)))
          if (behaviour === 'leaves') subscribers.delete(subscriber)
          if (behaviour === 'removes all') subscribers.clear()
          if (behaviour === 'brings another') subscribers.add(() => seen.push(-1))
          return undefined
        }
        subscribers.add(subscriber)
      }
      const failures: string[] = []
      const onError = (error: unknown, type: string) => {
        failures.push(`${type} ${(error as Error).message}`)
        if (reportThrows) throw new Error('report')
      }
      publishEvent(subscribers, { type: 'thing.changed.v1', list: [1] }, { onError })
      await Promise.resolve().then(() => {})
      expect(seen).toEqual(conducts.map((_, index) => index))
      const failing = conducts.flatMap((each, index) => (/throws|rejects/.test(each) ? [`thing.changed.v1 ${index}`] : []))
      expect(failures.toSorted()).toEqual(failing.toSorted())
    }),
    { numRuns: 1000 },
  )
})

test('an event that cannot be copied fails for each subscriber, in the log when nobody listens', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const subscriber = vi.fn()
  publishEvent(new Set([subscriber, () => subscriber()]), { type: 'thing.changed.v1', call: () => {} })
  expect(subscriber).not.toHaveBeenCalled()
  expect(log.mock.calls).toEqual([
    ['[LYR2 EVENT SUBSCRIBER FAILED]', expect.any(String)],
    ['[LYR2 EVENT SUBSCRIBER FAILED]', expect.any(String)],
  ])
  log.mockRestore()
})
