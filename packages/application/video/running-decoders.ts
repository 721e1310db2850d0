import { codedError } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ClipStatus, DecoderProperties, DecoderRequest } from '#contracts/video/decoder-protocol.ts'
import type { DecoderFrames, DecoderProcess, DecoderSounds, VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { createSerialQueue, type SerialQueue } from '../core/serial-queue.ts'
import { settleOwners } from '../core/settle-owners.ts'
import { createDecoderCalls, type DecoderCalls } from './decoder-calls.ts'
import type { NativeVideoWorkerPool } from './decoder-pool.ts'
import { createDecoderSounding, type SoundingDecoder } from './decoder-sounding.ts'
import { loopProperties } from './video-loops.ts'

export interface Size {
  readonly width: number
  readonly height: number
}

export interface VideoClock {
  readonly sourceId: string
  readonly materialId: string
  readonly surface: MaterialSurface
  readonly state: ClipStatus
}

export interface VideoFailureContext {
  readonly sourceId?: string
  readonly materialId?: string
  readonly surface?: MaterialSurface
  readonly operation?: string
}

export interface RunningDecodersOptions {
  readonly frames: DecoderFrames
  readonly workerPool: Pick<NativeVideoWorkerPool, 'acquire' | 'release' | 'dispose' | 'diagnostics'>
  /** Without it films are mute. */
  readonly audio?: DecoderSounds | undefined
  /** Refuses a file out of reach, which would hold its decoder for ever. */
  readonly assertReadable?: (location: string) => Promise<void>
  readonly onClock?: (clock: VideoClock) => void
  readonly onError?: (error: unknown, context: VideoFailureContext) => void
  readonly deadlineMs?: number
  readonly maxBytes?: number
  readonly maxSources?: number
}

/** A process that has a film open. */
export interface RunningDecoder extends SoundingDecoder {
  readonly worker: DecoderProcess
  readonly calls: DecoderCalls
  readonly work: SerialQueue
  /** End what listens to its process. */
  readonly endings: (() => void)[]
  key: string
  bytes: number
  size: Size
  references: number
  state: ClipStatus | undefined
  provider: FrameProviderHandle | undefined
  warm: boolean
  lastUsed: number
  exited: boolean
  failed: Error | undefined
  started: Promise<void>
  stopping: Promise<void> | undefined
  /** The scenes say whether one shows it, what it does once nobody needs it, and how long it is still heard. */
  active: boolean
  whenIdle: 'rests' | 'plays' | 'ends'
  leaving: Promise<void>
}

const GIGABYTE = 1_073_741_824
/** Pictures that a decoder keeps. */
const SLOTS = 8
const STANDBYS = 2
const SHUTDOWN_MS = 5_000
const LOOK_MS = 5

const DISPOSED = 'NATIVE_VIDEO_DISPOSED'
const bytesOf = ({ width, height }: Size) => width * height * 4 * SLOTS
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** What a decoder is known by to those who want the same. */
function keyOf(size: Size, request: VideoSourceRequest): string {
  const { surface, materialId, location, version, revision, trimPreview, trimStart, trimEnd, compositionKey } = request
  return JSON.stringify([
    size.width,
    size.height,
    surface,
    materialId,
    location,
    // What is on air doesn't begin anew because its file was saved meanwhile.
    isLiveMaterialSurface(surface) ? null : version,
    revision,
    trimPreview,
    trimStart,
    trimEnd,
    compositionKey ?? null,
  ])
}

export const isAvailable = (entry: RunningDecoder | undefined): entry is RunningDecoder =>
  entry !== undefined && !entry.stopping && !entry.exited && !entry.failed

/** The decoders of everything that plays. Some stay ready for a while afterwards; all of them together keep to their memory. */
export function createRunningDecoders({
  frames,
  workerPool,
  audio,
  assertReadable = async () => {},
  onClock = () => {},
  onError = () => {},
  deadlineMs = 15_000,
  maxBytes = GIGABYTE,
  maxSources = 8,
}: RunningDecodersOptions) {
  const entries = new Map<string, RunningDecoder>()
  /** The one that the next request of a key gets. */
  const registered = new Map<string, RunningDecoder>()
  const starts = new Map<string, Promise<RunningDecoder>>()
  const turns = createSerialQueue()
  let allocated = 0
  let created = 0
  let disposed = false

  function report(error: unknown, context: VideoFailureContext = {}): void {
    const entry = context.sourceId === undefined ? undefined : entries.get(context.sourceId)
    try {
      onError(error, { ...(entry && { materialId: entry.request.materialId, surface: entry.request.surface }), ...context })
    } catch {
      // Nobody is left to tell.
    }
  }

  const available = (): readonly RunningDecoder[] => [...entries.values()].filter(isAvailable)

  const assertOpen = () => {
    if (disposed) throw codedError(DISPOSED, 'Владелец видео завершён.')
  }

  /** One step at a time for each decoder. */
  function on<Result>(entry: RunningDecoder, step: () => Promise<Result>): Promise<Result> {
    return entry.work.run(() => {
      if (!isAvailable(entry)) throw codedError(DISPOSED, 'Видеодекодер завершён.')
      return step()
    })
  }

  /** One change at a time for all of them. */
  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    return turns.run(() => {
      assertOpen()
      return step()
    })
  }

  async function ask(entry: RunningDecoder, request: DecoderRequest): Promise<void> {
    entry.state = await entry.calls.ask(request, deadlineMs)
  }

  const setProperties = (entry: RunningDecoder, values: DecoderProperties) => ask(entry, { type: 'properties', values })

  const sounding = createDecoderSounding<RunningDecoder>({ audio, setProperties })

  function admits(bytes: number): boolean {
    return entries.size < maxSources && allocated + bytes <= maxBytes
  }

  async function until(met: () => boolean, failure: Error): Promise<void> {
    for (const deadline = performance.now() + deadlineMs; !met(); await wait(LOOK_MS))
      if (performance.now() > deadline) throw failure
  }

  function spawn(request: VideoSourceRequest, size: Size, key: string): RunningDecoder {
    const bytes = bytesOf(size)
    if (!admits(bytes))
      throw codedError('NATIVE_VIDEO_MEMORY_BUDGET', 'Для следующего видеодекодера недостаточно выделенного бюджета памяти.')
    const { worker, ready } = workerPool.acquire()
    const id = `native-video:${crypto.randomUUID()}`
    const calls = createDecoderCalls(worker, {
      timeout: () => codedError('NATIVE_VIDEO_TIMEOUT', 'Видеодекодер не ответил вовремя.'),
      exit: () => codedError('NATIVE_VIDEO_EXIT', 'Видеопроцесс завершился.'),
    })
    let hasBegun = ready
    const entry: RunningDecoder = {
      id,
      worker,
      calls,
      work: createSerialQueue(),
      endings: [],
      key,
      bytes,
      request,
      size,
      references: 0,
      state: undefined,
      provider: undefined,
      warm: false,
      lastUsed: 0,
      hasSound: false,
      exited: false,
      failed: undefined,
      started: Promise.resolve(),
      stopping: undefined,
      active: false,
      whenIdle: 'rests',
      leaving: Promise.resolve(),
    }
    created++
    allocated += bytes
    entries.set(id, entry)
    registered.set(key, entry)
    entry.endings.push(
      worker.on('message', (message) => {
        const type = ownField(message, 'type')
        if (type === 'ready') hasBegun = true
        else if (type === 'clock') followClock(entry, ownField(message, 'state') as ClipStatus)
        else if (type === 'source-error') failSource(entry, String(ownField(message, 'message')))
      }),
      worker.on('exit', (code) => followExit(entry, code)),
    )
    entry.started = begin(entry, () => hasBegun)
    // Whoever waits for it hears of a failure; so does everybody else, by the state of the entry.
    entry.started.catch(() => undefined)
    return entry
  }

  async function begin(entry: RunningDecoder, hasBegun: () => boolean): Promise<void> {
    const { id, worker, request, size } = entry
    const assertRuns = () => {
      if (entry.failed) throw entry.failed
      if (entry.stopping) throw codedError(DISPOSED, 'Подготовка видео отменена.')
    }
    const isWarm = hasBegun()
    await until(() => (assertRuns(), hasBegun()), codedError('NATIVE_VIDEO_START_TIMEOUT', 'Видеопроцесс не запустился.'))
    await assertReadable(request.location)
    const provider = frames.open(id, worker.pid)
    entry.provider = provider
    async function showFirstPicture(): Promise<void> {
      const { keepWarm: _1, forceNew: _2, reuseSourceId: _3, reuseAtPosition: _4, ...source } = request
      await ask(entry, {
        type: 'start',
        ...source,
        ...size,
        loopProperties: loopProperties(request),
        sourceId: id,
        receiver: frames.receiver,
        silent: !isLiveMaterialSurface(request.surface) && !(audio && request.hasAudio),
      })
      await until(
        () => (assertRuns(), frames.hasPicture(provider)),
        codedError('NATIVE_VIDEO_FRAME_TIMEOUT', 'Не получена готовая видеоповерхность.'),
      )
    }
    const opened = showFirstPicture()
    // A process that has only just begun has no sound yet that could be reached.
    if (!isWarm) await opened
    await sounding.openPort(entry, request, opened)
  }

  function followClock(entry: RunningDecoder, state: ClipStatus): void {
    entry.state = state
    if (!entry.active || !isAvailable(entry)) return
    const { materialId, surface } = entry.request
    try {
      onClock({ sourceId: entry.id, materialId, surface, state })
    } catch (error) {
      report(error, { sourceId: entry.id })
    }
  }

  function invalidate(entry: RunningDecoder, error: Error): void {
    entry.failed ??= error
    entry.active = false
    entry.warm = false
    if (registered.get(entry.key) === entry) registered.delete(entry.key)
    entry.calls.fail(error)
  }

  function failSource(entry: RunningDecoder, message: string): void {
    if (entry.failed || entry.stopping) return
    const error = codedError('NATIVE_VIDEO_SOURCE_FAILED', message)
    invalidate(entry, error)
    sounding.silence(entry).catch((problem: unknown) => report(problem, { sourceId: entry.id, operation: 'close-audio-gate' }))
    report(error, { sourceId: entry.id })
    if (entry.references === 0) void stop(entry).catch(() => undefined)
  }

  function followExit(entry: RunningDecoder, code: number | null): void {
    entry.exited = true
    const error = codedError('NATIVE_VIDEO_EXIT', `Видеодекодер завершился (${code}).`)
    invalidate(entry, error)
    if (entry.stopping || disposed) return
    report(error, { sourceId: entry.id })
    void stop(entry).catch(() => undefined)
  }

  async function endWorker({ worker, exited, failed }: RunningDecoder): Promise<void> {
    if (exited || (!failed && (await workerPool.release(worker)))) return
    await new Promise<void>((resolve, reject) => {
      const stopListening = worker.on('exit', () => {
        clearTimeout(timer)
        stopListening()
        resolve()
      })
      const timer = setTimeout(() => {
        stopListening()
        worker.kill()
        reject(codedError('NATIVE_VIDEO_SHUTDOWN_TIMEOUT', 'Видеопроцесс не завершился штатно.'))
      }, SHUTDOWN_MS)
      worker.postMessage({ type: 'shutdown' })
    })
  }

  async function end(entry: RunningDecoder): Promise<void> {
    if (registered.get(entry.key) === entry) registered.delete(entry.key)
    await entry.leaving
    const failures: unknown[] = []
    const tryTo = async (step: () => unknown) => {
      try {
        await step()
      } catch (error) {
        failures.push(error)
      }
    }
    if (!entry.exited && !entry.failed) await tryTo(() => setProperties(entry, { mute: true, pause: true }))
    await tryTo(() => sounding.release(entry))
    if (entry.provider !== undefined) await tryTo(() => frames.close(entry.id))
    for (const stopListening of entry.endings) stopListening()
    entry.calls.release()
    await tryTo(() => endWorker(entry))
    entries.delete(entry.id)
    allocated -= entry.bytes
    if (failures.length > 0) throw new AggregateError(failures, 'Не удалось штатно завершить видеодекодер.')
  }

  function stop(entry: RunningDecoder): Promise<void> {
    if (!entry.stopping) {
      entry.stopping = end(entry)
      entry.stopping.catch((error: unknown) => report(error, { sourceId: entry.id, operation: 'stop' }))
    }
    return entry.stopping
  }

  const mayStayIdle = (entry: RunningDecoder) =>
    isAvailable(entry) && entry.warm && registered.get(entry.key) === entry && !disposed && entry.whenIdle !== 'ends'

  async function trimWarm(incoming = 0): Promise<void> {
    for (;;) {
      const candidates = [...entries.values()]
        .filter((entry) => !entry.stopping && entry.references === 0 && entry.warm)
        .filter((entry) => !(registered.get(entry.key) === entry && entry.whenIdle === 'plays'))
        .sort((a, b) => a.lastUsed - b.lastUsed)
      const [oldest] = candidates
      const isTight =
        candidates.length > STANDBYS ||
        allocated + incoming > maxBytes ||
        entries.size >= maxSources ||
        (incoming > 0 && workerPool.diagnostics().ready === 0)
      if (!oldest || !isTight) return
      oldest.warm = false
      await stop(oldest).catch(() => undefined)
    }
  }

  function retire(entry: RunningDecoder): void {
    if (entry.references > 0 || entry.stopping) return
    if (!mayStayIdle(entry)) {
      void stop(entry).catch(() => undefined)
      return
    }
    entry.active = false
    const pause = entry.whenIdle === 'plays' ? Promise.resolve() : on(entry, () => setProperties(entry, { pause: true }))
    pause.then(() => trimWarm()).catch((error: unknown) => report(error, { sourceId: entry.id }))
  }

  function lease(entry: RunningDecoder): ResourceLease {
    entry.references++
    let held = true
    return Object.freeze({
      release() {
        if (!held) return
        held = false
        entry.references--
        retire(entry)
      },
    })
  }

  function reRegister(entry: RunningDecoder): void {
    const key = keyOf(entry.size, entry.request)
    if (key === entry.key) return
    if (registered.get(entry.key) === entry) registered.delete(entry.key)
    entry.key = key
    registered.set(key, entry)
  }

  /** It serves another request from now on. */
  function change(entry: RunningDecoder, request: Partial<VideoSourceRequest>): void {
    entry.request = { ...entry.request, ...request }
    reRegister(entry)
  }

  /** Which part of its film it plays, and whether again and again. */
  async function configureLoop(entry: RunningDecoder, settings: VideoSourceRequest['settings'], force = false): Promise<void> {
    const { request } = entry
    const { loop = request.loop, trimStart = request.trimStart, trimEnd = request.trimEnd } = settings
    const range = { trimStart: toNumber(trimStart), trimEnd: trimEnd === null ? request.duration : toNumber(trimEnd) }
    const next = { ...range, loop: Boolean(loop) }
    const isMoved = range.trimStart !== request.trimStart || range.trimEnd !== request.trimEnd
    if (force || next.loop !== request.loop || isMoved) {
      const values = loopProperties({ ...next, duration: request.duration })
      await ask(entry, { type: 'properties', values, ...(isMoved && { range }) })
    }
    change(entry, { ...next, settings })
  }

  async function startAfterReclaim(request: VideoSourceRequest, size: Size, key: string): Promise<RunningDecoder> {
    const bytes = bytesOf(size)
    await trimWarm(bytes)
    while (!admits(bytes)) {
      const leaving = [...entries.values()].filter(({ stopping }) => stopping !== undefined)
      const freed = leaving.reduce((sum, entry) => sum + entry.bytes, 0)
      if (leaving.length === 0 || entries.size - leaving.length >= maxSources || allocated - freed + bytes > maxBytes) break
      await Promise.race(leaving.map(async ({ stopping }) => stopping?.catch(() => undefined)))
    }
    assertOpen()
    return spawn(request, size, key)
  }

  /** A new one, or the one that is just being started for somebody else who wants the same. */
  function start(request: VideoSourceRequest, size: Size, key: string): Promise<RunningDecoder> {
    const running = starts.get(key)
    if (running) return running
    const starting = startAfterReclaim(request, size, key)
    starts.set(key, starting)
    void starting.catch(() => undefined).finally(() => starts.delete(key))
    return starting
  }

  function findRunning(key: string, { forceNew }: VideoSourceRequest): RunningDecoder | undefined {
    const known = registered.get(key)
    if (forceNew) return isAvailable(known) && known.warm && !known.active ? known : undefined
    const active = available().find((entry) => entry.key === key && entry.active)
    return active ?? (isAvailable(known) ? known : undefined)
  }

  /** The given one, one that does the same already, or else a new one. */
  async function obtain(request: VideoSourceRequest, size: Size, given?: RunningDecoder) {
    const key = keyOf(size, request)
    const running = given ?? findRunning(key, request)
    const isReused = running !== undefined || starts.has(key)
    const entry = running ?? (await start(request, size, key))
    return { entry, isReused, resourceLease: lease(entry) }
  }

  async function resize(entry: RunningDecoder, size: Size): Promise<Size | undefined> {
    if (deepEqual(entry.size, size)) return undefined
    const before = entry.size
    const bytes = bytesOf(size)
    // Both sizes exist while the decoder changes over: those that only wait make room for that.
    if (allocated + bytes > maxBytes) await trimWarm(bytes)
    if (allocated + bytes > maxBytes)
      throw codedError('NATIVE_VIDEO_MEMORY_BUDGET', 'Недостаточно памяти для смены разрешения видео.')
    allocated += bytes
    try {
      await on(entry, () => ask(entry, { type: 'resize', ...size }))
      if (!isAvailable(entry)) throw codedError('NATIVE_VIDEO_SOURCE_MISSING', 'Источник видео больше недоступен.')
    } catch (error) {
      allocated -= bytes
      if (isAvailable(entry))
        await on(entry, () => entry.calls.ask({ type: 'resize', ...before }, deadlineMs)).catch((problem: unknown) =>
          report(problem, { sourceId: entry.id, operation: 'resolution-rollback' }),
        )
      throw error
    }
    allocated -= entry.bytes
    entry.bytes = bytes
    entry.size = size
    reRegister(entry)
    return before
  }

  async function clearWarm(materialId?: string): Promise<void> {
    const own = [...entries.values()].filter(({ request }) => materialId === undefined || request.materialId === materialId)
    // One that is not warm either has only just begun: somebody is about to take it.
    const idle = own.filter(({ warm, references, stopping }) => warm && references === 0 && !stopping)
    for (const entry of own) entry.warm = false
    await Promise.all(idle.map(stop))
  }

  async function dispose(): Promise<void> {
    disposed = true
    await turns.whenIdle()
    await Promise.allSettled([...starts.values()])
    try {
      await settleOwners(
        [...entries.values()].map((entry) => () => stop(entry)),
        'Не все видеопроцессы завершились штатно.',
      )
    } finally {
      frames.dispose()
      await workerPool.dispose()
    }
  }

  return Object.freeze({
    find: (id: string): RunningDecoder | undefined => entries.get(id),
    available,
    /** What a scene shows of the same wish already, in whatever size. */
    findShown: (request: VideoSourceRequest): RunningDecoder | undefined =>
      available().find((entry) => entry.active && entry.key === keyOf(entry.size, request)),
    obtain,
    lease,
    change,
    configureLoop,
    resize,
    trimWarm,
    clearWarm,
    /** Decoders go on with the file that they have, and count as those of the same film at its new place. */
    relocate(materialId: string, from: string, to: string): void {
      for (const entry of entries.values())
        if (entry.request.materialId === materialId && entry.request.location === from) change(entry, { location: to })
    },
    on,
    inTurn,
    ask,
    sounding,
    report,
    assertOpen,
    isClosed: () => disposed,
    diagnostics() {
      const all = available()
      return {
        sources: entries.size,
        createdSources: created,
        workerPool: workerPool.diagnostics(),
        activeSources: all.filter(({ active }) => active).length,
        standbySources: all.filter(({ warm, references }) => warm && references === 0).length,
        allocated,
        closed: disposed,
      }
    },
    dispose,
  })
}

export type RunningDecoders = ReturnType<typeof createRunningDecoders>
