import { codedError } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ClipStatus } from '#contracts/video/decoder-protocol.ts'
import type { VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { settleOwners } from '../core/settle-owners.ts'
import type { NativeVideoWorkerPool } from './decoder-pool.ts'
import { createFilmLoader, filmDecoder, isAvailable, type FilmLoaderOptions, type FilmDecoder, type Size } from './film-loader.ts'
import { loopProperties } from './video-loops.ts'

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

export interface RunningDecodersOptions extends FilmLoaderOptions {
  readonly workerPool: Pick<NativeVideoWorkerPool, 'acquire' | 'release' | 'dispose'>
  readonly onClock?: (clock: VideoClock) => void
  readonly onError?: (error: unknown, context: VideoFailureContext) => void
}

/** A decoder, and what those who use it have made of it. */
export interface RunningDecoder extends FilmDecoder {
  started: Promise<void>
  references: number
  /** It may stay ready after nobody needs it any more. */
  warm: boolean
  lastUsed: number
  /** The next who wants the same gets it. */
  isOffered: boolean
  /** The scenes say whether one shows it, what it does once nobody needs it, and how long it is still heard. */
  active: boolean
  whenIdle: 'rests' | 'plays' | 'ends'
  leaving: Promise<void>
}

/** What a decoder is known by to those who want the same. */
export function keyOf(size: Size, request: VideoSourceRequest): string {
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

/** The decoders of everything that plays, each from its start to its end. */
export function createRunningDecoders({ onClock = () => {}, onError = () => {}, ...options }: RunningDecodersOptions) {
  const { frames, workerPool } = options
  const films = createFilmLoader(options)
  const { on, ask, sounding } = films
  const decoders = new Map<string, RunningDecoder>()
  const turns = createSerialQueue()
  let closed = false

  function report(error: unknown, context: VideoFailureContext = {}): void {
    const decoder = context.sourceId === undefined ? undefined : decoders.get(context.sourceId)
    try {
      onError(error, {
        ...(decoder && { materialId: decoder.request.materialId, surface: decoder.request.surface }),
        ...context,
      })
    } catch {
      // Nobody is left to tell.
    }
  }

  function assertOpen(): void {
    if (closed) throw codedError('NATIVE_VIDEO_DISPOSED', 'Владелец видео завершён.')
  }

  /** One change at a time for all of them. */
  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    return turns.run(() => {
      assertOpen()
      return step()
    })
  }

  function offer(decoder: RunningDecoder): void {
    const key = keyOf(decoder.size, decoder.request)
    for (const other of decoders.values()) if (keyOf(other.size, other.request) === key) other.isOffered = false
    decoder.isOffered = true
  }

  function start(request: VideoSourceRequest, size: Size): RunningDecoder {
    const { worker, ready } = workerPool.acquire()
    const decoder: RunningDecoder = {
      ...filmDecoder(worker, ready, request, size),
      started: Promise.resolve(),
      references: 0,
      warm: false,
      lastUsed: 0,
      isOffered: false,
      active: false,
      whenIdle: 'rests',
      leaving: Promise.resolve(),
    }
    decoders.set(decoder.id, decoder)
    offer(decoder)
    decoder.endings.push(
      worker.on('message', (message) => {
        const type = ownField(message, 'type')
        if (type === 'ready') decoder.hasBegun = true
        else if (type === 'clock') followClock(decoder, ownField(message, 'state') as ClipStatus)
        else if (type === 'source-error') failSource(decoder, String(ownField(message, 'message')))
      }),
      worker.on('exit', (code) => followExit(decoder, code)),
    )
    decoder.started = films.open(decoder)
    // Whoever waits for it hears of a failure; so does everybody else, by the state of the decoder.
    decoder.started.catch(() => undefined)
    return decoder
  }

  function followClock(decoder: RunningDecoder, state: ClipStatus): void {
    decoder.state = state
    if (!decoder.active || !isAvailable(decoder)) return
    const { materialId, surface } = decoder.request
    try {
      onClock({ sourceId: decoder.id, materialId, surface, state })
    } catch (error) {
      report(error, { sourceId: decoder.id })
    }
  }

  function invalidate(decoder: RunningDecoder, error: Error): void {
    decoder.failed ??= error
    decoder.active = false
    decoder.warm = false
    decoder.isOffered = false
    decoder.calls.fail(error)
  }

  function failSource(decoder: RunningDecoder, message: string): void {
    if (decoder.failed || decoder.stopping) return
    const sourceId = decoder.id
    const error = codedError('NATIVE_VIDEO_SOURCE_FAILED', message)
    invalidate(decoder, error)
    sounding.silence(decoder).catch((problem: unknown) => report(problem, { sourceId, operation: 'close-audio-gate' }))
    report(error, { sourceId })
    if (decoder.references === 0) void stop(decoder).catch(() => undefined)
  }

  function followExit(decoder: RunningDecoder, code: number | null): void {
    decoder.exited = true
    const error = codedError('NATIVE_VIDEO_EXIT', `Видеодекодер завершился (${code}).`)
    invalidate(decoder, error)
    if (decoder.stopping || closed) return
    report(error, { sourceId: decoder.id })
    void stop(decoder).catch(() => undefined)
  }

  async function end(decoder: RunningDecoder): Promise<void> {
    decoder.isOffered = false
    await decoder.leaving
    try {
      await films.close(decoder)
    } finally {
      decoders.delete(decoder.id)
    }
  }

  function stop(decoder: RunningDecoder): Promise<void> {
    if (!decoder.stopping) {
      decoder.stopping = end(decoder)
      decoder.stopping.catch((error: unknown) => report(error, { sourceId: decoder.id, operation: 'stop' }))
    }
    return decoder.stopping
  }

  /** It serves another request from now on, or the same in another size. */
  function change(decoder: RunningDecoder, request: Partial<VideoSourceRequest>, size = decoder.size): void {
    const before = keyOf(decoder.size, decoder.request)
    decoder.request = { ...decoder.request, ...request }
    decoder.size = size
    if (keyOf(size, decoder.request) !== before) offer(decoder)
  }

  /** Which part of its film it plays, and whether again and again. */
  async function configureLoop(decoder: RunningDecoder, settings: VideoSourceRequest['settings'], force = false): Promise<void> {
    const { request } = decoder
    const { loop = request.loop, trimStart = request.trimStart, trimEnd = request.trimEnd } = settings
    const range = { trimStart: toNumber(trimStart), trimEnd: trimEnd === null ? request.duration : toNumber(trimEnd) }
    const next = { ...range, loop: Boolean(loop) }
    const isMoved = range.trimStart !== request.trimStart || range.trimEnd !== request.trimEnd
    if (force || next.loop !== request.loop || isMoved) {
      const values = loopProperties({ ...next, duration: request.duration })
      await ask(decoder, { type: 'properties', values, ...(isMoved && { range }) })
    }
    change(decoder, { ...next, settings })
  }

  async function dispose(): Promise<void> {
    try {
      await settleOwners(
        [...decoders.values()].map((decoder) => () => stop(decoder)),
        'Не все видеопроцессы завершились штатно.',
      )
    } finally {
      frames.dispose()
      await workerPool.dispose()
    }
  }

  return Object.freeze({
    find: (id: string): RunningDecoder | undefined => decoders.get(id),
    /** Also those that fail or end. */
    all: (): readonly RunningDecoder[] => [...decoders.values()],
    available: (): readonly RunningDecoder[] => [...decoders.values()].filter(isAvailable),
    start,
    stop,
    change,
    configureLoop,
    /** Decoders go on with the file that they have, and count as those of the same film at its new place. */
    relocate(materialId: string, from: string, to: string): void {
      for (const decoder of decoders.values())
        if (decoder.request.materialId === materialId && decoder.request.location === from) change(decoder, { location: to })
    },
    on,
    inTurn,
    ask,
    sounding,
    report,
    assertOpen,
    isClosed: () => closed,
    /** Nothing begins from here on. Settles when no change is left. */
    close(): Promise<void> {
      closed = true
      return turns.whenIdle()
    },
    dispose,
  })
}

export type RunningDecoders = ReturnType<typeof createRunningDecoders>
