import { EventEmitter } from 'node:events'
import { createWriteStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { withTemporaryFolder } from '../files/temporary-folder.ts'
import { createBoundedWritableQueue } from './bounded-writable-queue.ts'

/** A stream whose completions the test gives. */
class ManualStream extends EventEmitter {
  readonly written: number[] = []
  readonly completions: ((error?: Error) => void)[] = []
  hasRoom = true
  write(chunk: Uint8Array, completion: (error?: Error) => void) {
    this.written.push(chunk.length)
    this.completions.push(completion)
    return this.hasRoom
  }
}

test('what does not fit fails the queue instead of getting lost', async () => {
  const stream = new ManualStream()
  const onError = vi.fn()
  const queue = createBoundedWritableQueue({ stream, maxBytes: 10, onError })
  expect(queue.write(new Uint8Array(6))).toBe(true)
  expect(queue.diagnostics()).toMatchObject({ pendingBytes: 6, pendingPackets: 1 })
  const flushed = queue.flush()
  expect(queue.write(new Uint8Array(5))).toBe(false)
  const limit = { code: 'OUTPUT_QUEUE_LIMIT' }
  await expect(flushed).rejects.toMatchObject(limit)
  await expect(queue.flush()).rejects.toMatchObject(limit)
  expect(queue.write(new Uint8Array(1))).toBe(false)
  stream.completions[0]?.(new Error('late'))
  expect(onError.mock.calls).toEqual([[expect.objectContaining(limit)]])
})

test('one chunk at a time, none while the stream is full', async () => {
  const stream = new ManualStream()
  const queue = createBoundedWritableQueue({ stream, maxBytes: 100 })
  stream.hasRoom = false
  for (const size of [1, 2, 3]) queue.write(new Uint8Array(size))
  stream.completions[0]?.()
  expect(stream.written).toEqual([1])
  stream.hasRoom = true
  stream.emit('drain')
  expect(stream.written).toEqual([1, 2])
  stream.completions[1]?.()
  const flushed = queue.flush()
  stream.completions[2]?.()
  await flushed

  queue.write(new Uint8Array(4))
  const abandoned = queue.flush()
  queue.dispose()
  await expect(abandoned).rejects.toThrow('OUTPUT_QUEUE_CLOSED')
  expect(stream.listenerCount('drain')).toBe(0)
  // The disk may be full only now.
  stream.emit('error', new Error('ENOSPC'))
})

test('a stream that completes at once is never entered twice', () => {
  let depth = 0
  const order: number[] = []
  const stream = {
    write(chunk: Uint8Array, completion: () => void) {
      depth += 1
      expect(depth).toBe(1)
      order.push(chunk.length)
      if (chunk.length < 3) queue.write(new Uint8Array(chunk.length + 1))
      completion()
      depth -= 1
    },
  }
  const queue = createBoundedWritableQueue({ stream, maxBytes: 100 })
  queue.write(new Uint8Array(1))
  expect(order).toEqual([1, 2, 3])
  expect(queue.diagnostics().pendingBytes).toBe(0)
})

test('a file receives every byte in order', () =>
  withTemporaryFolder('write-queue-', async (folder) => {
    const path = join(folder, 'spool')
    const stream = createWriteStream(path)
    const queue = createBoundedWritableQueue({ stream, maxBytes: 12 * 1024 * 1024 })
    const chunks = Array.from({ length: 200 }, (_, index) => Buffer.alloc(40_000 + index, index))
    for (const chunk of chunks) expect(queue.write(chunk)).toBe(true)
    await queue.flush()
    queue.dispose()
    await new Promise<void>((resolve) => stream.end(() => resolve()))
    expect(Buffer.concat(chunks).equals(await readFile(path))).toBe(true)
  }))
