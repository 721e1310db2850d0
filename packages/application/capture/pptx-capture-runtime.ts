/*
 * Runs at most one producer for each source id and decides how fast it goes and when it ends.
 * Pages and scenes go through demand, which checks the wish, starts or adjusts the producer and
 * waits for a first usable picture. Two claims keep a producer alive: the borrowed mark of the
 * pages, and numbered holds of programs. When a hold is released, the source slows to what is
 * still wanted or stops if nobody claims it. Disposal refuses new work, stops all producers and
 * reports the stops that failed.
 */
import type { CaptureProducers, ProducerStatus } from '#contracts/capture/desktop-windows.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import type { FrameProviderHandle, FrameTexture } from '#contracts/frame/frame-texture.ts'
import { settleOwners } from '../core/settle-owners.ts'

export interface PptxCaptureRuntimeOptions {
  readonly addon: CaptureProducers | undefined
  readonly nativeOutputView: { acquireFrameProviderSharedTexture(handle: FrameProviderHandle): FrameTexture | null } | undefined
  readonly timeoutMs?: number
  readonly wait?: (milliseconds: number) => Promise<unknown>
  /** Hears of each hold and each stop. */
  readonly onTrace?: (record: object) => void
}

/** The first picture of a captured window or screen. */
export interface FirstCaptureFrame extends ProducerStatus {
  readonly width: number
  readonly height: number
  readonly generation: number
  readonly frameProvider: FrameProviderHandle
}

interface Producer {
  readonly sourceId: string
  readonly cropTop: number
  readonly slideAspect: number
  /**
   * Set when the producer is stopped, so that a wait for its first picture gives up.
   */
  cancelled: boolean
  pending: Promise<FirstCaptureFrame> | undefined
  targetFps: number
  /**
   * Whether pages claim the source, with the rate they last asked for in borrowedFps. The rate is
   * kept apart from targetFps so that it can be restored when a faster hold goes.
   */
  borrowed: boolean
  borrowedFps: number
}

interface Demand {
  readonly fps: number
  readonly format: string
  readonly cropTop: number
  /**
   * True for pages, whose wish outlasts the call; false for scenes, which leave an existing claim
   * as it is.
   */
  readonly borrow: boolean
  readonly slideAspect?: number
}

const LOOK_EVERY_MS = 16
const PAGE_RATE = 5
const PROGRAM_RATE = 30

/**
 * Rounds, then keeps the rate within 1 to 60: 0.4 becomes 1 and 90 becomes 60. What is not a
 * finite number, such as undefined, gives the fallback.
 */
function clampRate(fps: unknown, otherwise: number): number {
  const rate = Math.round(Number(fps))
  return Number.isFinite(rate) ? Math.min(60, Math.max(1, rate)) : otherwise
}

const stopped = () => codedError('PPTX_CAPTURE_DISPOSED', 'Нативный источник остановлен.')
const failed = (message: string) => codedError('NATIVE_CAPTURE_FAILED', message)

/** Captures each window or screen once for all who show it, as fast as the fastest of them wants. */
export function createPptxCaptureRuntime({
  addon,
  nativeOutputView,
  timeoutMs = 3500,
  wait = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
  onTrace = () => {},
}: PptxCaptureRuntimeOptions) {
  const producers = new Map<string, Producer>()
  // For each source, the number of every hold and the rate it wants.
  const holds = new Map<string, Map<number, number>>()
  const waits = new Set<Promise<unknown>>()
  const stops = new Set<Promise<unknown>>()
  // Collects failures of all stops, including those whose caller ignores the result, until dispose
  // reports them.
  const stopErrors: unknown[] = []
  let lastHold = 0
  let disposing: Promise<void> | undefined

  const available = () => disposing === undefined && addon !== undefined && nativeOutputView !== undefined
  const holdsOf = (sourceId: string) => [...(holds.get(sourceId)?.values() ?? [])]

  function trace(operation: string, sourceId: string): void {
    const producer = producers.get(sourceId)
    const retained = holdsOf(sourceId).length
    const frames = addon?.status(sourceId).frames ?? 0
    try {
      onTrace({ operation, sourceId, retained, browserOwned: producer?.borrowed ?? false, frames })
    } catch {
      // Whoever listens must not disturb the pictures.
    }
  }

  function stopProducer(sourceId: string): Promise<unknown> {
    // Traced while the producer is still registered, so the record can tell whether pages owned
    // it.
    trace('stop', sourceId)
    const producer = producers.get(sourceId)
    if (producer) producer.cancelled = true
    producers.delete(sourceId)
    // The async wrapper turns an exception thrown by the addon into a rejection. The caller gets
    // that rejection, while the settled copy never rejects and lets dispose wait for it.
    const stop = (async () => addon?.stopProducer(sourceId))()
    const settled = stop.catch((error: unknown) => stopErrors.push(error)).finally(() => stops.delete(settled))
    stops.add(settled)
    return stop
  }

  // Looks at the producer until it has a picture with a real size. Not ready, no frames, no
  // handle, no texture or a zero size all mean another look after the wait. A timeout leaves the
  // producer registered, so a later demand can wait again.
  async function firstFrame(producer: Producer): Promise<FirstCaptureFrame> {
    const { sourceId } = producer
    for (const deadline = performance.now() + timeoutMs; performance.now() < deadline; await wait(LOOK_EVERY_MS)) {
      // Checked on each look, because the producer may be stopped or replaced during the wait.
      if (disposing || !addon || producer.cancelled || producers.get(sourceId) !== producer) throw stopped()
      const status = addon.status(sourceId)
      if (status.failed) throw failed(status.message || 'Не удалось получить кадр.')
      const frameProvider = addon.getFrameProviderHandle(sourceId)
      if (!status.ready || status.frames === 0 || frameProvider === null) continue
      const texture = nativeOutputView?.acquireFrameProviderSharedTexture(frameProvider)
      if (!texture) continue
      const { width, height } = texture.textureInfo.codedSize
      // The texture was acquired only to learn its size, so it is given back at once, whatever the
      // size.
      texture.release()
      if (width > 0 && height > 0) return { ...status, width, height, generation: texture.generation, frameProvider }
    }
    const message = 'Источник не передал готовый кадр за отведённое время.'
    throw codedError('NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT', message)
  }

  // Callers that arrive during a wait share its promise. Once it has settled, the next demand
  // looks at the producer afresh.
  function awaitFirstFrame(producer: Producer): Promise<FirstCaptureFrame> {
    if (producer.pending) return producer.pending
    const pending = firstFrame(producer).finally(() => {
      waits.delete(pending)
      if (producer.pending === pending) producer.pending = undefined
    })
    producer.pending = pending
    waits.add(pending)
    return pending
  }

  async function demand(sourceId: string, wish: Demand): Promise<FirstCaptureFrame> {
    if (!available() || !addon) throw codedError('NATIVE_CAPTURE_UNAVAILABLE', 'Нативный источник недоступен.')
    if (typeof sourceId !== 'string' || sourceId === '') throw new TypeError('Нужен источник захвата.')
    if (wish.format !== 'bgra') throw new TypeError('Общий кадровый тракт принимает BGRA.')
    const fps = clampRate(wish.fps, PAGE_RATE)
    // The holds count in every demand: a page asking for 5 while a program holds 30 results in 30.
    // The former target does not count, so without holds a page's demand can lower the rate.
    const targetFps = Math.max(fps, ...holdsOf(sourceId))
    // A negative or non-numeric crop counts as 0, which keeps the comparison below from seeing a
    // difference where there is none.
    const cropTop = wish.cropTop > 0 ? wish.cropTop : 0
    const known = producers.get(sourceId)
    if (known && addon.status(sourceId).failed) {
      // A failed source that a program shows is not replaced; the caller gets the error. Without
      // holds it is stopped first, and the demand then runs again from the top, so disposal during
      // the stop is noticed.
      if (holdsOf(sourceId).length > 0) throw failed('Живой источник презентации завершился.')
      await stopProducer(sourceId)
      const { slideAspect: _former, ...again } = wish
      return demand(sourceId, again)
    }
    // One producer serves all readers, so another crop would change the picture for those already
    // looking.
    if (known && known.cropTop !== cropTop) {
      const message = 'Геометрию производителя нельзя менять при активных читателях.'
      throw codedError('NATIVE_SOURCE_GEOMETRY_CONFLICT', message)
    }
    const producer = known ?? {
      sourceId,
      cropTop,
      slideAspect: Number(wish.slideAspect) || 0,
      cancelled: false,
      pending: undefined,
      targetFps,
      borrowed: false,
      borrowedFps: PAGE_RATE,
    }
    producers.set(sourceId, producer)
    if (wish.borrow) Object.assign(producer, { borrowed: true, borrowedFps: fps })
    producer.targetFps = targetFps
    const { ok, message } = addon.ensureProducer(sourceId, targetFps, 'bgra', cropTop, producer.slideAspect)
    if (!ok) throw codedError('NATIVE_CAPTURE_START_FAILED', message || 'Источник не запустился.')
    // Set explicitly too, so that the new rate does not depend on how ensureProducer treats a
    // producer that already runs.
    addon.setProducerFps(sourceId, targetFps)
    return awaitFirstFrame(producer)
  }

  const ensure = (sourceId: string, fps = PAGE_RATE, format = 'bgra', cropTop = 0) =>
    demand(sourceId, { fps, format, cropTop, borrow: true })

  // Registers a claim without starting a producer or changing its speed; the next demand for the
  // source takes the rate into account.
  function retainForComposition(sourceId: string, fps = PROGRAM_RATE): ResourceLease {
    if (disposing) throw stopped()
    if (typeof sourceId !== 'string' || sourceId === '') throw new TypeError('Нужен источник захвата.')
    const number = ++lastHold
    const own = holds.get(sourceId) ?? new Map<number, number>()
    holds.set(sourceId, own.set(number, clampRate(fps, PROGRAM_RATE)))
    trace('retain-program', sourceId)
    return Object.freeze({
      release(): void {
        // The number is gone after the first release, so releasing twice cannot count twice.
        if (!own.delete(number)) return
        if (own.size === 0 && holds.get(sourceId) === own) holds.delete(sourceId)
        trace('release-program', sourceId)
        const producer = producers.get(sourceId)
        if (disposing || !producer) return
        // With pages still claiming the source, a demand at their rate works out the target anew.
        // If they want 5 and holds of 30 and 60 exist, releasing the 60 leaves 30. Errors are
        // dropped here because nobody awaits a release.
        if (producer.borrowed) ensure(sourceId, producer.borrowedFps, 'bgra', producer.cropTop).catch(() => undefined)
        else if (own.size === 0) stopProducer(sourceId).catch(() => undefined)
      },
    })
  }

  async function dispose(): Promise<void> {
    // Programs no longer keep anything alive from here on.
    holds.clear()
    await Promise.allSettled([...producers.keys()].map(stopProducer))
    // Also waits for stops begun earlier and for first-picture waits, which end at their next
    // look, so nothing is in progress when the errors are reported.
    await Promise.allSettled([...waits, ...stops])
    // Each stored error becomes a function that rejects with it, the form in which settleOwners
    // receives them.
    const throwAll = stopErrors.map((error) => () => Promise.reject(error))
    await settleOwners(throwAll, 'Не все нативные источники остановлены штатно.')
  }

  return Object.freeze({
    available,
    /** For pages that show the source. */
    ensure,
    /** For scenes: never slows a source down. */
    async prepare(sourceId: string, fps = PAGE_RATE, format = 'bgra', cropTop = 0, slideAspect = 0) {
      // With a current target of 30, a scene asking for 5 passes on 30; a scene asking for 60
      // raises it.
      const rate = Math.max(clampRate(fps, PAGE_RATE), producers.get(sourceId)?.targetFps ?? 0)
      return demand(sourceId, { fps: rate, format, cropTop, borrow: false, slideAspect })
    },
    /** Keeps a source running for as long as a program shows it. */
    retainForComposition,
    /** The pages show it no more. */
    async stop(sourceId: string) {
      const producer = producers.get(sourceId)
      // Only the pages' claim ends here. With holds left, the producer goes on and the result says
      // that it was retained.
      if (producer) producer.borrowed = false
      if (holdsOf(sourceId).length === 0) return stopProducer(sourceId)
      trace('keep-program-source', sourceId)
      return { ok: true, retained: true }
    },
    getFrameProviderHandle: (sourceId: string): FrameProviderHandle | null =>
      available() && producers.has(sourceId) ? (addon?.getFrameProviderHandle(sourceId) ?? null) : null,
    /** Whether no more pictures of it will come. */
    hasFailed: (sourceId: string): boolean => !producers.has(sourceId) || addon?.status(sourceId).failed !== false,
    refreshGeometry: () => addon?.refreshGeometry(),
    snapshot: () => ({
      available: available(),
      sources: [...producers.values()].map(({ sourceId, targetFps, cropTop, borrowed }) => ({
        sourceId,
        targetFps,
        cropTop,
        browserOwned: borrowed,
        retainedByProgram: holdsOf(sourceId).length,
      })),
    }),
    dispose(): Promise<void> {
      // Marked before anything else runs.
      disposing ??= Promise.resolve().then(dispose)
      return disposing
    },
  })
}

export type PptxCaptureRuntime = ReturnType<typeof createPptxCaptureRuntime>
