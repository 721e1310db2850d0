import { expect, test, vi } from 'vitest'
import { createEventFanout } from './event-fanout.ts'

function createPage() {
  const open = new Map<string, (payload: unknown) => void>()
  const registrations: string[] = []
  const receive = (channel: string, listener: (payload: unknown) => void) => {
    registrations.push(channel)
    open.set(channel, listener)
    return () => void open.delete(channel)
  }
  const logger = { error: vi.fn() }
  const { subscribe, dispose } = createEventFanout({ receive, logger })
  return { registrations, logger, subscribe, dispose, open, notify: (payload: unknown) => open.get('scene')?.(payload) }
}

test('subscribers share one channel listener and get copies of their own', () => {
  const { subscribe, notify, open, registrations, logger } = createPage()
  const failure = new Error('view')
  const seen: unknown[] = []
  const stopFirst = subscribe<number[]>('scene', (list) => {
    list.push(2)
    throw failure
  })
  const stopSecond = subscribe('scene', (list) => {
    seen.push(list)
    subscribe('scene', () => seen.push('later'))
  })
  notify([1])
  expect(seen).toEqual([[1]])
  expect(logger.error.mock.calls).toEqual([['Ошибка обработчика события студии.', failure]])
  expect(registrations).toEqual(['scene'])

  stopFirst()
  stopFirst()
  stopSecond()
  expect(open.size).toBe(1)
  notify([1])
  expect(seen).toEqual([[1], 'later'])
})

test('the channel listener goes with its last subscriber, and an old unsubscribe does not end a new subscription', () => {
  const { subscribe, dispose, open } = createPage()
  const listener = () => {}
  const stop = subscribe('scene', listener)
  subscribe('scene', listener)()
  expect(open.size).toBe(0)
  subscribe('scene', listener)
  stop()
  expect(open.size).toBe(1)
  dispose()
  expect(open.size).toBe(0)
})
