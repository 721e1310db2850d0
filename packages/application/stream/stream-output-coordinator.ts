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
import { createStreamNetworkWatch, type StreamNetworkWatchOptions } from './stream-network-watch.ts'

export interface StreamOutputCoordinatorOptions extends RetryPace, StreamNetworkWatchOptions {
  readonly adapter: StreamOutputPort
  /** The program as it is when a session begins; without it, the one that the start named. */
  readonly getScene?: () => OutputScene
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

/** No more than the kind of a failure: its text may name a server. */
const log = (tag: string) => (error: unknown) => console.error(tag, errorCode(error) ?? toError(error).name)

/**
 * The stream as the operator sees it. Once started it never gives up by itself: whatever breaks is tried again until a
 * stop, at a lower quality where the network or the encoder asks for it.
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
  const network = createStreamNetworkWatch({ now, ...watchOptions })

  let state: StreamOutputState = 'idle'
  let profile = normalizeStreamProfile()
  let activeProfile: StreamProfile | null = null
  let qualityReason: StreamQualityReason | null = null
  let destinations: readonly StreamDestination[] = []
  let lastError = ''
  let startedAt = 0
  /** Rises with every start, reconnect and stop: what still waits then belongs to the past. */
  let generation = 0
  /** The start that is in force. */
  let started: OutputScene | undefined
  let isStopWanted = false
  let disposed = false
  let sessionId: string | undefined
  let reconnectTimer: ReturnType<typeof setTimeout> | undefined
  let reconnects = 0
  let isChangingQuality = false

  const isCurrent = (run: number): boolean => run === generation && !!started && !isStopWanted && !disposed

  function snapshot(): StreamOutputSnapshot {
    return Object.freeze({
      state,
      profile,
      activeProfile,
      qualityReason,
      destinations: Object.freeze(
        destinations.map(({ id, name, enabled, endpoint, secretRef }) =>
          Object.freeze({ id, name, enabled, endpointConfigured: endpoint !== '', secretConfigured: secretRef !== '' }),
        ),
      ),
      lastError,
      startedAt,
      updatedAt: now(),
      diagnostics: adapter.diagnostics(),
    })
  }

  function publish(news: StreamNews): void {
    events.publish(Object.freeze({ ...news, snapshot: snapshot() }))
  }

  /** Why a server gets nothing. Of several, the operator has to learn which one to look after. */
  function troubleOf(line: Pick<StreamLineStatus, 'id' | 'error'> | undefined): string {
    const enabled = destinations.filter((destination) => destination.enabled)
    const name = enabled.length > 1 && enabled.find(({ id }) => id === line?.id)?.name
    return [name, line?.error].filter(Boolean).join(': ')
  }

  function becomeLive(): void {
    state = 'live'
    startedAt ||= now()
    reconnects = 0
  }

  function reconnecting(reason: string): void {
    state = 'reconnecting'
    publish({ type: 'stream.reconnecting.v1', reason, automatic: true })
  }

  /** Brings a session on air, or sees to it that another one is tried. */
  async function establish(run: number, wanted: StreamProfile): Promise<void> {
    if (!isCurrent(run)) return
    let candidate: StreamCandidate | undefined
    try {
      const { programRevision, programPresentation, frameReference } = getScene?.() ?? started ?? {}
      candidate = await adapter.prepare({
        profile: wanted,
        destinations,
        programRevision: frameReference?.revision ?? programRevision,
        programPresentation,
        frameReference,
      })
      if (isCurrent(run)) {
        ;({ sessionId } = candidate)
        await adapter.commit(candidate)
      }
      if (!isCurrent(run)) {
        sessionId = undefined
        await adapter.stop(candidate)
        return
      }
    } catch (error) {
      if (candidate) await adapter.stop(candidate).catch(() => {})
      sessionId = undefined
      if (isCurrent(run)) recover(error)
      return
    }
    activeProfile = normalizeStreamProfile(wanted)
    const { sinks } = adapter.diagnostics()
    if (sinks.length > 0 && !sinks.some((line) => line.state === 'live')) {
      lastError = troubleOf(sinks.find(({ error }) => error)) || 'Ожидаю восстановление соединения с площадкой.'
      return reconnecting(lastError)
    }
    becomeLive()
    lastError = ''
    publish({ type: 'stream.live.v1' })
  }

  function recover(error: unknown): void {
    lastError = errorMessage(error)
    if (ENCODER_OVERLOAD.has(errorCode(error))) {
      const lowered = lowerProfile(activeProfile ?? profile, profile, 'encoder')
      if (lowered) changeQuality(lowered, 'encoder')
    }
    reconnecting(lastError)
    planReconnect()
  }

  function planReconnect(): void {
    if (reconnectTimer || !isCurrent(generation)) return
    const run = generation
    reconnectTimer = setTimeout(
      () => {
        reconnectTimer = undefined
        commands
          .run(() => (sessionId === undefined ? establish(run, activeProfile ?? profile) : undefined))
          .catch(log('[LYR2 STREAM AUTO RECONNECT FAILED]'))
      },
      retryDelay(reconnects, pace),
    )
    reconnectTimer.unref()
    reconnects += 1
  }

  function clearReconnect(): void {
    clearTimeout(reconnectTimer)
    reconnectTimer = undefined
  }

  /** Ends the running session; what comes after it does not depend on how that went. */
  async function dropSession(): Promise<void> {
    sessionId = undefined
    await adapter.stop().catch(() => {})
  }

  function changeQuality(next: StreamProfile, reason: StreamQualityReason): void {
    activeProfile = normalizeStreamProfile(next)
    qualityReason = isSameQuality(activeProfile, profile) ? null : reason
    network.rest()
    publish({ type: 'stream.quality.changed.v1', reason })
  }

  async function applyQuality(reason: 'network' | 'recovery'): Promise<void> {
    const before = activeProfile
    if (!before || isStopWanted || sessionId === undefined) return
    const target = reason === 'network' ? lowerProfile(before, profile, reason) : raiseProfile(before, profile)
    if (!target || isSameQuality(target, before)) return
    const run = generation
    if (isSameFormat(target, before)) {
      const isApplied = await adapter.setVideoBitrateKbps(target.videoBitrateKbps).catch(() => false)
      if (run !== generation) return
      if (isApplied) return changeQuality(target, reason)
    }

    reconnecting(reason)
    if (reason === 'recovery') network.formatTried()
    await dropSession()
    if (run !== generation) return
    activeProfile = target
    await establish(run, target)
    if (run !== generation) return
    if (sessionId !== undefined) return changeQuality(target, reason)
    if (reason !== 'recovery') return
    // The better quality has failed; the one before it has proved itself.
    activeProfile = before
    network.rest()
  }

  function readNetwork(reading: NetworkReading): void {
    const action = network.read(reading, {
      isLowered: !!activeProfile && !isSameQuality(activeProfile, profile),
      isFormatLowered: !!activeProfile && !isSameFormat(activeProfile, profile),
    })
    if (!action || !activeProfile || isChangingQuality) return
    isChangingQuality = true
    commands
      .run(() => (network.reading() === reading ? applyQuality(action) : undefined))
      .catch(log('[LYR2 STREAM QUALITY FAILED]'))
      .finally(() => (isChangingQuality = false))
  }

  /** Whether an event of the adapter still concerns the stream. */
  const concerns = (event: { readonly sessionId: string }) => event.sessionId === sessionId && !isStopWanted && !disposed

  function onFailure(failure: StreamFailure): void {
    if (!concerns(failure)) return
    const { error } = failure
    if (failure.type === 'destinationFailed') {
      lastError = troubleOf({ id: failure.destinationId, error: error.message })
      if (failure.allDisconnected && state === 'live') reconnecting(lastError)
      publish({ type: 'stream.destination.failed.v1', destinationId: failure.destinationId, reason: lastError })
      return
    }
    const replace = async () => {
      if (!concerns(failure)) return
      await dropSession()
      if (!isStopWanted) recover(error)
    }
    commands.run(replace).catch(log('[LYR2 STREAM CLEANUP FAILED]'))
  }

  function onStatus(status: StreamStatus): void {
    if (!concerns(status)) return
    if (status.type === 'network') return readNetwork(status.network)
    if (state === 'connecting') return
    const isBack = status.recovered || state === 'reconnecting'
    if (state === 'reconnecting') becomeLive()
    lastError = troubleOf(adapter.diagnostics().sinks.find((line) => line.state !== 'live' && line.error))
    if (isBack) publish({ type: 'stream.destination.recovered.v1', destinationId: status.destinationId })
  }

  const ends = [adapter.subscribeFailures(onFailure), adapter.subscribeStatus(onStatus)]

  async function start(command: OutputScene): Promise<void> {
    if (RUNNING.has(state)) return
    if (!destinations.some(({ enabled }) => enabled)) throw new Error('STREAM_DESTINATION_REQUIRED')
    const hasPicture = !!command.programPresentation || isCompositionFrameReference(command.frameReference)
    if (!command.programRevision || !hasPicture) throw new Error('STREAM_PROGRAM_REQUIRED')
    started = command
    isStopWanted = false
    reconnects = 0
    qualityReason = null
    network.reset()
    activeProfile = profile
    state = 'connecting'
    lastError = ''
    generation += 1
    publish({ type: 'stream.connecting.v1' })
    await establish(generation, profile)
  }

  async function reconnect(): Promise<void> {
    if (!started || isStopWanted || (state !== 'live' && state !== 'reconnecting')) return
    clearReconnect()
    generation += 1
    const run = generation
    state = 'reconnecting'
    publish({ type: 'stream.reconnecting.v1' })
    await dropSession()
    await establish(run, activeProfile ?? profile)
  }

  /** Takes effect at once: a session that is being established is given up at its next step. */
  function cancelRecovery(): void {
    isStopWanted = true
    generation += 1
    clearReconnect()
  }

  async function stop(): Promise<void> {
    started = undefined
    activeProfile = null
    qualityReason = null
    network.reset()
    startedAt = 0
    sessionId = undefined
    if (RUNNING.has(state) || state === 'degraded') {
      state = 'stopping'
      publish({ type: 'stream.stopping.v1' })
      try {
        await adapter.stop()
      } catch (error) {
        state = 'degraded'
        lastError = errorMessage(error)
        publish({ type: 'stream.degraded.v1', reason: lastError })
        throw error
      }
      lastError = ''
    }
    state = 'stopped'
    publish({ type: 'stream.stopped.v1' })
  }

  async function run(command: StreamCommand): Promise<void> {
    switch (command.type) {
      case 'stream.configure.v1': {
        if (RUNNING.has(state)) throw new Error('STREAM_CONFIGURE_WHILE_ACTIVE')
        await adapter.configure(command)
        ;({ profile, destinations } = command)
        state = 'configured'
        lastError = ''
        return publish({ type: 'stream.configured.v1' })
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
    disposed = true
    clearReconnect()
    for (const end of ends) end()
    await commands.whenEmpty()
    events.dispose()
  }

  return Object.freeze({ handle, snapshot, cancelRecovery, subscribe: events.subscribe, dispose })
}

export type StreamOutputCoordinator = ReturnType<typeof createStreamOutputCoordinator>
