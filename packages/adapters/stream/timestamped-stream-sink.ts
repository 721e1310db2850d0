import { steadyNow } from '#application/core/steady-now.ts'
import { codedError, errorCode, errorMessage, type CodedError } from '#contracts/core/coded-error.ts'
import type { StreamProfile } from '#contracts/stream/stream-profile.ts'
import { createBoundedWritableQueue } from '../media/bounded-writable-queue.ts'
import {
  createTimestampedMatroskaMuxer,
  type MuxedAudioPacket,
  type MuxedVideoPacket,
} from '../media/timestamped-matroska-muxer.ts'
import { createAddressCover } from './hide-addresses.ts'
import { startSendingProcess } from './sending-process.ts'
import { createSendingProgress } from './sending-progress.ts'

export interface StreamSinkOptions {
  readonly ffmpegPath: string
  readonly id: string
  readonly endpoint: string
  /** The endpoint with the key of the stream. */
  readonly target: string
  readonly profile: StreamProfile
  /** Time of the key frame that is pushed first. */
  readonly epochUs: number
  /** Hears of the first failure. */
  readonly onError?: (error: CodedError) => void
  readonly logger?: Pick<Console, 'warn'>
  readonly flushTimeoutMs?: number
  readonly terminateTimeoutMs?: number
  readonly killTimeoutMs?: number
  readonly maxBytes?: number
  readonly readyTimeoutMs?: number
  readonly now?: () => number
}

export interface StreamSinkEnd {
  readonly closed: true
  readonly expectedFrames: number
  readonly finalFrameCount: number | undefined
}

/** A server that never took a frame gets none of the rest either: nobody waits for it. */
const UNSENT_TIMEOUT_MS = 250

/** What writing says when the process has gone; its own last words tell why. */
const BROKEN_PIPE: ReadonlySet<string | undefined> = new Set(['EPIPE', 'ECONNRESET', 'ERR_STREAM_DESTROYED'])

const connectionClosed = () => codedError('STREAM_DESTINATION_CLOSED', 'Соединение с площадкой завершилось.')

/** Most often a key has expired or was pasted wrongly, and servers have no words for it that everybody could read. */
const notTaken = (code: 'STREAM_DESTINATION_NOT_STARTED' | 'STREAM_DESTINATION_READY_TIMEOUT') =>
  codedError(code, 'Площадка не принимает трансляцию. Проверьте подключение к интернету, адрес и ключ.')

const SOUND_KBPS = (2 * 32 * 48_000) / 1_000
const QUEUE_MS = 20_000

/** Whatever the quality, there is room for what comes until a slow server is reached or given up. */
const queueBytes = ({ videoBitrateKbps }: StreamProfile): number => ((videoBitrateKbps + SOUND_KBPS) * QUEUE_MS) / 8

/**
 * Carries a stream to one server: the picture as it is, the sound as AAC. It begins with a key frame and is through with
 * its first failure; whoever wants to go on opens another one.
 */
export function createTimestampedStreamSink({
  ffmpegPath,
  id,
  endpoint,
  target,
  profile,
  epochUs,
  onError,
  logger = console,
  flushTimeoutMs = 4_000,
  terminateTimeoutMs = 1_500,
  killTimeoutMs = 1_500,
  maxBytes = queueBytes(profile),
  readyTimeoutMs = 15_000,
  now = steadyNow,
}: StreamSinkOptions) {
  const cover = createAddressCover({ endpoint, target })
  let isReady = false
  let failure: CodedError | undefined
  let stopping: Promise<StreamSinkEnd> | undefined
  let isBroken = false

  let announce: (start: { readonly ready: true }) => void = () => {}
  let giveUp: (error: unknown) => void = () => {}
  const ready = new Promise<{ readonly ready: true }>((resolve, reject) => {
    announce = resolve
    giveUp = reject
  })
  // Whoever waits for it hears of the failure; nobody has to.
  ready.catch(() => {})

  const readyTimer = setTimeout(() => fail(notTaken('STREAM_DESTINATION_READY_TIMEOUT')), readyTimeoutMs)
  const progress = createSendingProgress({
    now,
    onFirstFrame() {
      if (failure) return
      isReady = true
      clearTimeout(readyTimer)
      announce({ ready: true })
    },
    timeOfFrame(number) {
      const { lastVideoTimestampUs, videoPackets } = muxer.diagnostics()
      return (lastVideoTimestampUs * number) / videoPackets
    },
  })
  const process = startSendingProcess({
    ffmpegPath,
    endpoint,
    target,
    profile,
    onError: fail,
    onProgress(text) {
      try {
        progress.read(text)
      } catch (error) {
        fail(error)
      }
    },
    onErrorLine(line) {
      logger.warn('[LYR2 STREAM]', id, cover(line))
      if (/certificate/i.test(line))
        fail(codedError('STREAM_DESTINATION_CERTIFICATE_INVALID', 'Сертификат площадки не прошёл проверку. Ключ не отправлен.'))
    },
    onClose() {
      clearTimeout(readyTimer)
      const reason = isReady ? connectionClosed() : notTaken('STREAM_DESTINATION_NOT_STARTED')
      giveUp(reason)
      queue.dispose()
      if (!stopping) fail(reason)
    },
  })
  const queue = createBoundedWritableQueue({
    stream: process.input,
    maxBytes,
    onError(error) {
      if (BROKEN_PIPE.has(errorCode(error))) isBroken = true
      else fail(error)
    },
  })
  const muxer = createTimestampedMatroskaMuxer({ profile, epochUs, write: queue.write })

  function fail(cause: unknown): void {
    if (failure) return
    // Nothing of the cause itself is kept: the process's own errors carry its arguments, and with them the key.
    failure = codedError(errorCode(cause) ?? 'STREAM_DESTINATION_FAILED', cover(errorMessage(cause)))
    clearTimeout(readyTimer)
    giveUp(failure)
    try {
      onError?.(failure)
    } catch {
      // Whatever its owner makes of it, this server is given up.
    }
  }

  /** False: the packet was refused. */
  function push(write: () => unknown): boolean {
    if (stopping || failure || process.state().closed) return false
    try {
      // What comes between a broken pipe and the last words of its process is lost; the failure follows in a moment.
      if (!isBroken) write()
    } catch (error) {
      if (!isBroken) fail(error)
    }
    return !failure
  }

  /** Hands over what is left, and with the end of the input the order to finish. */
  async function endInput(patienceMs: number): Promise<void> {
    if (isBroken) return fail(connectionClosed())
    let timer: NodeJS.Timeout | undefined
    try {
      muxer.end()
      if (process.state().closed) return
      const late = codedError('STREAM_DRAIN_TIMEOUT', 'Площадка не приняла очередь перед остановкой.')
      const limit = new Promise<void>((_, reject) => (timer = setTimeout(reject, patienceMs, late)))
      await Promise.race([queue.flush(), limit])
      process.input.end()
    } catch (error) {
      fail(error)
    } finally {
      clearTimeout(timer)
    }
  }

  /** The process itself has to say that every frame went out. */
  function assertComplete(expectedFrames: number, finalFrameCount: number | undefined): void {
    const { forced, exitCode } = process.state()
    if (forced) throw codedError('STREAM_FORCED_CLOSE', 'Соединение с площадкой завершено принудительно.')
    if (exitCode !== 0) throw codedError('STREAM_PROCESS_FAILED', 'Процесс отправки завершился с ошибкой.')
    if (expectedFrames === 0) return
    if (finalFrameCount === undefined)
      throw codedError('STREAM_FINAL_PROGRESS_MISSING', 'Процесс отправки не подтвердил завершение потока.')
    if (finalFrameCount === expectedFrames) return
    const message = `Процесс отправки подтвердил ${finalFrameCount} из ${expectedFrames} видеокадров.`
    throw codedError('STREAM_VIDEO_DRAIN_INCOMPLETE', message)
  }

  async function end(isLost: boolean): Promise<StreamSinkEnd> {
    clearTimeout(readyTimer)
    const usualMs = isReady ? flushTimeoutMs : Math.min(flushTimeoutMs, UNSENT_TIMEOUT_MS)
    const patienceMs = isLost ? 0 : usualMs
    await endInput(patienceMs)
    await process.end({ patienceMs, terminateMs: terminateTimeoutMs, killMs: killTimeoutMs })
    const expectedFrames = muxer.diagnostics().videoPackets
    const { finalFrameCount } = progress.state()
    try {
      assertComplete(expectedFrames, finalFrameCount)
    } catch (error) {
      fail(error)
    }
    if (failure) throw failure
    return { closed: true, expectedFrames, finalFrameCount }
  }

  return Object.freeze({
    /** Resolves with the first frame that went out. */
    ready: () => ready,
    pushVideo: (packet: MuxedVideoPacket) => push(() => muxer.pushVideo(packet)),
    pushAudio: (packet: MuxedAudioPacket) => push(() => muxer.pushAudio(packet)),
    /** Resolves when every frame has gone out. Nobody waits for a lost server: the next connection waits for this. */
    stop: ({ isLost = false } = {}) => (stopping ??= Promise.resolve().then(() => end(isLost))),
    diagnostics: () => ({
      id,
      ready: isReady,
      stopping: stopping !== undefined,
      error: failure?.message ?? '',
      ...process.state(),
      ...progress.state(),
      ...queue.diagnostics(),
      mux: muxer.diagnostics(),
    }),
  })
}

export type StreamSink = ReturnType<typeof createTimestampedStreamSink>
