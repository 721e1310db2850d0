import fc from 'fast-check'
import { describe, expect, test, vi } from 'vitest'
import { createCommandExecutor } from './command-executor.ts'
import { createSynchronousCommandExecutor } from './synchronous-command-executor.ts'

const conflict = { code: 'COMMAND_ID_CONFLICT', message: 'Идентификатор команды уже использован для другого действия.' }

describe('command executor', () => {
  test('a repeat is answered with a copy of the first result', async () => {
    const executor = createCommandExecutor()
    const handler = vi.fn(() => ({ list: [1] }))
    const [first, second] = await Promise.all([
      executor.run({ commandId: 'a', createdAt: '1', payload: { x: 1, y: [{ b: 1, a: undefined }] } }, handler),
      executor.run({ payload: { y: [{ b: 1 }], x: 1 }, correlationId: 'c', createdAt: '2', commandId: 'a' }, handler),
    ])
    first.list.push(2)
    const third = await executor.run({ commandId: 'a', payload: { x: 1, y: [{ b: 1 }] } }, handler)
    expect([second, third]).toEqual([{ list: [1] }, { list: [1] }])
    expect(handler).toHaveBeenCalledTimes(1)
  })

  test.each([
    ['null is not an absent field', { note: null }],
    ['an own field named like a prototype counts', JSON.parse('{"__proto__":{"admin":true}}')],
    ['list order counts', { list: [2, 1] }],
  ])('%s', async (_, payload: unknown) => {
    const executor = createCommandExecutor()
    const running = executor.run({ commandId: 'a', payload: {} }, () => 1)
    await expect(executor.run({ commandId: 'a', payload }, () => 2)).rejects.toMatchObject(conflict)
    await running
    await expect(executor.run({ commandId: 'a', payload }, () => 2)).rejects.toMatchObject(conflict)
  })

  test('a command without an id, and a result that cannot be copied, fail', async () => {
    const executor = createCommandExecutor()
    const required = { code: 'COMMAND_ID_REQUIRED', message: 'Не задан идентификатор команды.' }
    await expect(executor.run({}, () => 1)).rejects.toMatchObject(required)
    await expect(executor.run({ commandId: 'a' }, () => () => 1)).rejects.toThrow()
    expect(executor.diagnostics()).toEqual({ pending: 0, remembered: 0 })
  })

  test.each([
    [undefined, 256],
    [0, 256],
    [-5, 1],
    [3.9, 3],
  ])('maxRemembered %s keeps %s results, the newest', async (maxRemembered, kept) => {
    const executor = createCommandExecutor({ maxRemembered })
    for (let index = 0; index <= kept; index++) await executor.run({ commandId: String(index) }, () => index)
    expect(executor.diagnostics()).toEqual({ pending: 0, remembered: kept })
    expect(await executor.run({ commandId: '0', payload: 'new' }, () => 'again')).toBe('again')
  })

  test('results that have much in common are answered as they were', async () => {
    const result = fc.object({ key: fc.constantFrom('a', 'b'), values: [fc.constantFrom(0, undefined)], maxDepth: 3 })
    await fc.assert(
      fc.asyncProperty(fc.array(result), async (results) => {
        const executor = createCommandExecutor()
        const answers = () => Promise.all(results.map((value, id) => executor.run({ commandId: `${id}` }, () => value)))
        await answers()
        expect(await answers()).toStrictEqual(results.map((value) => structuredClone(value)))
      }),
    )
  })

  test('under any order of sends and answers a command never runs twice at once, nor again after it succeeded', async () => {
    const send = fc.record({ id: fc.constantFrom('a', 'b', 'c'), payload: fc.constantFrom(1, 2), fails: fc.boolean() })
    await fc.assert(
      fc.asyncProperty(fc.scheduler(), fc.array(send, { maxLength: 12 }), async (scheduler, sends) => {
        const executor = createCommandExecutor()
        /** The payload that holds each id: while its handler runs, and for good once it succeeded. */
        const holders = new Map<string, number>()
        /** Ids whose handler runs or has succeeded. */
        const running = new Set<string>()
        const outcomes: Promise<void>[] = []

        const start = ({ id, payload, fails }: (typeof sends)[number]) => {
          const holder = holders.get(id)
          const result = executor.run({ commandId: id, payload }, async () => {
            expect(running.has(id)).toBe(false)
            running.add(id)
            await scheduler.schedule(Promise.resolve())
            if (!fails) return { payload }
            running.delete(id)
            holders.delete(id)
            throw new Error('handler')
          })
          if (holder === undefined) holders.set(id, payload)
          const conflicts = holder !== undefined && holder !== payload
          const outcome = result.then(
            (value) => expect([conflicts, value]).toEqual([false, { payload }]),
            (error: Error) => expect(error).toMatchObject(conflicts ? conflict : { message: 'handler' }),
          )
          outcomes.push(outcome)
        }

        const steps = sends.map((each) => async () => start(each))
        await scheduler.waitFor(scheduler.scheduleSequence(steps).task)
        await scheduler.waitFor(Promise.all(outcomes))
        expect(executor.diagnostics()).toEqual({ pending: 0, remembered: running.size })
      }),
      { numRuns: 3000 },
    )
  })
})

test('the synchronous twin answers at once and forgets on request', () => {
  const executor = createSynchronousCommandExecutor()
  const handler = vi.fn(() => ({ shown: true }))
  expect(executor.run({ commandId: 'a' }, handler)).toEqual({ shown: true })
  executor.run({ commandId: 'a' }, handler).shown = false
  expect(executor.run({ commandId: 'a' }, handler)).toEqual({ shown: true })
  expect(handler).toHaveBeenCalledTimes(1)
  expect(() => executor.run({ commandId: 'a', payload: 1 }, handler)).toThrow(expect.objectContaining(conflict))

  expect(() => executor.run({ commandId: 'b' }, async () => 1)).toThrow(new TypeError('SYNC_COMMAND_RETURNED_PROMISE'))
  executor.run({ payload: 1 }, handler)
  executor.run({ payload: 2 }, handler)
  expect(handler).toHaveBeenCalledTimes(3)
  expect(executor.diagnostics()).toEqual({ remembered: 1 })
  executor.clear()
  expect(executor.diagnostics()).toEqual({ remembered: 0 })
})
