import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { isLiveMaterialSurface, isMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ClipStatus, DecoderProperties, DecoderRequest } from '#contracts/video/decoder-protocol.ts'
import type { DecoderFrames, DecoderProcess, DecoderSounds, VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { createSerialQueue, type SerialQueue } from '../core/serial-queue.ts'
import { settleOwners } from '../core/settle-owners.ts'
import { createDecoderCalls, type DecoderCalls } from './decoder-calls.ts'
import type { NativeVideoWorkerPool } from './decoder-pool.ts'
import { createDecoderSounding, type Activation, type SoundingDecoder } from './decoder-sounding.ts'
import { loopProperties } from './video-loops.ts'

interface Size {
  readonly width: number
  readonly height: number
}

type Settings = Readonly<Record<string, unknown>>

/** One video of a scene that is to be shown. */
export interface VideoDestination {
  readonly sourceId: string
  readonly surface: MaterialSurface
  readonly playing: boolean
  readonly settings?: Settings
}

export interface VideoControl {
  readonly position?: number
  readonly playing?: boolean
  readonly settings?: Settings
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

export interface NativeVideoSourceOwnerOptions {
  readonly frames: DecoderFrames
  readonly workerPool: Pick<NativeVideoWorkerPool, 'acquire' | 'release' | 'dispose' | 'diagnostics'>
  /** Without it films are mute. */
  readonly audio?: DecoderSounds | undefined
  /** Refuses a file out of reach, which would hold its decoder for ever. */
  readonly assertReadable?: (location: string) => Promise<void>
  readonly onClock?: (clock: VideoClock) => void
  readonly onError?: (error: unknown, context: VideoFailureContext) => void
  readonly renderBoundsForSurface?: (surface: MaterialSurface) => Size
  readonly deadlineMs?: number
  readonly maxBytes?: number
  readonly maxSources?: number
}

/** One running decoder. */
interface Entry extends SoundingDecoder {
  readonly worker: DecoderProcess
  readonly calls: DecoderCalls
  readonly work: SerialQueue
  key: string
  bytes: number
  size: Size
  references: number
  visualReferences: number
  state: ClipStatus | undefined
  provider: FrameProviderHandle | undefined
  /** Under way or in line. */
  seeks: number
  /** How often somebody has said whether it is to play: only the newest counts, however long a seek before it takes. */
  playOrders: number
  activation: Activation | undefined
  active: boolean
  usedInScene: boolean
  warm: boolean
  lastUsed: number
  exited: boolean
  failed: Error | undefined
  started: Promise<void>
  /** Under way from Program, while it is still heard. */
  leaving: Promise<void>
  stopping: Promise<void> | undefined
}

const isOnAir = ({ active, surface }: Activation) => active && isLiveMaterialSurface(surface)
const isOnProgram = ({ active, surface, playing }: Activation) => active && surface === 'program' && playing

/** What a scene makes of one video. */
interface Change {
  readonly entry: Entry
  /** Whether the scene shows it. */
  readonly isNamed: boolean
  readonly before: Activation
  readonly next: Activation
}

const GIGABYTE = 1_073_741_824
const FULL_HD: Size = { width: 1920, height: 1080 }
/** Pictures that a decoder keeps. */
const SLOTS = 8
const STANDBYS = 2
const SAME_POSITION = 0.0001
const SHUTDOWN_MS = 5_000
/** By which a film's beginning may be heard later than the end of the one before it. */
const LINGER_MS = 30
const LOOK_MS = 5

const DISPOSED = 'NATIVE_VIDEO_DISPOSED'
const MISSING = 'NATIVE_VIDEO_SOURCE_MISSING'
const bytesOf = ({ width, height }: Size) => width * height * 4 * SLOTS
const isPhysical = (surface: string) => surface.startsWith('physical-')
const isStream = (surface: string) => surface.startsWith('stream-')
const isMain = (surface: string) => surface === 'preview' || surface === 'program'
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** As large as it is shown, never larger than it is. */
function fitInto({ width, height }: Size, bounds: Size): Size {
  const factor = Math.min(1, bounds.width / width, bounds.height / height)
  const even = (length: number) => Math.max(2, Math.round((length * factor) / 2) * 2)
  return { width: even(width), height: even(height) }
}

function keyOf(size: Size, request: VideoSourceRequest): string {
  const { surface, materialId, location, revision, trimPreview, trimStart, trimEnd, compositionKey } = request
  return JSON.stringify([
    size.width,
    size.height,
    surface,
    materialId,
    location,
    revision,
    trimPreview,
    trimStart,
    trimEnd,
    compositionKey ?? null,
  ])
}

/**
 * The decoders of everything that plays. A running one is shared by all who want the same, goes over from Preview to Program
 * in a take, and stays ready for a while afterwards; all of them together keep to their memory.
 */
export function createNativeVideoSourceOwner({
  frames,
  workerPool,
  audio,
  assertReadable = async () => {},
  onClock = () => {},
  onError = () => {},
  renderBoundsForSurface = () => FULL_HD,
  deadlineMs = 15_000,
  maxBytes = GIGABYTE,
  maxSources = 8,
}: NativeVideoSourceOwnerOptions) {
  const entries = new Map<string, Entry>()
  /** The entry that the next request of a key gets. */
  const registered = new Map<string, Entry>()
  const starts = new Map<string, Promise<Entry>>()
  const activations = createSerialQueue()
  let allocated = 0
  let created = 0
  let warmEpoch = 0
  let disposing: Promise<void> | undefined
  let disposed = false

  const isAvailable = (entry: Entry | undefined): entry is Entry =>
    entry !== undefined && !entry.stopping && !entry.exited && !entry.failed

  function report(error: unknown, context: VideoFailureContext = {}): void {
    const entry = context.sourceId === undefined ? undefined : entries.get(context.sourceId)
    try {
      onError(error, { ...(entry && { materialId: entry.request.materialId, surface: entry.request.surface }), ...context })
    } catch {
      // Nobody is left to tell.
    }
  }

  const assertOpen = () => {
    if (disposed) throw codedError(DISPOSED, 'Владелец видео завершён.')
  }

  /** One step at a time for each decoder. */
  function on<Result>(entry: Entry, step: () => Promise<Result>): Promise<Result> {
    return entry.work.run(() => {
      if (!isAvailable(entry)) throw codedError(DISPOSED, 'Видеодекодер завершён.')
      return step()
    })
  }

  /** One scene at a time for all of them. */
  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    return activations.run(() => {
      assertOpen()
      return step()
    })
  }

  async function ask(entry: Entry, request: DecoderRequest): Promise<void> {
    entry.state = await entry.calls.ask(request, deadlineMs)
  }

  const setProperties = (entry: Entry, values: DecoderProperties) => ask(entry, { type: 'properties', values })

  const sounding = createDecoderSounding<Entry>({ audio, setProperties })

  /* ------------------------------------------------------------ starting */

  function admits(bytes: number): boolean {
    return entries.size < maxSources && allocated + bytes <= maxBytes
  }

  async function until(met: () => boolean, failure: Error): Promise<void> {
    for (const deadline = performance.now() + deadlineMs; !met(); await wait(LOOK_MS))
      if (performance.now() > deadline) throw failure
  }

  function start(request: VideoSourceRequest, size: Size, key: string): Entry {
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
    const entry: Entry = {
      id,
      worker,
      calls,
      work: createSerialQueue(),
      key,
      bytes,
      request,
      size,
      references: 0,
      visualReferences: 0,
      state: undefined,
      provider: undefined,
      seeks: 0,
      playOrders: 0,
      activation: undefined,
      active: false,
      usedInScene: false,
      warm: false,
      lastUsed: 0,
      hasSound: false,
      exited: false,
      failed: undefined,
      started: Promise.resolve(),
      leaving: Promise.resolve(),
      stopping: undefined,
    }
    created++
    allocated += bytes
    entries.set(id, entry)
    registered.set(key, entry)
    const endings = [
      worker.on('message', (message) => {
        const type = ownField(message, 'type')
        if (type === 'ready') hasBegun = true
        else if (type === 'clock') followClock(entry, ownField(message, 'state') as ClipStatus)
        else if (type === 'source-error') failSource(entry, String(ownField(message, 'message')))
      }),
      worker.on('exit', (code) => followExit(entry, code)),
    ]
    listeners.set(entry, endings)
    entry.started = begin(entry, () => hasBegun)
    // Whoever waits for it hears of a failure; so does everybody else, by the state of the entry.
    entry.started.catch(() => undefined)
    return entry
  }

  const listeners = new WeakMap<Entry, (() => void)[]>()

  async function begin(entry: Entry, hasBegun: () => boolean): Promise<void> {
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

  function followClock(entry: Entry, state: ClipStatus): void {
    entry.state = state
    if (!entry.active || !isAvailable(entry)) return
    const { materialId, surface } = entry.request
    try {
      onClock({ sourceId: entry.id, materialId, surface, state })
    } catch (error) {
      report(error, { sourceId: entry.id })
    }
  }

  function invalidate(entry: Entry, error: Error): void {
    entry.failed ??= error
    entry.active = false
    entry.warm = false
    if (registered.get(entry.key) === entry) registered.delete(entry.key)
    entry.calls.fail(error)
  }

  function failSource(entry: Entry, message: string): void {
    if (entry.failed || entry.stopping) return
    const error = codedError('NATIVE_VIDEO_SOURCE_FAILED', message)
    invalidate(entry, error)
    sounding.silence(entry).catch((problem: unknown) => report(problem, { sourceId: entry.id, operation: 'close-audio-gate' }))
    report(error, { sourceId: entry.id })
    if (entry.references === 0) void stop(entry).catch(() => undefined)
  }

  function followExit(entry: Entry, code: number | null): void {
    entry.exited = true
    const error = codedError('NATIVE_VIDEO_EXIT', `Видеодекодер завершился (${code}).`)
    invalidate(entry, error)
    if (entry.stopping || disposed) return
    report(error, { sourceId: entry.id })
    void stop(entry).catch(() => undefined)
  }

  /* ------------------------------------------------------------ stopping */

  async function endWorker({ worker, exited, failed }: Entry): Promise<void> {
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

  async function end(entry: Entry): Promise<void> {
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
    for (const stopListening of listeners.get(entry) ?? []) stopListening()
    entry.calls.release()
    await tryTo(() => endWorker(entry))
    entries.delete(entry.id)
    allocated -= entry.bytes
    if (failures.length > 0) throw new AggregateError(failures, 'Не удалось штатно завершить видеодекодер.')
  }

  function stop(entry: Entry): Promise<void> {
    if (!entry.stopping) {
      entry.stopping = end(entry)
      entry.stopping.catch((error: unknown) => report(error, { sourceId: entry.id, operation: 'stop' }))
    }
    return entry.stopping
  }

  /* ------------------------------------------------------------ keeping */

  const playsHidden = ({ activation }: Entry) => activation?.settings['pauseOnHide'] === false

  const mayStayIdle = (entry: Entry) =>
    isAvailable(entry) &&
    entry.warm &&
    registered.get(entry.key) === entry &&
    !disposed &&
    (!entry.usedInScene || playsHidden(entry))

  async function trimWarm(incoming = 0): Promise<void> {
    for (;;) {
      const candidates = [...entries.values()]
        .filter((entry) => !entry.stopping && entry.references === 0 && entry.warm)
        .filter((entry) => !(registered.get(entry.key) === entry && entry.activation?.playing && playsHidden(entry)))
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

  function retire(entry: Entry): void {
    if (entry.references > 0 || entry.stopping) return
    if (!mayStayIdle(entry)) {
      void stop(entry).catch(() => undefined)
      return
    }
    entry.active = false
    const pause = playsHidden(entry) ? Promise.resolve() : on(entry, () => setProperties(entry, { pause: true }))
    pause.then(() => trimWarm()).catch((error: unknown) => report(error, { sourceId: entry.id }))
  }

  function leaseOf(entry: Entry): ResourceLease {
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

  function reRegister(entry: Entry): void {
    const key = keyOf(entry.size, entry.request)
    if (key === entry.key) return
    if (registered.get(entry.key) === entry) registered.delete(entry.key)
    entry.key = key
    registered.set(key, entry)
  }

  /* ------------------------------------------------------------ preparing */

  async function startAfterReclaim(request: VideoSourceRequest, size: Size, key: string): Promise<Entry> {
    const bytes = bytesOf(size)
    await trimWarm(bytes)
    while (!admits(bytes)) {
      const leaving = [...entries.values()].filter(({ stopping }) => stopping !== undefined)
      const freed = leaving.reduce((sum, entry) => sum + entry.bytes, 0)
      if (leaving.length === 0 || entries.size - leaving.length >= maxSources || allocated - freed + bytes > maxBytes) break
      await Promise.race(leaving.map(async ({ stopping }) => stopping?.catch(() => undefined)))
    }
    assertOpen()
    return start(request, size, key)
  }

  function runningFor(key: string, { forceNew }: VideoSourceRequest): Entry | undefined {
    const known = registered.get(key)
    if (forceNew) return isAvailable(known) && known.warm && !known.active ? known : undefined
    const active = [...entries.values()].find((entry) => entry.key === key && entry.active && isAvailable(entry))
    return active ?? (isAvailable(known) ? known : undefined)
  }

  /** The decoder of another surface that goes on playing on the new one. */
  async function handOver(request: VideoSourceRequest, size: Size): Promise<Entry | undefined> {
    const { reuseSourceId = '', reuseAtPosition = false } = request
    const entry = entries.get(reuseSourceId)
    if (!isAvailable(entry)) return undefined
    // The film's range, its footage or its file may just have been changed: that takes another decoder.
    const isSame =
      (['materialId', 'location', 'trimPreview', 'revision', 'trimStart', 'trimEnd'] as const).every(
        (field) => entry.request[field] === request[field],
      ) &&
      isStream(entry.request.surface) === isStream(request.surface) &&
      (deepEqual(entry.size, size) || (isMain(entry.request.surface) && isMain(request.surface)))
    const lacksSound = request.hasAudio && audio && isLiveMaterialSurface(request.surface) && !entry.hasSound
    if (!isSame || lacksSound) return undefined
    if (reuseAtPosition) {
      const { state } = entry
      const stands =
        state?.ready && state.paused && !state.seekPending && Math.abs(state['time-pos'] - request.position) <= SAME_POSITION
      if (isLiveMaterialSurface(entry.request.surface) || entry.activation?.playing || !stands) return undefined
    }
    if (!deepEqual(entry.size, size)) await inTurn(() => resizeEntry(entry, size))
    return entry
  }

  async function prepare(request: VideoSourceRequest, { prewarm = false, epoch = warmEpoch } = {}) {
    assertOpen()
    const { surface, materialId, location } = request
    if (!isMaterialSurface(surface) || !materialId || !location)
      throw codedError('NATIVE_VIDEO_SOURCE_INVALID', 'Не определён материал или экран видео.')
    const size = fitInto(request, request.renderBounds ?? renderBoundsForSurface(surface))
    const key = keyOf(size, request)

    const handed = await handOver(request, size)
    let entry = handed ?? runningFor(key, request)
    let isReused = entry !== undefined
    if (!entry) {
      const running = starts.get(key)
      isReused = running !== undefined
      const starting = running ?? startAfterReclaim(request, size, key)
      if (!running) {
        starts.set(key, starting)
        void starting.catch(() => undefined).finally(() => starts.delete(key))
      }
      entry = await starting
    }
    if (request.keepWarm || (prewarm && epoch === warmEpoch)) entry.warm = true
    entry.lastUsed = performance.now()
    const resourceLease = leaseOf(entry)
    try {
      await entry.started
      if (disposed || !isAvailable(entry)) throw codedError(DISPOSED, 'Подготовка видео отменена.')
      if (request.hasAudio && !entry.hasSound) await on(entry, () => sounding.openPort(entry, request))
      const { activation } = entry
      const goesOn =
        activation?.playing === true &&
        playsHidden(entry) &&
        request.settings['restartOnShow'] !== true &&
        !request.resetPosition &&
        !request.trimPreview
      const stands = Math.abs((entry.state?.['time-pos'] ?? 0) - request.position) <= SAME_POSITION
      // A composition that is taken again while it is on air has the decoders that it had.
      const startsAgain = request.resetPosition && activation?.playing === true && entry.state?.eofReached === true
      if (isReused && !handed && !prewarm && !goesOn && (request.trimPreview || request.forceNew || startsAgain) && !stands)
        await control(entry.id, { position: request.position, playing: false })
      const position = isReused && goesOn ? entry.state?.['time-pos'] : undefined
      return { sourceId: entry.id, resourceLease, ...entry.size, ...(position !== undefined && { position }) }
    } catch (error) {
      entry.warm = false
      void resourceLease.release()
      throw error
    }
  }

  /* ------------------------------------------------------------ playing */

  async function configureLoop(entry: Entry, settings: Settings, force = false): Promise<void> {
    const { request } = entry
    const { loop = request.loop, trimStart = request.trimStart, trimEnd = request.trimEnd } = settings
    const range = { trimStart: toNumber(trimStart), trimEnd: trimEnd === null ? request.duration : toNumber(trimEnd) }
    const next = { ...range, loop: Boolean(loop) }
    const isMoved = range.trimStart !== request.trimStart || range.trimEnd !== request.trimEnd
    if (force || next.loop !== request.loop || isMoved) {
      const values = loopProperties({ ...next, duration: request.duration })
      await ask(entry, { type: 'properties', values, ...(isMoved && { range }) })
    }
    entry.request = { ...request, ...next, settings }
    reRegister(entry)
  }

  const activationOf = ({ request, active, activation }: Entry): Activation => ({
    surface: request.surface,
    active,
    playing: activation?.playing ?? false,
    settings: deepCopy(activation?.settings ?? request.settings),
  })

  /** A decoder has its file open: it goes on with one that was renamed or deleted, not with one whose share has fallen silent. */
  const assertHeard = ({ request }: Entry): Promise<void> =>
    assertReadable(request.location).catch((error: unknown) => {
      if (isFileSilence(error)) throw error
    })

  async function control(sourceId: string, { position, playing, settings }: VideoControl): Promise<ClipStatus | undefined> {
    const entry = entries.get(sourceId)
    if (!entry) throw codedError(MISSING, 'Источник видео отсутствует.')
    if (playing !== undefined) entry.playOrders++
    const order = entry.playOrders
    // Where its file does not answer, nobody waits for that but who asked: no scene does.
    if (position !== undefined) {
      entry.seeks++
      await on(entry, async () => {
        await assertHeard(entry)
        await ask(entry, { type: 'seek', position })
      }).finally(() => entry.seeks--)
    }
    if (playing === undefined && !settings) return entry.state
    await entry.work.whenIdle()
    return inTurn(() =>
      on(entry, async () => {
        if (settings) await configureLoop(entry, settings)
        const before = activationOf(entry)
        const wanted = order === entry.playOrders ? playing : undefined
        const next = { ...before, playing: wanted ?? before.playing, settings: settings ? deepCopy(settings) : before.settings }
        await sounding.apply(entry, next, {
          updatePlayback: wanted !== undefined,
          updateTap: settings !== undefined,
        })
        entry.activation = next
        return entry.state
      }),
    )
  }

  function scopeOf(destinations: readonly VideoDestination[], surfaces: readonly string[] | undefined): readonly Entry[] {
    const named = new Set(destinations.map(({ sourceId }) => sourceId))
    const isNamed = ({ id }: Entry) => named.has(id)
    const available = [...entries.values()].filter(isAvailable)
    if (surfaces) return available.filter((entry) => isNamed(entry) || surfaces.includes(entry.request.surface))
    if (destinations.length > 0 && destinations.every(({ surface }) => isPhysical(surface))) return available.filter(isNamed)
    return available.filter((entry) => isNamed(entry) || !isPhysical(entry.request.surface))
  }

  async function switchTo(entry: Entry, before: Activation, next: Activation, { force = false } = {}): Promise<void> {
    if (!force && deepEqual(before, next)) return
    const switched = on(entry, async () => {
      await configureLoop(entry, next.settings, force)
      await sounding.apply(entry, next, { updatePlayback: true })
    })
    if (entry.seeks === 0 || isOnAir(next)) return switched
    // Its file may have fallen silent, and the show does not wait for a film that it leaves: that one stops when it can.
    switched.catch((error: unknown) => report(error, { sourceId: entry.id }))
    await sounding.silence(entry)
  }

  /** From film to film the hall hears no hole, and the take does not wait for that. */
  function leave({ entry, next }: Change): void {
    entry.leaving = on(entry, async () => {
      await wait(LINGER_MS)
      try {
        await configureLoop(entry, next.settings)
        await sounding.apply(entry, next, { updatePlayback: true })
      } catch (error) {
        // The take is over: what can't be stopped must at least not go on in the hall.
        await sounding.silence(entry)
        throw error
      }
    }).catch((error: unknown) => {
      if (isAvailable(entry)) report(error, { sourceId: entry.id })
    })
  }

  async function activateNow(destinations: readonly VideoDestination[], surfaces?: readonly string[]): Promise<void> {
    if (destinations.some(({ sourceId }) => !isAvailable(entries.get(sourceId))))
      throw codedError(MISSING, 'Подготовленный видеоисточник больше недоступен.')
    const changes = scopeOf(destinations, surfaces).map((entry): Change => {
      const destination = destinations.find(({ sourceId }) => sourceId === entry.id)
      const before = activationOf(entry)
      const staysMoving = before.playing && (entry.visualReferences > 0 || playsHidden(entry))
      const next: Activation = destination
        ? {
            surface: destination.surface,
            active: true,
            playing: destination.playing,
            settings: destination.settings ?? before.settings,
          }
        : { ...before, active: false, playing: staysMoving }
      return { entry, isNamed: destination !== undefined, before, next }
    })
    const failures: unknown[] = []
    async function applyAll(group: readonly Change[]): Promise<void> {
      const outcomes = await Promise.allSettled(group.map(({ entry, before, next }) => switchTo(entry, before, next)))
      for (const [index, outcome] of outcomes.entries()) {
        const change = group[index]
        if (outcome.status === 'rejected' && change && (change.isNamed || isAvailable(change.entry)))
          failures.push(outcome.reason)
      }
    }
    // The new Program is there before the old one falls silent.
    const begins = ({ before, next }: Change) => isOnProgram(next) && !isOnProgram(before)
    const leaves = ({ entry, before, next }: Change) =>
      isOnProgram(before) && !isOnProgram(next) && entry.hasSound && entry.seeks === 0
    const beginning = changes.filter(begins)
    const leaving = beginning.some(({ entry }) => entry.hasSound) ? changes.filter(leaves) : []
    await applyAll(beginning)
    if (failures.length === 0)
      await applyAll(changes.filter((change) => !beginning.includes(change) && !leaving.includes(change)))
    if (failures.length === 0 && changes.some(({ entry, isNamed }) => isNamed && !isAvailable(entry)))
      failures.push(codedError(MISSING, 'Входящий видеоисточник завершился во время переключения.'))
    if (failures.length > 0) throw await takeBack(changes, failures)
    for (const change of leaving) leave(change)

    for (const { entry, next } of changes) {
      if (!isAvailable(entry)) continue
      entry.activation = next
      entry.active = next.active
      entry.usedInScene ||= next.active
      entry.request = { ...entry.request, surface: next.surface }
      reRegister(entry)
    }
  }

  async function takeBack(changes: readonly Change[], failures: readonly unknown[]): Promise<unknown> {
    const outcomes = await Promise.allSettled(
      changes
        .filter(({ entry }) => isAvailable(entry))
        .map(({ entry, before, next }) => switchTo(entry, next, before, { force: true })),
    )
    const problems = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as unknown] : []))
    const [cause] = failures
    if (problems.length > 0) {
      const message = 'Не удалось вернуть прежнее воспроизведение видео и звук.'
      return Object.assign(new AggregateError([...failures, ...problems], message, { cause }), {
        code: 'NATIVE_VIDEO_ACTIVATION_ROLLBACK_FAILED',
      })
    }
    return failures.length === 1 ? cause : new AggregateError(failures, 'Не удалось включить подготовленные видеоисточники.')
  }

  /** Brings every video of a scene to where it belongs, all or none. */
  async function activate(
    destinations: readonly VideoDestination[],
    { surfaces }: { readonly surfaces?: readonly string[] | undefined } = {},
  ): Promise<void> {
    const isList = Array.isArray(destinations)
    if (!isList || new Set(destinations.map(({ sourceId }) => sourceId)).size !== destinations.length)
      throw codedError('NATIVE_VIDEO_ACTIVATION_INVALID', 'Неверный набор видеоисточников.')
    const wanted = deepCopy(destinations)
    for (const entry of scopeOf(wanted, surfaces)) entry.playOrders++
    await inTurn(() => activateNow(wanted, surfaces))
  }

  /* ------------------------------------------------------------ sizes */

  async function resizeEntry(entry: Entry, size: Size): Promise<Size | undefined> {
    if (deepEqual(entry.size, size)) return undefined
    const before = entry.size
    const bytes = bytesOf(size)
    if (allocated + bytes > maxBytes)
      throw codedError('NATIVE_VIDEO_MEMORY_BUDGET', 'Недостаточно памяти для смены разрешения видео.')
    // Both sizes exist while the decoder changes over.
    allocated += bytes
    try {
      await on(entry, () => ask(entry, { type: 'resize', ...size }))
      if (!isAvailable(entry)) throw codedError(MISSING, 'Источник видео больше недоступен.')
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

  async function resizeMainSources(sourceIds: readonly string[], bounds: Size): Promise<() => Promise<void>> {
    const undo: { readonly entry: Entry; readonly size: Size }[] = []
    const restore = async () => {
      for (const { entry, size } of undo.splice(0).reverse())
        if (isAvailable(entry))
          await resizeEntry(entry, size).catch((error: unknown) =>
            report(error, { sourceId: entry.id, operation: 'resolution-rollback' }),
          )
    }
    await inTurn(async () => {
      try {
        for (const id of new Set(sourceIds.filter((one) => one !== ''))) {
          const entry = entries.get(id)
          if (!isAvailable(entry) || !isMain(entry.request.surface))
            throw codedError(MISSING, 'Источник Основного выхода больше недоступен.')
          const before = await resizeEntry(entry, fitInto(entry.request, bounds))
          if (before) undo.push({ entry, size: before })
        }
      } catch (error) {
        await restore()
        throw error
      }
    })
    return () => inTurn(restore)
  }

  async function dispose(): Promise<void> {
    disposed = true
    await Promise.allSettled([...starts.values()])
    await activations.whenIdle()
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
    prepare: (request: VideoSourceRequest) => prepare(request),
    /** Makes a decoder ready that nobody shows yet. */
    async prewarm(request: VideoSourceRequest): Promise<{ readonly sourceId: string }> {
      const { sourceId, resourceLease } = await prepare(request, { prewarm: true, epoch: warmEpoch })
      await resourceLease.release()
      await trimWarm()
      return { sourceId }
    },
    async clearWarm(materialId?: string): Promise<void> {
      warmEpoch++
      const own = [...entries.values()].filter(({ request }) => materialId === undefined || request.materialId === materialId)
      for (const entry of own) entry.warm = false
      await Promise.all(own.filter(({ references, stopping }) => references === 0 && !stopping).map(stop))
    },
    /** Keeps a video alive for the picture that still shows it. */
    retainForComposition(sourceId: string): ResourceLease {
      const entry = entries.get(sourceId)
      if (disposed || !isAvailable(entry)) throw codedError(MISSING, 'Источник исходящего видеокадра уже закрыт.')
      entry.visualReferences++
      const lease = leaseOf(entry)
      let held = true
      return Object.freeze({
        release() {
          if (!held) return
          held = false
          entry.visualReferences--
          void lease.release()
          if (
            entry.references > 0 &&
            entry.visualReferences === 0 &&
            !entry.active &&
            isAvailable(entry) &&
            !playsHidden(entry) &&
            !disposed
          )
            control(entry.id, { playing: false }).catch((error: unknown) => report(error, { sourceId: entry.id }))
        },
      })
    },
    control,
    activate,
    resizeMainSources,
    getFrameProviderHandle: (sourceId: string): FrameProviderHandle | null => {
      const entry = entries.get(sourceId)
      return isAvailable(entry) ? (entry.provider ?? null) : null
    },
    has: (sourceId: string): boolean => isAvailable(entries.get(sourceId)),
    /** Decoders go on with the file that they have, and count as those of the same film at its new place. */
    relocate(materialId: string, from: string, to: string): void {
      for (const entry of entries.values()) {
        if (entry.request.materialId !== materialId || entry.request.location !== from) continue
        entry.request = { ...entry.request, location: to }
        reRegister(entry)
      }
    },
    diagnostics() {
      const all = [...entries.values()].filter(isAvailable)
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
    dispose: () => (disposing ??= dispose()),
  })
}

export type NativeVideoSourceOwner = ReturnType<typeof createNativeVideoSourceOwner>
