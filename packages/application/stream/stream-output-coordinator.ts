import { errorCode, errorMessage, toError } from '#contracts/core/coded-error.ts'
import { isCompositionFrameReference } from '#contracts/frame/composition-frame-reference.ts'
import { validateStreamCommand, type StreamCommand } from '#contracts/stream/stream-command.ts'
import type { StreamDestination } from '#contracts/stream/stream-destinations.ts'
import type {
  StreamLineStatus,
  StreamNews,
  StreamOutputEvent,
  StreamOutputSnapshot,
  StreamOutputState,
  StreamQualityReason,
} from '#contracts/stream/stream-output-snapshot.ts'
import { normalizeStreamProfile, type StreamProfile } from '#contracts/stream/stream-profile.ts'
import { retryDelay, type RetryPace } from '#domain/stream/retry-delay.ts'
import { isSameFormat, isSameQuality, lowerProfile, raiseProfile } from '#domain/stream/stream-quality.ts'
import { assertStreamOutputPort } from '#ports/core/port-checks.ts'
import type { OutputScene } from '#ports/media/output-scene.ts'
import type {
  NetworkReading,
  StreamCandidate,
  StreamFailure,
  StreamOutputPort,
  StreamStatus,
} from '#ports/stream/stream-output.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { steadyNow } from '../core/steady-now.ts'
import { createStreamNetworkWatch, type StreamNetworkWatch, type StreamNetworkWatchOptions } from './stream-network-watch.ts'

export interface StreamOutputCoordinatorOptions extends RetryPace, StreamNetworkWatchOptions {
  readonly adapter: StreamOutputPort
  /** The program as it is when a session begins; without it, the one that the start named. */
  readonly getScene?: () => OutputScene
}

/** One stream, from its start until the turn of its stop. */
interface Stream {
  /** The program that the start named. */
  readonly scene: OutputScene
  readonly network: StreamNetworkWatch
  /** What it runs at, and what has changed that last. */
  quality: { readonly profile: StreamProfile; readonly reason: StreamQualityReason | null }
  isChangingQuality?: boolean
  /** When it was first live; 0 before. */
  startedAt: number
  /** The session that sends it. Without one, another is being established or waits for its time. */
  sessionId?: string | undefined
  retry?: ReturnType<typeof setTimeout> | undefined
  /** Since it was live last. */
  failures: number
  /** A stop was asked for. Whatever is at work on the stream gives up at its next step. */
  isOver: boolean
}

/** What the video encoder says when it can't keep up with what it was asked for. */
const ENCODER_OVERLOAD: ReadonlySet<string | undefined> = new Set([
  'VIDEO_ENCODER_PROFILE_OVERLOAD',
  'VIDEO_ENCODER_HARDWARE_FRAME_DROPPED',
  'VIDEO_ENCODER_PROFILE_UNAVAILABLE',
  'VIDEO_ENCODER_PACKET_QUEUE_FULL',
  'VIDEO_ENCODER_FRAME_QUEUE_FULL',
  'VIDEO_ENCODER_CONVERSION_BACKLOG',
])

const RUNNING: ReadonlySet<StreamOutputState> = new Set(['connecting', 'live', 'reconnecting', 'stopping'])

export const isStreamRunning = ({ state }: { readonly state: StreamOutputState }): boolean => RUNNING.has(state)

function assertWanted({ isOver }: Stream): void {
  if (isOver) throw new Error('STREAM_STOPPED')
}

/** No more than the kind of a failure: its text may name a server. */
const log = (tag: string) => (error: unknown) => console.error(tag, errorCode(error) ?? toError(error).name)

/**
 * The stream as the operator sees it. Once started it never gives up by itself: whatever breaks is tried again until a
 * stop, at a lower quality where the network or the encoder asks for it. All that works on it waits for its turn; only a
 * stop takes effect at once.
 */
export function createStreamOutputCoordinator({
  adapter,
  getScene,
  now = steadyNow,
  retryBaseMs,
  retryMaxMs,
  ...watchOptions
}: StreamOutputCoordinatorOptions) {
  assertStreamOutputPort(adapter)
  const pace = { ...(retryBaseMs !== undefined && { retryBaseMs }), ...(retryMaxMs !== undefined && { retryMaxMs }) }
  const commands = createSerialQueue()
  const events = createPublisher<StreamOutputEvent>()

  let state: StreamOutputState = 'idle'
  let profile = normalizeStreamProfile()
  let destinations: readonly StreamDestination[] = []
  let lastError = ''
  let stream: Stream | undefined

  function snapshot(): StreamOutputSnapshot {
    const { profile: activeProfile = null, reason = null } = stream?.quality ?? {}
    return Object.freeze({
      state,
      profile,
      activeProfile,
      qualityReason: activeProfile && !isSameQuality(activeProfile, profile) ? reason : null,
      destinations: Object.freeze(
        destinations.map(({ id, name, enabled, endpoint, secretRef }) =>
          Object.freeze({ id, name, enabled, endpointConfigured: endpoint !== '', secretConfigured: secretRef !== '' }),
        ),
      ),
      lastError,
      startedAt: stream?.startedAt ?? 0,
      updatedAt: now(),
      diagnostics: adapter.diagnostics(),
    })
  }

  function publish(news: StreamNews): void {
    events.publish(Object.freeze({ ...news, snapshot: snapshot() }))
  }

  function enter(next: StreamOutputState, news: StreamNews): void {
    state = next
    publish(news)
  }

  const reconnecting = (reason: string) => enter('reconnecting', { type: 'stream.reconnecting.v1', reason, automatic: true })

  /** Why a server gets nothing. Of several, the operator has to learn which one to look after. */
  function troubleOf(line: Pick<StreamLineStatus, 'id' | 'error'> | undefined): string {
    const enabled = destinations.filter((destination) => destination.enabled)
    const name = enabled.length > 1 && enabled.find(({ id }) => id === line?.id)?.name
    return [name, line?.error].filter(Boolean).join(': ')
  }

  function becomeLive(own: Stream): void {
    state = 'live'
    own.startedAt ||= now()
    own.failures = 0
  }

  /** Brings a session on air, or sees to it that another one is tried. */
  async function establish(own: Stream): Promise<void> {
    if (own.isOver) return
    let candidate: StreamCandidate | undefined
    try {
      const { programRevision, programPresentation, frameReference } = getScene?.() ?? own.scene
      candidate = await adapter.prepare({
        profile: own.quality.profile,
        destinations,
        programRevision: frameReference?.revision ?? programRevision,
        programPresentation,
        frameReference,
      })
      assertWanted(own)
      own.sessionId = candidate.sessionId
      await adapter.commit(candidate)
      assertWanted(own)
    } catch (error) {
      if (candidate) await adapter.stop(candidate).catch(() => {})
      own.sessionId = undefined
      if (!own.isOver) recover(own, error)
      return
    }
    const { sinks } = adapter.diagnostics()
    if (sinks.length > 0 && !sinks.some((line) => line.state === 'live')) {
      lastError = troubleOf(sinks.find(({ error }) => error)) || 'Ожидаю восстановление соединения с площадкой.'
      return reconnecting(lastError)
    }
    becomeLive(own)
    lastError = ''
    publish({ type: 'stream.live.v1' })
  }

  /** Ends the running session; what comes after it does not depend on how that went. */
  async function dropSession(own: Stream): Promise<void> {
    own.sessionId = undefined
    await adapter.stop().catch(() => {})
  }

  /** Without a session: tries another one after a pause, with less to do for an encoder that could not keep up. */
  function recover(own: Stream, error: unknown): void {
    lastError = errorMessage(error)
    const lowered = ENCODER_OVERLOAD.has(errorCode(error)) && lowerProfile(own.quality.profile, profile, 'encoder')
    if (lowered) useQuality(own, lowered, 'encoder')
    reconnecting(lastError)
    // Whoever reconnects by hand meanwhile has another one planned, or none.
    const begin = () => (own.retry === retry ? establish(own) : undefined)
    const retry = setTimeout(
      () => void commands.run(begin).catch(log('[LYR2 STREAM AUTO RECONNECT FAILED]')),
      retryDelay(own.failures, pace),
    )
    retry.unref()
    own.retry = retry
    own.failures += 1
  }

  function useQuality(own: Stream, next: StreamProfile, reason: StreamQualityReason): void {
    own.quality = { profile: next, reason }
    own.network.rest()
    publish({ type: 'stream.quality.changed.v1', reason })
  }

  /** One step down or up. Where the running encoder can't take it, the stream is interrupted for it. */
  async function changeQuality(own: Stream, reason: 'network' | 'recovery'): Promise<void> {
    if (own.isOver || own.sessionId === undefined) return
    const before = own.quality
    const next = reason === 'network' ? lowerProfile(before.profile, profile, reason) : raiseProfile(before.profile, profile)
    if (!next) return
    const isApplied =
      isSameFormat(next, before.profile) && (await adapter.setVideoBitrateKbps(next.videoBitrateKbps).catch(() => false))
    if (own.isOver) return
    if (isApplied) return useQuality(own, next, reason)
    reconnecting(reason)
    if (reason === 'recovery') own.network.formatTried()
    await dropSession(own)
    own.quality = { profile: next, reason }
    await establish(own)
    if (own.isOver) return
    if (own.sessionId !== undefined) return useQuality(own, next, reason)
    if (reason !== 'recovery') return
    // The better quality has failed; the one before it has proved itself.
    own.quality = before
    own.network.rest()
  }

  function readNetwork(own: Stream, reading: NetworkReading): void {
    const { network, quality } = own
    const action = network.read(reading, {
      isLowered: !isSameQuality(quality.profile, profile),
      isFormatLowered: !isSameFormat(quality.profile, profile),
    })
    if (!action || own.isChangingQuality) return
    own.isChangingQuality = true
    commands
      .run(() => (network.reading() === reading ? changeQuality(own, action) : undefined))
      .catch(log('[LYR2 STREAM QUALITY FAILED]'))
      .finally(() => (own.isChangingQuality = false))
  }

  /** The stream that an event of a session concerns. */
  const concerned = ({ sessionId }: { readonly sessionId: string }): Stream | undefined =>
    stream?.sessionId === sessionId && !stream.isOver ? stream : undefined

  function onFailure(failure: StreamFailure): void {
    const own = concerned(failure)
    if (!own) return
    const { error } = failure
    if (failure.type === 'destinationFailed') {
      lastError = troubleOf({ id: failure.destinationId, error: error.message })
      if (failure.allDisconnected && state === 'live') reconnecting(lastError)
      publish({ type: 'stream.destination.failed.v1', destinationId: failure.destinationId, reason: lastError })
      return
    }
    const replace = async () => {
      if (!concerned(failure)) return
      await dropSession(own)
      if (!own.isOver) recover(own, error)
    }
    commands.run(replace).catch(log('[LYR2 STREAM CLEANUP FAILED]'))
  }

  function onStatus(status: StreamStatus): void {
    const own = concerned(status)
    if (!own) return
    if (status.type === 'network') return readNetwork(own, status.network)
    if (state === 'connecting') return
    const isBack = status.recovered || state === 'reconnecting'
    if (state === 'reconnecting') becomeLive(own)
    lastError = troubleOf(adapter.diagnostics().sinks.find((line) => line.state !== 'live' && line.error))
    if (isBack) publish({ type: 'stream.destination.recovered.v1', destinationId: status.destinationId })
  }

  const ends = [adapter.subscribeFailures(onFailure), adapter.subscribeStatus(onStatus)]

  async function start(scene: OutputScene): Promise<void> {
    if (RUNNING.has(state)) return
    if (!destinations.some(({ enabled }) => enabled)) throw new Error('STREAM_DESTINATION_REQUIRED')
    const hasPicture = !!scene.programPresentation || isCompositionFrameReference(scene.frameReference)
    if (!scene.programRevision || !hasPicture) throw new Error('STREAM_PROGRAM_REQUIRED')
    const network = createStreamNetworkWatch({ now, ...watchOptions })
    stream = { scene, network, quality: { profile, reason: null }, startedAt: 0, failures: 0, isOver: false }
    lastError = ''
    enter('connecting', { type: 'stream.connecting.v1' })
    await establish(stream)
  }

  async function reconnect(): Promise<void> {
    if (!stream || stream.isOver) return
    const own = stream
    clearTimeout(own.retry)
    own.retry = undefined
    enter('reconnecting', { type: 'stream.reconnecting.v1' })
    await dropSession(own)
    await establish(own)
  }

  /** Takes effect at once: a session that is being established is given up at its next step. */
  function cancelRecovery(): void {
    if (!stream) return
    stream.isOver = true
    clearTimeout(stream.retry)
  }

  async function stop(): Promise<void> {
    // Of a start that was still waiting nobody knew yet.
    cancelRecovery()
    stream = undefined
    if (RUNNING.has(state) || state === 'degraded') {
      enter('stopping', { type: 'stream.stopping.v1' })
      try {
        await adapter.stop()
      } catch (error) {
        lastError = errorMessage(error)
        enter('degraded', { type: 'stream.degraded.v1', reason: lastError })
        throw error
      }
      lastError = ''
    }
    enter('stopped', { type: 'stream.stopped.v1' })
  }

  async function run(command: StreamCommand): Promise<void> {
    switch (command.type) {
      case 'stream.configure.v1': {
        if (RUNNING.has(state)) throw new Error('STREAM_CONFIGURE_WHILE_ACTIVE')
        await adapter.configure(command)
        ;({ profile, destinations } = command)
        lastError = ''
        return enter('configured', { type: 'stream.configured.v1' })
      }
      case 'stream.destinations.update.v1':
        await adapter.updateDestinations(command.destinations)
        ;({ destinations } = command)
        return publish({ type: 'stream.destinations.updated.v1' })
      case 'stream.start.v1':
        return start(command as OutputScene)
      case 'stream.reconnect.v1':
        return reconnect()
      case 'stream.stop.v1':
        return stop()
    }
  }

  async function handle(command: unknown): Promise<StreamOutputSnapshot> {
    const valid = validateStreamCommand(command)
    if (valid.type === 'stream.stop.v1') cancelRecovery()
    await commands.run(() => run(valid))
    return snapshot()
  }

  async function dispose(): Promise<void> {
    cancelRecovery()
    for (const end of ends) end()
    await commands.whenEmpty()
    events.dispose()
  }

  return Object.freeze({ handle, snapshot, cancelRecovery, subscribe: events.subscribe, dispose })
}

export type StreamOutputCoordinator = ReturnType<typeof createStreamOutputCoordinator>
