import { codedError } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import type { VideoSourceRequest } from '#ports/video/decoder-process.ts'
import type { NativeVideoWorkerPool } from './decoder-pool.ts'
import { isAvailable, type Size } from './film-loader.ts'
import { keyOf, type RunningDecoder, type RunningDecoders } from './running-decoders.ts'

export interface DecoderMemoryOptions {
  readonly workerPool: Pick<NativeVideoWorkerPool, 'diagnostics'>
  readonly maxBytes?: number
  readonly maxSources?: number
}

const GIGABYTE = 1_073_741_824
/** Pictures that a decoder keeps. */
const SLOTS = 8
const STANDBYS = 2

const bytesOf = ({ width, height }: Size) => width * height * 4 * SLOTS
const sumOf = (decoders: readonly RunningDecoder[]) => decoders.reduce((sum, { size }) => sum + bytesOf(size), 0)

/**
 * Which decoders are kept in memory. They are lent to all who show a film; those who want the same share one. Some stay ready for a
 * while afterwards; all of them together keep to their limit.
 */
export function createDecoderMemory(
  decoders: RunningDecoders,
  { workerPool, maxBytes = GIGABYTE, maxSources = 8 }: DecoderMemoryOptions,
) {
  const starts = new Map<string, Promise<RunningDecoder>>()
  let created = 0
  /** Of the size that a decoder is changing over to: until then it has the old one as well. */
  let changingOver = 0

  const allocated = () => sumOf(decoders.all()) + changingOver
  const admits = (bytes: number) => decoders.all().length < maxSources && allocated() + bytes <= maxBytes

  async function trimWarm(incoming = 0): Promise<void> {
    for (;;) {
      const all = decoders.all()
      const candidates = all
        .filter(({ stopping, references, warm }) => !stopping && references === 0 && warm)
        .filter(({ isOffered, whenIdle }) => !(isOffered && whenIdle === 'plays'))
        .sort((a, b) => a.lastUsed - b.lastUsed)
      const [oldest] = candidates
      const isTight =
        candidates.length > STANDBYS ||
        allocated() + incoming > maxBytes ||
        all.length >= maxSources ||
        (incoming > 0 && workerPool.diagnostics().ready === 0)
      if (!oldest || !isTight) return
      oldest.warm = false
      await decoders.stop(oldest).catch(() => undefined)
    }
  }

  function retire(decoder: RunningDecoder): void {
    if (decoder.references > 0 || decoder.stopping) return
    const { warm, isOffered, whenIdle } = decoder
    if (!isAvailable(decoder) || !warm || !isOffered || decoders.isClosed() || whenIdle === 'ends') {
      void decoders.stop(decoder).catch(() => undefined)
      return
    }
    decoder.active = false
    const pause = () => decoders.ask(decoder, { type: 'properties', values: { pause: true } })
    const resting = whenIdle === 'plays' ? Promise.resolve() : decoders.on(decoder, pause)
    resting.then(() => trimWarm()).catch((error: unknown) => decoders.report(error, { sourceId: decoder.id }))
  }

  function lease(decoder: RunningDecoder): ResourceLease {
    decoder.references++
    let held = true
    return Object.freeze({
      release() {
        if (!held) return
        held = false
        decoder.references--
        retire(decoder)
      },
    })
  }

  async function startAfterReclaim(request: VideoSourceRequest, size: Size): Promise<RunningDecoder> {
    const bytes = bytesOf(size)
    await trimWarm(bytes)
    while (!admits(bytes)) {
      const all = decoders.all()
      const leaving = all.filter(({ stopping }) => stopping !== undefined)
      const isFull = all.length - leaving.length >= maxSources || allocated() - sumOf(leaving) + bytes > maxBytes
      if (leaving.length === 0 || isFull) break
      await Promise.race(leaving.map(async ({ stopping }) => stopping?.catch(() => undefined)))
    }
    decoders.assertOpen()
    if (!admits(bytes))
      throw codedError('NATIVE_VIDEO_MEMORY_BUDGET', 'Для следующего видеодекодера недостаточно выделенного бюджета памяти.')
    const decoder = decoders.start(request, size)
    created++
    return decoder
  }

  /** A new one, or the one that is just being started for somebody else who wants the same. */
  function start(request: VideoSourceRequest, size: Size, key: string): Promise<RunningDecoder> {
    const running = starts.get(key)
    if (running) return running
    const starting = startAfterReclaim(request, size)
    starts.set(key, starting)
    void starting.catch(() => undefined).finally(() => starts.delete(key))
    return starting
  }

  function findRunning(key: string, { forceNew }: VideoSourceRequest): RunningDecoder | undefined {
    const same = decoders.available().filter(({ size, request }) => keyOf(size, request) === key)
    const offered = same.find(({ isOffered }) => isOffered)
    if (forceNew) return offered?.warm && !offered.active ? offered : undefined
    return same.find(({ active }) => active) ?? offered
  }

  return Object.freeze({
    /** What a scene shows of the same wish already, in whatever size. */
    findShown: (wish: VideoSourceRequest): RunningDecoder | undefined =>
      decoders.available().find(({ active, size, request }) => active && keyOf(size, request) === keyOf(size, wish)),

    /** The given one, one that does the same already, or else a new one. */
    async obtain(request: VideoSourceRequest, size: Size, given?: RunningDecoder) {
      const key = keyOf(size, request)
      const running = given ?? findRunning(key, request)
      const isReused = running !== undefined || starts.has(key)
      const decoder = running ?? (await start(request, size, key))
      return { decoder, isReused, resourceLease: lease(decoder) }
    },

    lease,

    /** Answers the size that it had, if that was another one. */
    async resize(decoder: RunningDecoder, size: Size): Promise<Size | undefined> {
      const { size: before, id: sourceId } = decoder
      if (deepEqual(before, size)) return undefined
      const bytes = bytesOf(size)
      // Those that only wait make room for both sizes.
      if (allocated() + bytes > maxBytes) await trimWarm(bytes)
      if (allocated() + bytes > maxBytes)
        throw codedError('NATIVE_VIDEO_MEMORY_BUDGET', 'Недостаточно памяти для смены разрешения видео.')
      const changeTo = (next: Size) => decoders.on(decoder, () => decoders.ask(decoder, { type: 'resize', ...next }))
      changingOver = bytes
      try {
        await changeTo(size)
        if (!isAvailable(decoder)) throw codedError('NATIVE_VIDEO_SOURCE_MISSING', 'Источник видео больше недоступен.')
      } catch (error) {
        changingOver = 0
        if (isAvailable(decoder))
          await changeTo(before).catch((problem: unknown) =>
            decoders.report(problem, { sourceId, operation: 'resolution-rollback' }),
          )
        throw error
      }
      changingOver = 0
      decoders.change(decoder, {}, size)
      return before
    },

    /** Ends those that wait for nobody, but for the ones used last. */
    trimWarm: () => trimWarm(),

    async clearWarm(materialId?: string): Promise<void> {
      const own = decoders.all().filter(({ request }) => materialId === undefined || request.materialId === materialId)
      // One that is not warm either has only just begun: somebody is about to take it.
      const idle = own.filter(({ warm, references, stopping }) => warm && references === 0 && !stopping)
      for (const decoder of own) decoder.warm = false
      await Promise.all(idle.map(decoders.stop))
    },

    /** Settles when nothing is being started any more. */
    whenStarted: () => Promise.allSettled([...starts.values()]),

    diagnostics() {
      const available = decoders.available()
      return {
        sources: decoders.all().length,
        createdSources: created,
        workerPool: workerPool.diagnostics(),
        activeSources: available.filter(({ active }) => active).length,
        standbySources: available.filter(({ warm, references }) => warm && references === 0).length,
        allocated: allocated(),
        closed: decoders.isClosed(),
      }
    },
  })
}
