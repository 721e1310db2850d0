import { codedError } from '#contracts/core/coded-error.ts'

/** The part of a writable stream that the queue uses. */
export interface QueuedStream {
  /** False: the stream's own buffer is full until "drain". */
  write(chunk: Uint8Array, completion: (error?: Error | null) => void): unknown
  on?(event: 'drain' | 'error', listener: (error: Error) => void): unknown
  off?(event: 'drain', listener: () => void): unknown
}

export interface BoundedWritableQueueOptions {
  readonly stream: QueuedStream
  /** Most bytes waiting, the chunk in the stream's hands included. */
  readonly maxBytes: number
  readonly onError?: (error: unknown) => void
}

interface FlushWaiter {
  readonly resolve: () => void
  readonly reject: (error: unknown) => void
}

/**
 * Lets producers hand over bytes without ever waiting for the disk or the pipe. Nothing is dropped silently: what does
 * not fit fails the queue as a whole.
 */
export function createBoundedWritableQueue({ stream, maxBytes, onError }: BoundedWritableQueueOptions) {
  let queued: Uint8Array[] = []
  let pendingBytes = 0
  let inFlight = false
  let isHandingOver = false
  let blocked = false
  let disposed = false
  let failure: { readonly error: unknown } | undefined
  let flushWaiters: FlushWaiter[] = []

  const onDrain = () => {
    blocked = false
    pump()
  }
  stream.on?.('drain', onDrain)
  // This listener stays: a full disk may show only after the end of the queue, and nobody else would hear of it.
  stream.on?.('error', fail)

  function write(chunk: Uint8Array): boolean {
    if (disposed || failure) return false
    if (pendingBytes + chunk.length > maxBytes) {
      fail(codedError('OUTPUT_QUEUE_LIMIT', 'Очередь выходного потока переполнена.'))
      return false
    }
    queued.push(chunk)
    pendingBytes += chunk.length
    pump()
    return !hasFailed()
  }

  function pump(): void {
    // A completion that arrives from inside the stream's `write` leaves the next chunk to the loop that called it.
    if (isHandingOver) return
    while (!inFlight && !blocked && !disposed && !failure) {
      const chunk = queued.shift()
      if (!chunk) break
      handOver(chunk)
    }
    if (!inFlight && queued.length === 0) settleFlush((waiter) => waiter.resolve())
  }

  function handOver(chunk: Uint8Array): void {
    let completed = false
    const completion = (error?: Error | null) => {
      if (completed || disposed || failure) return
      completed = true
      if (error) return fail(error)
      pendingBytes = Math.max(0, pendingBytes - chunk.length)
      inFlight = false
      pump()
    }
    inFlight = true
    isHandingOver = true
    try {
      const hasRoom = stream.write(chunk, completion) !== false
      if (!hasRoom && !disposed && !failure) blocked = true
    } catch (error) {
      fail(error)
    } finally {
      isHandingOver = false
    }
  }

  // A stream may fail while `write` is under way, which the compiler cannot see.
  const hasFailed = () => failure !== undefined

  function fail(error: unknown): void {
    if (failure || disposed) return
    failure = { error }
    clear(error)
    try {
      onError?.(error)
    } catch (listenerError) {
      console.error('Ошибка обработчика выходного потока.', listenerError)
    }
  }

  function clear(reason: unknown): void {
    queued = []
    pendingBytes = 0
    inFlight = false
    blocked = false
    settleFlush((waiter) => waiter.reject(reason))
  }

  function settleFlush(settle: (waiter: FlushWaiter) => void): void {
    const waiters = flushWaiters
    flushWaiters = []
    waiters.forEach(settle)
  }

  /** Resolves once nothing is queued or in the stream's hands. */
  function flush(): Promise<void> {
    return new Promise((resolve, reject) => {
      if (failure) reject(failure.error)
      else if (disposed) reject(new Error('OUTPUT_QUEUE_CLOSED'))
      else if (!inFlight && queued.length === 0) resolve()
      else flushWaiters.push({ resolve, reject })
    })
  }

  function dispose(): void {
    if (disposed) return
    disposed = true
    stream.off?.('drain', onDrain)
    clear(new Error('OUTPUT_QUEUE_CLOSED'))
  }

  return Object.freeze({
    write,
    flush,
    dispose,
    diagnostics: () => ({
      pendingBytes,
      pendingPackets: queued.length + (inFlight ? 1 : 0),
      blocked,
      failed: failure !== undefined,
    }),
  })
}

export type BoundedWritableQueue = ReturnType<typeof createBoundedWritableQueue>
