/*
 * Keeps a bounded set of decoder processes and lends them out. A worker joins the ready stack once
 * it has begun, shown a frame of the warm file and parked; a loan moves it to the borrowed set,
 * and a confirmed park brings it back. Filling and reserving go through one serial queue, so that
 * two of them do not count the same gap and both fill it. Disposal closes the pool first, waits
 * for that queue and then stops what is left.
 */
import { codedError } from '#contracts/core/coded-error.ts'
import { isWholeNumberFrom, ownField } from '#contracts/core/shape.ts'
import type { DecoderProcess } from '#ports/video/decoder-process.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { createDecoderCalls } from './decoder-calls.ts'

export interface DecoderPoolOptions {
  readonly spawnWorker: () => DecoderProcess
  /** A short video that proves a decoder. */
  readonly warmFile: string
  readonly count?: number
  readonly maxWorkers?: number
  readonly deadlineMs?: number
  readonly onError?: (error: unknown) => void
}

export interface ReserveOptions {
  readonly minimumWorkers?: number
  /** False once somebody watches: then no more may be started. */
  readonly canWarm?: () => boolean
}

const RESERVE_MS = 15_000
const SHUTDOWN_MS = 5_000
const fail = (code: string) => codedError(code, code)

/** Decoders that have shown a real picture and wait. A take must not wait for a process to start. */
export function createNativeVideoWorkerPool({
  spawnWorker,
  warmFile,
  count = 4,
  maxWorkers = 8,
  deadlineMs = 15_000,
  onError = () => {},
}: DecoderPoolOptions) {
  // Counts against maxWorkers and holds also a decoder that is still warming, which is neither
  // ready nor borrowed yet.
  const workers = new Set<DecoderProcess>()
  /** The last one is handed out first: it is the warmest. */
  const ready: DecoderProcess[] = []
  // A decoder stays in here while it parks, so the parking ones must not be added to this count.
  const borrowed = new Set<DecoderProcess>()
  const parking = new Map<DecoderProcess, Promise<boolean>>()
  // Remembers a "ready" message that came before anybody waited for it.
  const begun = new Set<DecoderProcess>()
  const fills = createSerialQueue()
  let disposing: Promise<void> | undefined
  let closed = false

  const diagnostics = () => ({
    workers: workers.size,
    ready: ready.length,
    borrowed: borrowed.size,
    readyPids: ready.flatMap(({ pid }) => pid ?? []),
    parking: parking.size,
    closed,
  })

  const assertOpen = () => {
    if (closed) throw fail('VIDEO_POOL_CLOSED')
  }

  function forget(worker: DecoderProcess): void {
    workers.delete(worker)
    borrowed.delete(worker)
    begun.delete(worker)
    const index = ready.indexOf(worker)
    if (index >= 0) ready.splice(index, 1)
  }

  function spawn(): DecoderProcess {
    assertOpen()
    if (workers.size >= maxWorkers) throw fail('VIDEO_POOL_LIMIT')
    const worker = spawnWorker()
    workers.add(worker)
    worker.on('exit', () => forget(worker))
    worker.on('message', (message) => {
      if (ownField(message, 'type') === 'ready') begun.add(worker)
    })
    return worker
  }

  function callsOf(worker: DecoderProcess) {
    return createDecoderCalls(worker, {
      timeout: (type) => fail(`VIDEO_POOL_REQUEST_TIMEOUT:${type}`),
      exit: () => fail('VIDEO_POOL_WORKER_EXIT'),
    })
  }

  // Settles with whichever comes first: the message, the exit or the limit. Each outcome clears
  // the timer and both listeners, so that nothing of a finished wait stays on the worker.
  function untilBegun(worker: DecoderProcess, limit: number): Promise<void> {
    if (begun.has(worker)) return Promise.resolve()
    return new Promise((resolve, reject) => {
      const settle = (tell: () => void) => {
        clearTimeout(timer)
        for (const end of endings) end()
        tell()
      }
      const timer = setTimeout(() => settle(() => reject(fail('VIDEO_POOL_START_TIMEOUT'))), limit)
      const endings = [
        worker.on('message', (message) => {
          if (ownField(message, 'type') === 'ready') settle(resolve)
        }),
        worker.on('exit', () => settle(() => reject(fail('VIDEO_POOL_START_EXIT')))),
      ]
    })
  }

  // Asks for a shutdown and gives the process 5 seconds before it is killed. It resolves after a
  // kill too, so a decoder that hangs does not hold up disposal.
  async function stop(worker: DecoderProcess): Promise<void> {
    if (!workers.has(worker)) return
    await new Promise<void>((resolve) => {
      const end = () => {
        clearTimeout(timer)
        stopListening()
        resolve()
      }
      const timer = setTimeout(() => {
        worker.kill()
        end()
      }, SHUTDOWN_MS)
      const stopListening = worker.on('exit', end)
      try {
        worker.postMessage({ type: 'shutdown' })
      } catch {
        end()
      }
    })
    forget(worker)
  }

  // The limit is a function because three waits ask for it in turn: fill grants each of them the
  // full deadline, while a reserve passes what is left of its own 15 seconds.
  async function warmOne(limit: () => number): Promise<void> {
    const worker = spawn()
    const calls = callsOf(worker)
    try {
      await untilBegun(worker, limit())
      assertOpen()
      const answer = await calls.ask({ type: 'warm', location: warmFile, width: 1920, height: 1080 }, limit())
      // Negated so that a missing generation fails as well, since undefined > 0 is false.
      if (!answer.ready || !answer.providerReady || !(answer.generation > 0)) throw fail('VIDEO_POOL_WARM_FRAME_MISSING')
      // Its proof is no longer needed, and its pictures would take half of the memory that it waits with.
      await calls.ask({ type: 'park' }, limit())
      assertOpen()
      // The process can have exited during the last wait, and forget has then already run; pushing
      // it now would lend a dead decoder.
      if (!workers.has(worker)) throw fail('VIDEO_POOL_WORKER_EXIT')
      ready.push(worker)
    } catch (error) {
      // A studio that ends has stopped it itself.
      if (!closed) onError(error)
      await stop(worker)
      throw error
    } finally {
      calls.release()
    }
  }

  const isTarget = isWholeNumberFrom(0, maxWorkers)

  async function fill(total: number): Promise<ReturnType<typeof diagnostics>> {
    if (!isTarget(total)) throw fail('VIDEO_POOL_TARGET_INVALID')
    return fills.run(async () => {
      while (ready.length + borrowed.size < total) await warmOne(() => deadlineMs)
      assertOpen()
      return diagnostics()
    })
  }

  async function ensureReady(idle: number, { minimumWorkers = 0, canWarm = () => true }: ReserveOptions = {}) {
    if (!isTarget(idle) || !isTarget(minimumWorkers)) throw fail('VIDEO_POOL_TARGET_INVALID')
    // Taken before the queue, so that waiting behind another fill uses up the same 15 seconds.
    const deadline = performance.now() + RESERVE_MS
    const left = () => Math.max(1, deadline - performance.now())
    return fills.run(async () => {
      while (ready.length < idle || ready.length + borrowed.size < minimumWorkers) {
        assertOpen()
        if (performance.now() > deadline) throw fail('VIDEO_POOL_RESERVE_TIMEOUT')
        if (!canWarm()) throw fail('VIDEO_POOL_RESERVE_ON_AIR')
        // Decoders on their way back are counted before new ones are started. With 3 workers
        // wanted, 2 of them idle, and 1 ready, 2 lent and 1 of these parking, 1 + 2 >= 3 and 1 + 1
        // >= 2 both hold, so it waits instead of spawning.
        const isEnough = ready.length + borrowed.size >= minimumWorkers && ready.length + parking.size >= idle
        if (workers.size < maxWorkers && !isEnough) {
          await warmOne(left)
          continue
        }
        if (parking.size === 0) throw fail('VIDEO_POOL_RESERVE_CAPACITY')
        let timer: NodeJS.Timeout | undefined
        const late = new Promise<never>((_, reject) => {
          timer = setTimeout(() => reject(fail('VIDEO_POOL_RESERVE_TIMEOUT')), left())
        })
        // The first decoder that settles wakes the loop to count again. A failed park resolves to
        // false instead of rejecting, so it does not break the reserve by itself.
        await Promise.race([...parking.values(), late]).finally(() => clearTimeout(timer))
      }
      assertOpen()
      return diagnostics()
    })
  }

  async function park(worker: DecoderProcess): Promise<boolean> {
    const calls = callsOf(worker)
    try {
      const answer = await calls.ask({ type: 'park' }, deadlineMs)
      if (!answer.parked || !workers.has(worker)) throw fail('VIDEO_POOL_PARK_UNCONFIRMED')
      borrowed.delete(worker)
      ready.push(worker)
      return true
    } catch (error) {
      onError(error)
      return false
    } finally {
      calls.release()
      parking.delete(worker)
    }
  }

  async function dispose(): Promise<void> {
    closed = true
    // The pool is closed before this wait, so a warming under way fails at its next check and
    // stops its own worker; as spawn refuses too, the set below can no longer grow.
    await fills.whenIdle()
    await Promise.all([...workers].map(stop))
  }

  return Object.freeze({
    /** Makes sure that so many decoders run. */
    start: (total = count) => fill(total),
    /** The reserve that a show needs before anybody watches. */
    ensureReady,
    /** A decoder that is not ready says "ready" by itself. */
    acquire(): { readonly worker: DecoderProcess; readonly ready: boolean } {
      assertOpen()
      const waiting = ready.pop()
      const worker = waiting ?? spawn()
      borrowed.add(worker)
      return { worker, ready: waiting !== undefined }
    },
    /** False when it was not taken back: whoever had it must end it. */
    release(worker: DecoderProcess): Promise<boolean> {
      // Comes first because a parking decoder is still borrowed and would otherwise be told to
      // park twice.
      const running = parking.get(worker)
      if (running) return running
      if (closed || !borrowed.has(worker)) return Promise.resolve(false)
      const work = park(worker)
      parking.set(worker, work)
      return work
    },
    dispose: () => (disposing ??= dispose()),
    diagnostics,
  })
}

export type NativeVideoWorkerPool = ReturnType<typeof createNativeVideoWorkerPool>
