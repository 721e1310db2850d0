import { codedError } from '#contracts/core/coded-error.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { isLiveMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ClipStatus, DecoderProperties, DecoderRequest } from '#contracts/video/decoder-protocol.ts'
import type { DecoderFrames, DecoderProcess, DecoderSounds, VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { createSerialQueue, type SerialQueue } from '../core/serial-queue.ts'
import { createDecoderCalls, type DecoderCalls } from './decoder-calls.ts'
import type { NativeVideoWorkerPool } from './decoder-pool.ts'
import { createDecoderSounding, type SoundingDecoder } from './decoder-sounding.ts'
import { loopProperties } from './video-loops.ts'

export interface Size {
  readonly width: number
  readonly height: number
}

/** A process that has a film open. */
export interface FilmDecoder extends SoundingDecoder {
  readonly worker: DecoderProcess
  readonly calls: DecoderCalls
  readonly work: SerialQueue
  /** End what listens to its process. */
  readonly endings: (() => void)[]
  /** Its process has said that it runs. */
  hasBegun: boolean
  size: Size
  state: ClipStatus | undefined
  provider: FrameProviderHandle | undefined
  exited: boolean
  failed: Error | undefined
  stopping: Promise<void> | undefined
}

export interface FilmLoaderOptions {
  readonly frames: DecoderFrames
  readonly workerPool: Pick<NativeVideoWorkerPool, 'release'>
  /** Without it films are mute. */
  readonly audio?: DecoderSounds | undefined
  /** Refuses a file out of reach, which would hold its decoder for ever. */
  readonly assertReadable?: (location: string) => Promise<void>
  readonly deadlineMs?: number
}

const SHUTDOWN_MS = 5_000
const LOOK_MS = 5

const DISPOSED = 'NATIVE_VIDEO_DISPOSED'
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

export const isAvailable = <Decoder extends FilmDecoder>(decoder: Decoder | undefined): decoder is Decoder =>
  decoder !== undefined && !decoder.stopping && !decoder.exited && !decoder.failed

export function filmDecoder(worker: DecoderProcess, hasBegun: boolean, request: VideoSourceRequest, size: Size): FilmDecoder {
  return {
    id: `native-video:${crypto.randomUUID()}`,
    worker,
    calls: createDecoderCalls(worker, {
      timeout: () => codedError('NATIVE_VIDEO_TIMEOUT', 'Видеодекодер не ответил вовремя.'),
      exit: () => codedError('NATIVE_VIDEO_EXIT', 'Видеопроцесс завершился.'),
    }),
    work: createSerialQueue(),
    endings: [],
    hasBegun,
    request,
    size,
    state: undefined,
    provider: undefined,
    hasSound: false,
    exited: false,
    failed: undefined,
    stopping: undefined,
  }
}

/** Opens films in decoder processes, picture and sound, asks of them what they are to do, and closes them again. */
export function createFilmLoader({
  frames,
  workerPool,
  audio,
  assertReadable = async () => {},
  deadlineMs = 15_000,
}: FilmLoaderOptions) {
  async function ask(decoder: FilmDecoder, request: DecoderRequest): Promise<void> {
    decoder.state = await decoder.calls.ask(request, deadlineMs)
  }

  const setProperties = (decoder: FilmDecoder, values: DecoderProperties) => ask(decoder, { type: 'properties', values })

  const sounding = createDecoderSounding<FilmDecoder>({ audio, setProperties })

  /** Looks again and again, as long as the decoder runs. */
  async function until(met: () => boolean, decoder: FilmDecoder, late: Error): Promise<void> {
    for (const deadline = performance.now() + deadlineMs; ; await wait(LOOK_MS)) {
      if (decoder.failed) throw decoder.failed
      if (decoder.stopping) throw codedError(DISPOSED, 'Подготовка видео отменена.')
      if (met()) return
      if (performance.now() > deadline) throw late
    }
  }

  async function showFirstPicture(
    decoder: FilmDecoder,
    request: VideoSourceRequest,
    provider: FrameProviderHandle,
  ): Promise<void> {
    const { keepWarm: _1, forceNew: _2, reuseSourceId: _3, reuseAtPosition: _4, ...source } = request
    await ask(decoder, {
      type: 'start',
      ...source,
      ...decoder.size,
      loopProperties: loopProperties(source),
      sourceId: decoder.id,
      receiver: frames.receiver,
      silent: !isLiveMaterialSurface(source.surface) && !(audio && source.hasAudio),
    })
    const late = codedError('NATIVE_VIDEO_FRAME_TIMEOUT', 'Не получена готовая видеоповерхность.')
    await until(() => frames.hasPicture(provider), decoder, late)
  }

  async function endProcess({ worker, exited, failed }: FilmDecoder): Promise<void> {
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

  return Object.freeze({
    /** One step at a time for each decoder. */
    on<Result>(decoder: FilmDecoder, step: () => Promise<Result>): Promise<Result> {
      return decoder.work.run(() => {
        if (!isAvailable(decoder)) throw codedError(DISPOSED, 'Видеодекодер завершён.')
        return step()
      })
    },
    ask,
    sounding,

    /** The film stands at its first picture afterwards, and can be let into the mix. */
    async open(decoder: FilmDecoder): Promise<void> {
      const { id, worker, request, hasBegun: isWarm } = decoder
      const late = codedError('NATIVE_VIDEO_START_TIMEOUT', 'Видеопроцесс не запустился.')
      await until(() => decoder.hasBegun, decoder, late)
      await assertReadable(request.location)
      const provider = frames.open(id, worker.pid)
      decoder.provider = provider
      const opened = showFirstPicture(decoder, request, provider)
      // A process that has only just begun has no sound yet that could be reached.
      if (!isWarm) await opened
      await sounding.openPort(decoder, request, opened)
    },

    /** Every step is tried, whatever became of the one before it. */
    async close(decoder: FilmDecoder): Promise<void> {
      const failures: unknown[] = []
      const tryTo = async (step: () => unknown) => {
        try {
          await step()
        } catch (error) {
          failures.push(error)
        }
      }
      if (!decoder.exited && !decoder.failed) await tryTo(() => setProperties(decoder, { mute: true, pause: true }))
      await tryTo(() => sounding.release(decoder))
      if (decoder.provider !== undefined) await tryTo(() => frames.close(decoder.id))
      for (const stopListening of decoder.endings) stopListening()
      decoder.calls.release()
      await tryTo(() => endProcess(decoder))
      if (failures.length > 0) throw new AggregateError(failures, 'Не удалось штатно завершить видеодекодер.')
    },
  })
}
