import { errorCode, errorMessage, type Failure } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isRecord, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'

/** Whether a state only shows changes that the operator is still making. */
export interface OverlayStateFlags {
  readonly transient: boolean
}

/** What became of a command: the main process's event, or why there is none. */
export type OverlayAnswer =
  | { readonly ok?: undefined; readonly type: string; readonly state: OverlayState; readonly [field: string]: unknown }
  | { readonly ok: false; readonly cancelled: true; readonly superseded?: true }
  | { readonly ok: false; readonly cancelled?: undefined; readonly error: Failure }

export interface OverlayCommandClientOptions {
  readonly port: { handle(command: PlainRecord): Promise<unknown> }
  readonly idFactory: () => string
  readonly now: () => string
  readonly onState: (state: OverlayState, flags: OverlayStateFlags) => void
  readonly onError: (error: unknown) => void
  readonly maxQueued?: number
}

type Waiter = (answer: OverlayAnswer) => void

interface Entry {
  readonly type: string
  data: PlainRecord
  waiters: Waiter[]
  /** The operator has hidden meanwhile what this was to show: that it failed is no news. */
  isTakenBack?: boolean
}

const PUT = 'overlay.slot.put.v1'
const PREVIEW = 'overlay.slot.preview.v1'
const HIDE = 'overlay.slot.hide.v1'
const HIDE_ALL = 'overlay.hide-all.v1'
const SHOWING = /^overlay\.(?:slots?\.show|slot\.restart|restart-visible)\.v1$/
const CANCELLED: OverlayAnswer = Object.freeze({ ok: false, cancelled: true })
const SUPERSEDED: OverlayAnswer = Object.freeze({ ok: false, cancelled: true, superseded: true })

const EMPTY: OverlayState = Object.freeze({ revision: 0, sessionGeneration: 0, slots: Array<null>(8).fill(null) })

const answer = (waiters: readonly Waiter[], value: OverlayAnswer): void => {
  for (const waiter of waiters) waiter(deepCopy(value))
}

/**
 * Sends the commands of one set of overlays one after another, and brings the page's picture of the set in line with what
 * the main process publishes. A burst of edits comes down to the command under way and one that waits. Only hiding waits for
 * nothing.
 */
export function createOverlayCommandClient({
  port,
  idFactory,
  now,
  onState,
  onError,
  maxQueued = 64,
}: OverlayCommandClientOptions) {
  let queue: Entry[] = []
  let running: Entry | undefined
  let flushes: (() => void)[] = []
  let disposed = false
  let state = EMPTY
  let flags: OverlayStateFlags = { transient: false }
  let session: number | undefined
  let lastRevision = -1
  /** Rises when work under way has lost its meaning. */
  let epoch = 0

  function report(error: unknown): void {
    try {
      onError(error)
    } catch {
      // A broken report must not stop the commands.
    }
  }

  function cancelWaiting(isLost: (entry: Entry) => boolean = () => true): void {
    epoch += 1
    const cancelled = queue.filter(isLost)
    queue = queue.filter((entry) => !isLost(entry))
    for (const { waiters } of cancelled) answer(waiters, CANCELLED)
  }

  function receive(next: unknown, nextFlags: OverlayStateFlags = { transient: false }): void {
    if (disposed || !isRecord(next) || !Array.isArray(next['slots'])) return
    const published = { revision: 0, sessionGeneration: session ?? 0, ...next } as OverlayState
    const { sessionGeneration, revision } = published
    const isOtherProject = session !== undefined && sessionGeneration !== session
    if (isOtherProject) {
      cancelWaiting()
      lastRevision = -1
    }
    session = sessionGeneration
    if (revision < lastRevision) return
    lastRevision = revision
    state = deepCopy(published)
    flags = nextFlags
    if (isOtherProject || !running) onState(state, flags)
  }

  function handOver(type: string, data: PlainRecord): Promise<unknown> {
    const envelope = { type, commandId: idFactory(), createdAt: now() }
    return port.handle({ ...envelope, ...(session !== undefined && { sessionGeneration: session }), ...data })
  }

  async function run(entry: Entry): Promise<void> {
    const { type, data, waiters } = entry
    const own = epoch
    const isCurrent = () => epoch === own && !disposed
    try {
      const event = await handOver(type, data)
      const isWanted = isCurrent()
      if (isWanted) receive(ownField(event, 'state'), { transient: ownField(event, 'type') === 'overlay.preview.changed.v1' })
      answer(waiters, isWanted ? (event as OverlayAnswer) : CANCELLED)
    } catch (error) {
      if (isCurrent() && !entry.isTakenBack) {
        // Whatever failed here: what shall leave the program leaves it, and other overlays have nothing to do with this one.
        cancelWaiting((entry) => entry.type !== HIDE && 'slot' in data && entry.data['slot'] === data['slot'])
        report(error)
      }
      answer(waiters, {
        ok: false,
        error: { code: errorCode(error) ?? 'OVERLAY_COMMAND_FAILED', message: errorMessage(error) },
      })
    }
  }

  async function drain(): Promise<void> {
    if (running) return
    for (running = queue.shift(); running && !disposed; running = queue.shift()) await run(running)
    running = undefined
    settle()
  }

  /**
   * A command that shows something may wait for a slow disk, and the program must not. What is hidden here has its turn all the
   * same: something before it may still show it again.
   */
  function hideAtOnce(type: string, data: PlainRecord): void {
    if (!running) return
    const concernsRunning = type === HIDE_ALL || data['slot'] === running.data['slot']
    if (concernsRunning && SHOWING.test(running.type)) running.isTakenBack = true
    handOver(type, data).catch(() => undefined)
  }

  function settle(): void {
    if (!disposed) onState(state, flags)
    const waiting = flushes
    flushes = []
    for (const done of waiting) done()
  }

  /** Lays an edit over the one that waits last, when both concern the same slot. */
  function merge(type: string, data: PlainRecord, waiter: Waiter): boolean {
    const last = queue.at(-1)
    if ((type !== PUT && type !== PREVIEW) || last?.type !== type || last.data['slot'] !== data['slot']) return false
    answer(last.waiters, SUPERSEDED)
    const patch = { ...(last.data['patch'] as PlainRecord | undefined), ...(data['patch'] as PlainRecord | undefined) }
    last.data = deepCopy(type === PREVIEW ? { ...data, patch } : data)
    last.waiters = [waiter]
    return true
  }

  return Object.freeze({
    /** Never fails: the answer says what went wrong. */
    send(type: string, data: PlainRecord = {}): Promise<OverlayAnswer> {
      if (disposed) return Promise.resolve(CANCELLED)
      return new Promise((resolve) => {
        if (merge(type, data, resolve)) return
        if (queue.length >= maxQueued) {
          const error = { code: 'OVERLAY_COMMAND_QUEUE_LIMIT', message: 'Слишком много незавершённых изменений оверлея.' }
          resolve({ ok: false, error })
          report(error)
          return
        }
        if (type === HIDE || type === HIDE_ALL) hideAtOnce(type, data)
        queue.push({ type, data: deepCopy(data), waiters: [resolve] })
        void drain()
      })
    },
    receive,
    flush: (): Promise<void> => (running ? new Promise((resolve) => flushes.push(resolve)) : Promise.resolve()),
    diagnostics: () => ({ pending: queue.length + (running ? 1 : 0), sessionGeneration: session }),
    dispose(): void {
      disposed = true
      cancelWaiting()
      const waiting = flushes
      flushes = []
      for (const done of waiting) done()
    },
  })
}

export type OverlayCommandClient = ReturnType<typeof createOverlayCommandClient>
