import { codedError, errorCode, errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import type { EncodedAudioPacket, EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'
import type { StreamLineState } from '#contracts/stream/stream-output-snapshot.ts'
import { retryDelay, type RetryPace } from '#domain/stream/retry-delay.ts'
import { cutSound } from '../media/cut-sound.ts'
import { createAddressCover } from './hide-addresses.ts'
import type { ResolvedStreamDestination } from './stream-settings-store.ts'
import type { StreamSink, StreamSinkOptions } from './timestamped-stream-sink.ts'

/** What of a sink a line works with. */
export type StreamLineSink = Pick<StreamSink, 'ready' | 'pushVideo' | 'pushAudio' | 'stop' | 'diagnostics'>

export interface LineFailure {
  readonly error: { readonly code?: string; readonly message: string }
  /** The server was being reached until now. */
  readonly wasLive: boolean
}

export interface StreamLineOptions extends RetryPace {
  readonly destination: ResolvedStreamDestination
  readonly openSink: (options: Pick<StreamSinkOptions, 'id' | 'endpoint' | 'target' | 'epochUs' | 'onError'>) => StreamLineSink
  /** The sound so far, oldest first. */
  readonly sound: readonly EncodedAudioPacket[]
  readonly requestKeyframe: () => void
  readonly onLive: (recovered: boolean) => void
  readonly onFailure: (failure: LineFailure) => void
  readonly logger: Pick<Console, 'warn'>
  readonly now: () => number
}

/** How one line ended; all of it unknown when nothing was sent in the end. */
export interface StreamLineEnd {
  readonly id: string
  readonly exitCode: number | null
  readonly signal: string | null
  readonly forced: boolean
  readonly finalFrameCount: number | null
  readonly videoPackets: number | null
  readonly audioPackets: number | null
  readonly errorCode?: string
}

/** After so long on air a failure counts as the first one again. */
const PROVEN_MS = 30_000
const CONGESTED_BYTES = 256 * 1024
const CONGESTED_LAG_US = 2_500_000
/** So much less behind than four readings ago. One reading tells nothing: what is sent goes out in bursts. */
const CATCHING_UP_US = 500_000
const STALLED_MS = 10_000

/**
 * The way to one server within a session. It begins at a key frame, and after a failure at a later one, with a growing
 * pause before each attempt; the other lines never notice.
 */
export function createStreamLine({
  destination,
  openSink,
  sound,
  requestKeyframe,
  onLive,
  onFailure,
  logger,
  now,
  ...pace
}: StreamLineOptions) {
  const { id, endpoint, target } = destination
  const cover = createAddressCover(destination)
  let sink: StreamLineSink | undefined
  let epochUs = 0
  let lastSoundUs = -1
  let failed = false
  let error = ''
  let live = false
  let liveAt = 0
  let attempt = 0
  let retryTimer: NodeJS.Timeout | undefined
  let retryAt = 0
  let reached: Promise<void> | undefined
  let retirement: Promise<void> | undefined
  /** How far behind it was at the last readings. */
  let lags: readonly number[] = []
  let isCatchingUp = false
  /** The session no longer counts on this line. */
  let isReleased = false

  function fail(cause: unknown): void {
    if (failed || isReleased) return
    const wasLive = live
    if (wasLive && now() - liveAt >= PROVEN_MS) attempt = 0
    failed = true
    live = false
    error = cover(errorMessage(cause))
    const retired = retire()
    const delay = retryDelay(attempt, pace)
    attempt += 1
    retryAt = now() + delay
    retryTimer = setTimeout(() => void retired.then(retry), delay)
    retryTimer.unref()
    const code = errorCode(cause)
    onFailure({ error: { ...(code !== undefined && { code }), message: error }, wasLive })
  }

  function retry(): void {
    if (isReleased) return
    retryAt = 0
    failed = false
    lastSoundUs = -1
    reached = undefined
    requestKeyframe()
  }

  /** Closes the connection behind the scenes. */
  function retire(): Promise<void> {
    const leaving = sink
    sink = undefined
    if (!leaving) return retirement ?? Promise.resolve()
    retirement = leaving.stop({ isLost: failed }).then(
      () => {},
      (failure: unknown) =>
        logger.warn('[LYR2 STREAM] Завершено соединение с площадкой', id, failureOf(failure, 'STREAM_CLOSE').code),
    )
    return retirement
  }

  function open(keyframe: EncodedVideoPacket): void {
    epochUs = keyframe.timestampUs
    const opened = openSink({ id, endpoint, target, epochUs, onError: fail })
    sink = opened
    reached = opened.ready().then(() => {
      if (sink !== opened || failed || isReleased) return
      liveAt = now()
      live = true
      error = ''
      onLive(attempt > 0)
    })
    reached.catch(fail)
    if (!opened.pushVideo(keyframe)) throw new Error('Площадка не приняла ключевой кадр.')
    for (const packet of sound) pushAudio(packet)
  }

  /** `description` goes with the key frame that a connection begins with. */
  function pushVideo(packet: EncodedVideoPacket, description: Uint8Array | undefined): void {
    if (failed) return
    try {
      if (sink) {
        if (!sink.pushVideo(packet)) throw new Error('Площадка не приняла видеопакет.')
      } else if (packet.keyFrame && description && !isReleased) open({ ...packet, decoderDescription: description })
    } catch (refusal) {
      fail(refusal)
    }
  }

  function pushAudio(packet: EncodedAudioPacket): void {
    if (failed || !sink) return
    const heard = cutSound(packet, epochUs)
    if (!heard || heard.timestampUs <= lastSoundUs) return
    if (sink.pushAudio(heard)) lastSoundUs = heard.timestampUs
    else fail(new Error('Площадка не приняла звуковой пакет.'))
  }

  /** Whether a live line falls behind. One that moves no more is given up. */
  function isCongested(): boolean {
    if (!sink) return false
    const { pendingBytes, mux, outputTimeUs = 0, countedFromUs = 0, lastProgressAt } = sink.diagnostics()
    const lagUs = mux.lastVideoTimestampUs - countedFromUs - outputTimeUs
    const congested = pendingBytes >= CONGESTED_BYTES || lagUs >= CONGESTED_LAG_US
    if (congested && now() - (lastProgressAt || liveAt) >= STALLED_MS)
      fail(codedError('STREAM_DESTINATION_STALLED', 'Отправка на площадку перестала продвигаться.'))
    lags = [...lags.slice(-4), lagUs]
    const [earlierUs = lagUs] = lags
    isCatchingUp = earlierUs - lagUs >= CATCHING_UP_US
    return congested
  }

  function state(): StreamLineState {
    if (failed) return retryAt > 0 ? 'reconnecting' : 'failed'
    if (live) return 'live'
    return sink ? 'connecting' : 'waiting-keyframe'
  }

  /** From now on it fails quietly and is not tried again; what it still gets, it still sends. */
  function release(): void {
    isReleased = true
    clearTimeout(retryTimer)
    retryAt = 0
  }

  function endOf(ended: StreamLineSink | undefined, failure?: unknown): StreamLineEnd {
    const { exitCode = null, signal = null, forced = false, finalFrameCount = null, mux } = ended?.diagnostics() ?? {}
    const { videoPackets = null, audioPackets = null } = mux ?? {}
    const code = failure === undefined ? {} : { errorCode: errorCode(failure) ?? 'STREAM_CLOSE_FAILED' }
    return { id, exitCode, signal, forced, finalFrameCount, videoPackets, audioPackets, ...code }
  }

  /** Sends what is left, then answers how it went. Whoever was only being tried had nothing to lose. */
  async function stop(): Promise<{ readonly end: StreamLineEnd; readonly failure?: unknown }> {
    release()
    const ending = sink
    const wasLive = live
    try {
      await (ending ? ending.stop() : retirement)
      return { end: endOf(ending) }
    } catch (failure) {
      return { end: endOf(ending, failure), ...(wasLive && { failure }) }
    }
  }

  return Object.freeze({
    destination,
    pushVideo,
    pushAudio,
    isCongested,
    /** Whether it was on its way out of a congestion when it was last looked at. */
    isCatchingUp: () => isCatchingUp,
    isLive: () => live,
    /** Settles when the server is reached or the attempt has failed. */
    reached: () => reached ?? Promise.reject(new Error('STREAM_KEYFRAME_MISSING')),
    release,
    /** Ends it at once; never fails. */
    close(): Promise<void> {
      release()
      return retire()
    },
    stop,
    diagnostics: () => ({ ...sink?.diagnostics(), id, state: state(), error, attempt, retryAt }),
  })
}

export type StreamLine = ReturnType<typeof createStreamLine>
