import { errorMessage, toError } from '#contracts/core/coded-error.ts'
import { isWholeNumberFrom, ownField } from '#contracts/core/shape.ts'
import { createSerialQueue } from '../core/serial-queue.ts'

/** A thread that reads pictures of windows. */
export interface SnapshotWorker {
  postMessage(message: unknown): void
  terminate(): unknown
  on(name: 'message', listener: (message: unknown) => void): unknown
  on(name: 'error', listener: (error: unknown) => void): unknown
  on(name: 'exit', listener: () => void): unknown
}

export interface WindowThumbnailBrokerOptions {
  readonly spawnWorker: () => SnapshotWorker
  /** Makes the address of a small picture. */
  readonly imageFromPng: (png: Uint8Array) => Promise<string> | string
  readonly timeoutMs?: number
  readonly cacheMs?: number
  readonly onError?: (error: unknown) => void
}

interface Reply {
  readonly resolve: (png: Uint8Array | null) => void
  readonly reject: (error: Error) => void
}

interface Running {
  readonly worker: SnapshotWorker
  readonly ready: Promise<void>
  readonly exited: Promise<void>
  stopping: Promise<void> | undefined
}

const MOST = 64
const EMPTY_CACHE_MS = 500
const isWindowNumber = isWholeNumberFrom(1)

function within<Value>(promise: Promise<Value>, milliseconds: number, message: string): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(message)), milliseconds)
    promise.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

/** Small pictures of windows, one after another on a thread of their own. A failure is only a missing picture. */
export function createWindowThumbnailBroker({
  spawnWorker,
  imageFromPng,
  timeoutMs = 4000,
  cacheMs = 2000,
  onError = () => {},
}: WindowThumbnailBrokerOptions) {
  const cache = new Map<number, { readonly value: string; readonly expires: number }>()
  const asked = new Map<number, Promise<string>>()
  const replies = new Map<number, Reply>()
  const reads = createSerialQueue()
  let running: Running | undefined
  let lastId = 0
  let disposing: Promise<void> | undefined

  function failAll(error: Error): void {
    for (const { reject } of replies.values()) reject(error)
    replies.clear()
  }

  function start(): Running {
    const worker = spawnWorker()
    let exit = () => {}
    const exited = new Promise<void>((resolve) => (exit = resolve))
    const ready = new Promise<void>((resolve, reject) => {
      worker.on('message', (message) => {
        if (ownField(message, 'type') === 'ready') return resolve()
        const id = Number(ownField(message, 'id'))
        const reply = replies.get(id)
        replies.delete(id)
        const error = ownField(message, 'error')
        if (error !== undefined) reply?.reject(new Error(errorMessage(error)))
        else reply?.resolve((ownField(message, 'png') as Uint8Array | null | undefined) ?? null)
      })
      worker.on('error', (error) => {
        reject(toError(error))
        failAll(toError(error))
      })
      worker.on('exit', () => {
        const ended = new Error('Просмотр окон завершился.')
        reject(ended)
        failAll(ended)
        if (running === own) running = undefined
        exit()
      })
    })
    // Somebody may have given up on it before it fails.
    ready.catch(() => undefined)
    const own: Running = { worker, ready, exited, stopping: undefined }
    return own
  }

  function stop(one: Running): Promise<void> {
    one.stopping ??= (async () => {
      one.worker.postMessage({ type: 'stop' })
      await within(one.exited, timeoutMs, '').catch(async () => one.worker.terminate())
    })()
    return one.stopping
  }

  async function read(windowId: number): Promise<string> {
    await running?.stopping
    if (disposing || running?.stopping) return ''
    running ??= start()
    const own = running
    let isAnswered = false
    try {
      await within(own.ready, timeoutMs, 'Не запустился просмотр окон.')
      const id = ++lastId
      const answer = new Promise<Uint8Array | null>((resolve, reject) => replies.set(id, { resolve, reject }))
      answer.finally(() => (isAnswered = true)).catch(() => undefined)
      own.worker.postMessage({ type: 'snapshot', id, windowId })
      const png = await within(answer, timeoutMs, 'Окно не предоставило миниатюру.').finally(() => replies.delete(id))
      return png && !disposing ? await imageFromPng(png) : ''
    } catch (error) {
      // A thread that does not answer is not asked again.
      if (!isAnswered && running === own) void stop(own)
      throw error
    }
  }

  async function readAndKeep(windowId: number): Promise<string> {
    const value = await reads
      .run(() => read(windowId))
      .catch((error: unknown) => {
        if (!disposing) onError(error)
        return ''
      })
    cache.delete(windowId)
    cache.set(windowId, { value, expires: performance.now() + (value === '' ? EMPTY_CACHE_MS : cacheMs) })
    for (const oldest of cache.keys()) if (cache.size > MOST) cache.delete(oldest)
    asked.delete(windowId)
    return value
  }

  async function get(windowId: number): Promise<string> {
    if (disposing || !isWindowNumber(windowId)) return ''
    const known = cache.get(windowId)
    if (known && performance.now() < known.expires) return known.value
    const own = asked.get(windowId)
    if (own) return own
    if (asked.size >= MOST) return ''
    const reading = readAndKeep(windowId)
    asked.set(windowId, reading)
    return reading
  }

  return Object.freeze({
    /** The address of a picture, empty when the window has none. */
    get,
    /** The same, but none from a moment ago. */
    getNew(windowId: number): Promise<string> {
      cache.delete(windowId)
      return get(windowId)
    },
    dispose(): Promise<void> {
      disposing ??= (async () => {
        cache.clear()
        const stopped = running && stop(running)
        for (const { resolve } of replies.values()) resolve(null)
        replies.clear()
        await stopped
        await reads.whenEmpty()
        asked.clear()
      })()
      return disposing
    },
  })
}

export type WindowThumbnailBroker = ReturnType<typeof createWindowThumbnailBroker>
