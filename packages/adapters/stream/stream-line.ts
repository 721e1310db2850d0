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

/** The way to the server from a key frame until its first failure. */
interface Connection {
  readonly sink: StreamLineSink
  readonly epochUs: number
  /** Settles when the server is reached or this has failed. */
  readonly reached: Promise<void>
  /** Missing until the server is reached. */
  liveAt?: number
  lastSoundUs: number
  /** How far behind it was at the last readings. */
  lags: readonly number[]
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
  let connection: Connection | undefined
  /** After a failure nothing is sent until the connection has closed and this has ended; then the line waits for a key frame. */
  let pause: { readonly closed: Promise<void>; readonly endsAt: number; readonly timer: NodeJS.Timeout } | undefined
  let attempt = 0
  let error = ''
  /** The session no longer counts on this line. */
  let isReleased = false

  const isLive = () => connection?.liveAt !== undefined

  function fail(cause: unknown): void {
    if (pause || isReleased) return
    const liveAt = connection?.liveAt
    if (liveAt !== undefined && now() - liveAt >= PROVEN_MS) attempt = 0
    error = cover(errorMessage(cause))
    const closed = disconnect(true)
    const delay = retryDelay(attempt, pace)
    attempt += 1
    const timer = setTimeout(() => void closed.then(retry), delay)
    timer.unref()
    pause = { closed, endsAt: now() + delay, timer }
    const code = errorCode(cause)
    onFailure({ error: { ...(code !== undefined && { code }), message: error }, wasLive: liveAt !== undefined })
  }

  function retry(): void {
    if (isReleased) return
    pause = undefined
    requestKeyframe()
  }

  /** Closes the connection behind the scenes. Never fails. */
  async function disconnect(isLost: boolean): Promise<void> {
    const leaving = connection
    connection = undefined
    try {
      await leaving?.sink.stop({ isLost })
    } catch (failure) {
      logger.warn('[LYR2 STREAM] Завершено соединение с площадкой', id, failureOf(failure, 'STREAM_CLOSE').code)
    }
  }

  function open(keyframe: EncodedVideoPacket): void {
    const epochUs = keyframe.timestampUs
    const sink = openSink({ id, endpoint, target, epochUs, onError: fail })
    const reached = sink.ready().then(() => {
      if (connection?.sink !== sink || isReleased) return
      connection.liveAt = now()
      error = ''
      onLive(attempt > 0)
    })
    reached.catch(fail)
    connection = { sink, epochUs, reached, lastSoundUs: -1, lags: [] }
    if (!sink.pushVideo(keyframe)) throw new Error('Площадка не приняла ключевой кадр.')
    for (const packet of sound) pushAudio(packet)
  }

  /** `description` goes with the key frame that a connection begins with. */
  function pushVideo(packet: EncodedVideoPacket, description: Uint8Array | undefined): void {
    if (pause) return
    try {
      if (connection) {
        if (!connection.sink.pushVideo(packet)) throw new Error('Площадка не приняла видеопакет.')
      } else if (packet.keyFrame && description && !isReleased) open({ ...packet, decoderDescription: description })
    } catch (refusal) {
      fail(refusal)
    }
  }

  function pushAudio(packet: EncodedAudioPacket): void {
    if (!connection) return
    const heard = cutSound(packet, connection.epochUs)
    if (!heard || heard.timestampUs <= connection.lastSoundUs) return
    connection.lastSoundUs = heard.timestampUs
    if (!connection.sink.pushAudio(heard)) fail(new Error('Площадка не приняла звуковой пакет.'))
  }

  /** Whether a live line falls behind. One that moves no more is given up. */
  function isCongested(): boolean {
    if (!connection) return false
    const { sink, liveAt = 0, lags } = connection
    const { pendingBytes, mux, outputTimeUs = 0, countedFromUs = 0, lastProgressAt } = sink.diagnostics()
    const lagUs = mux.lastVideoTimestampUs - countedFromUs - outputTimeUs
    connection.lags = [...lags.slice(-4), lagUs]
    const congested = pendingBytes >= CONGESTED_BYTES || lagUs >= CONGESTED_LAG_US
    if (congested && now() - (lastProgressAt || liveAt) >= STALLED_MS)
      fail(codedError('STREAM_DESTINATION_STALLED', 'Отправка на площадку перестала продвигаться.'))
    return congested
  }

  function state(): StreamLineState {
    if (pause) return isReleased ? 'failed' : 'reconnecting'
    if (isLive()) return 'live'
    return connection ? 'connecting' : 'waiting-keyframe'
  }

  /** From now on it fails quietly and is not tried again; what it still gets, it still sends. */
  function release(): void {
    isReleased = true
    clearTimeout(pause?.timer)
  }

  /** Sends what is left, then answers how it went. Whoever was only being tried had nothing to lose. */
  async function stop(): Promise<{ readonly end: StreamLineEnd; readonly failure?: unknown }> {
    release()
    const ending = connection?.sink
    const wasLive = isLive()
    let failed = {}
    let told = {}
    try {
      await (ending ? ending.stop() : pause?.closed)
    } catch (failure) {
      failed = { errorCode: errorCode(failure) ?? 'STREAM_CLOSE_FAILED' }
      if (wasLive) told = { failure }
    }
    const { exitCode = null, signal = null, forced = false, finalFrameCount = null, mux } = ending?.diagnostics() ?? {}
    const { videoPackets = null, audioPackets = null } = mux ?? {}
    return { end: { id, exitCode, signal, forced, finalFrameCount, videoPackets, audioPackets, ...failed }, ...told }
  }

  return Object.freeze({
    destination,
    pushVideo,
    pushAudio,
    isCongested,
    /** Whether it was on its way out of a congestion when it was last looked at. */
    isCatchingUp(): boolean {
      const { lags = [] } = connection ?? {}
      return (lags[0] ?? 0) - (lags.at(-1) ?? 0) >= CATCHING_UP_US
    },
    isLive,
    /** Settles when the server is reached or the attempt has failed. */
    reached: () => connection?.reached ?? Promise.reject(new Error('STREAM_KEYFRAME_MISSING')),
    release,
    /** Ends it at once; never fails. */
    async close(): Promise<void> {
      release()
      await (pause?.closed ?? disconnect(false))
    },
    stop,
    diagnostics() {
      const retryAt = (!isReleased && pause?.endsAt) || 0
      return { ...connection?.sink.diagnostics(), id, state: state(), error, attempt, retryAt }
    },
  })
}

export type StreamLine = ReturnType<typeof createStreamLine>
