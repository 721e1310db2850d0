import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { createWindowThumbnailBroker } from './window-thumbnail-broker.ts'

/** A thread that answers with the number of the window, unless it hangs. */
function playedWorker(hangs: () => boolean) {
  const events = new EventEmitter()
  const asked: number[] = []
  setImmediate(() => events.emit('message', { type: 'ready' }))
  return {
    asked,
    on: events.on.bind(events),
    terminate: () => events.emit('exit'),
    postMessage(order: unknown) {
      const { type, id, windowId } = order as { type: string; id: number; windowId: number }
      if (type === 'stop') return void setImmediate(() => events.emit('exit'))
      asked.push(windowId)
      if (!hangs()) setImmediate(() => events.emit('message', { id, png: windowId === 9 ? null : Uint8Array.of(windowId) }))
    },
  }
}

test('a window is looked at once for all, and a thread that hangs is replaced', async () => {
  const state = { hangs: false }
  const workers: ReturnType<typeof playedWorker>[] = []
  const onError = vi.fn()
  const broker = createWindowThumbnailBroker({
    spawnWorker() {
      const worker = playedWorker(() => state.hangs)
      workers.push(worker)
      return worker
    },
    imageFromPng: ([number]) => `picture ${number}`,
    timeoutMs: 50,
    onError,
  })
  expect(await Promise.all([1, 1, 2, 9, 0].map(broker.get))).toEqual(['picture 1', 'picture 1', 'picture 2', '', ''])
  expect(await broker.get(1)).toBe('picture 1')
  expect(workers[0]?.asked).toEqual([1, 2, 9])

  state.hangs = true
  expect(await broker.get(3)).toBe('')
  expect(onError.mock.calls).toMatchObject([[{ message: 'Окно не предоставило миниатюру.' }]])
  state.hangs = false
  expect([await broker.get(4), workers.length]).toEqual(['picture 4', 2])
  await broker.dispose()
  expect(await broker.get(1)).toBe('')
})
