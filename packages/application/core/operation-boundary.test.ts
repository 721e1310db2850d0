import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createOperationBoundary } from './operation-boundary.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const ascending = (a: number, b: number) => a - b
const never = () => new Promise<never>(() => {})
const after = <Value>(ms: number, value: Value) => new Promise<Value>((resolve) => setTimeout(resolve, ms, value))

test('a call that hangs is cut at the limit, told so, and its late value released', async () => {
  const boundary = createOperationBoundary({ timeoutMs: 100 })
  const onLateValue = vi.fn()
  let signal: AbortSignal | undefined
  const call = (context: { signal: AbortSignal }) => ((signal = context.signal), after(150, 'lease'))
  const refused = expect(boundary.run(call, { onLateValue, code: 'SLOW', message: 'Долго.' })).rejects.toMatchObject({
    code: 'SLOW',
    message: 'Долго.',
  })
  await vi.advanceTimersByTimeAsync(100)
  await refused
  expect(signal?.reason).toMatchObject({ code: 'SLOW' })
  expect(onLateValue).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(50)
  expect(onLateValue.mock.calls).toEqual([['lease']])
})

test.each([
  ['the reason of the parent', new Error('own reason'), { message: 'own reason' }],
  ['a reason of its own without one', undefined, { code: 'OPERATION_CANCELLED', message: 'Операция отменена.' }],
])('a parent that is cancelled already keeps the call from being made: %s', async (_, reason, expected) => {
  const call = vi.fn(never)
  const run = createOperationBoundary().run(call, { signal: AbortSignal.abort(reason) })
  await expect(run).rejects.toMatchObject(expected)
  expect(call).not.toHaveBeenCalled()
})

test('a newer command cancels only the runs it may; disposal cancels the rest, once', async () => {
  const boundary = createOperationBoundary()
  const superseded = expect(boundary.run(never, { preemptible: true })).rejects.toThrow('newer')
  const kept = expect(boundary.run(never)).rejects.toMatchObject({
    code: 'OPERATION_DISPOSED',
    message: 'Операция отменена при закрытии.',
  })
  boundary.cancelPending(new Error('newer'), { preemptibleOnly: true })
  await superseded
  expect(boundary.diagnostics()).toEqual({ pending: 1, closed: false })
  boundary.dispose()
  boundary.dispose(new Error('again'))
  await kept
  const closed = { code: 'OPERATION_DISPOSED', message: 'Операция уже закрыта.' }
  await expect(boundary.run(never)).rejects.toMatchObject(closed)
  expect(boundary.diagnostics()).toEqual({ pending: 0, closed: true })
})

test.each([0, -1, Number.NaN, Number.POSITIVE_INFINITY])('a time limit of %s is refused', (timeoutMs) => {
  expect(() => createOperationBoundary({ timeoutMs })).toThrow(new TypeError('OPERATION_TIMEOUT_INVALID'))
})

test('whatever comes first, every run settles once and every resource is released exactly once', async () => {
  const ms = fc.integer({ min: 0, max: 30 })
  const run = fc.record({
    startsAt: ms,
    takes: ms,
    ends: fc.constantFrom('value', 'failure', 'never'),
    preemptible: fc.boolean(),
    parentCancelsAt: fc.option(ms, { nil: undefined }),
  })
  const cancellation = fc.record({ at: ms, preemptibleOnly: fc.boolean() })
  await fc.assert(
    fc.asyncProperty(
      fc.array(run, { minLength: 1, maxLength: 8 }),
      fc.array(cancellation, { maxLength: 2 }),
      fc.option(ms, { nil: undefined }),
      async (runs, cancellations, disposedAt) => {
        const boundary = createOperationBoundary({ timeoutMs: 15 })
        const opened: number[] = []
        const released: number[] = []
        let settled = 0
        for (const [id, { startsAt, takes, ends, preemptible, parentCancelsAt }] of runs.entries()) {
          const parent = new AbortController()
          if (parentCancelsAt !== undefined) setTimeout(() => parent.abort(), parentCancelsAt)
          const call = async () => {
            await after(takes, undefined)
            if (ends === 'never') return never()
            if (ends === 'failure') throw new Error('port')
            opened.push(id)
            return id
          }
          const release = (lease: number) => void released.push(lease)
          const start = () => {
            const result = boundary.run(call, { preemptible, signal: parent.signal, onLateValue: release })
            void result.then(release, () => {}).finally(() => (settled += 1))
          }
          setTimeout(start, startsAt)
        }
        for (const { at, preemptibleOnly } of cancellations)
          setTimeout(() => boundary.cancelPending(new Error('cancelled'), { preemptibleOnly }), at)
        if (disposedAt !== undefined) setTimeout(() => boundary.dispose(), disposedAt)

        await vi.advanceTimersByTimeAsync(100)
        expect(settled).toBe(runs.length)
        expect(released.toSorted(ascending)).toEqual(opened.toSorted(ascending))
        expect(boundary.diagnostics().pending).toBe(0)
        expect(vi.getTimerCount()).toBe(0)
      },
    ),
    { numRuns: 2000 },
  )
})
