import { createPublisher } from '#application/core/publisher.ts'
import { steadyNow } from '#application/core/steady-now.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { normalizeStreamDestinations, type StreamDestination } from '#contracts/stream/stream-destinations.ts'
import { normalizeStreamProfile } from '#contracts/stream/stream-profile.ts'
import { assertStreamOutputPort, assertStreamSecretStorePort } from '#ports/core/port-checks.ts'
import type { OutputScene } from '#ports/media/output-scene.ts'
import type {
  StreamCandidate,
  StreamFailure,
  StreamOutputConfiguration,
  StreamOutputPort,
  StreamStatus,
} from '#ports/stream/stream-output.ts'
import { createStreamSession, type StreamSession, type StreamSessionEnd, type StreamSessionOptions } from './stream-session.ts'
import type { ResolvedStreamDestination } from './stream-settings-store.ts'
import { createTimestampedStreamSink, type StreamSinkOptions } from './timestamped-stream-sink.ts'

export interface StreamOutputAdapterOptions extends Partial<
  Pick<StreamSessionOptions, 'logger' | 'now' | 'retryBaseMs' | 'retryMaxMs' | 'healthIntervalMs' | 'congestedSamples'>
> {
  /** Looked up at every start; empty where there is none. */
  readonly ffmpegPath: () => string
  /** Knows the addresses and keys. */
  readonly secretStore: {
    publicState(): unknown
    save(change: never): unknown
    resolve(): Promise<{ readonly destinations: readonly ResolvedStreamDestination[] }>
  }
  readonly mediaSourceFactory: StreamSessionOptions['mediaSourceFactory']
  readonly createSink?: (options: StreamSinkOptions) => ReturnType<StreamSessionOptions['openSink']>
}

/** A session on its way to the air. */
interface Preparation {
  isCancelled: boolean
  session?: StreamSession
}

const MOST_DESTINATIONS = 16
const REMEMBERED_STOPS = 16

/** Sends the program to every enabled server, one session at a time. Keys are asked for when a stream begins. */
export function createTimestampedStreamOutputAdapter({
  ffmpegPath,
  secretStore,
  mediaSourceFactory,
  createSink = createTimestampedStreamSink,
  logger = console,
  now = steadyNow,
  healthIntervalMs = 1_000,
  congestedSamples = 3,
  ...pace
}: StreamOutputAdapterOptions) {
  assertStreamSecretStorePort(secretStore)
  if (typeof mediaSourceFactory !== 'function') throw new TypeError('STREAM_MEDIA_SOURCE_FACTORY_REQUIRED')
  const failures = createPublisher<StreamFailure>()
  const statuses = createPublisher<StreamStatus>()
  const stops = new Map<string, Promise<void>>()
  let configuration: StreamOutputConfiguration | undefined
  /** The servers of the stream as it began: settings that change meanwhile must not keep it from beginning anew. */
  let known: readonly ResolvedStreamDestination[] = []
  let pending: Preparation | undefined
  /** From its commit on. */
  let active: StreamSession | undefined
  let generation = 0
  let disposed = false
  let lastStop: StreamSessionEnd | undefined

  function assertUsable(): void {
    if (disposed) throw new Error('STREAM_OUTPUT_DISPOSED')
  }

  async function configure({ profile, destinations }: StreamOutputConfiguration): Promise<void> {
    assertUsable()
    if (active || pending) throw new Error('STREAM_CONFIGURE_WHILE_ACTIVE')
    configuration = { profile: normalizeStreamProfile(profile), destinations: normalizeStreamDestinations(destinations) }
    known = []
  }

  /** The list only chooses who takes part; addresses and keys are the stored ones. */
  async function resolve(list: readonly StreamDestination[]): Promise<readonly ResolvedStreamDestination[]> {
    const wanted = new Set(list.flatMap(({ id, enabled }) => (enabled ? [id] : [])))
    if (known.length === 0) known = (await secretStore.resolve()).destinations
    const stored = known.filter(({ id }) => wanted.has(id))
    if (stored.length !== wanted.size) throw new Error('STREAM_DESTINATION_CREDENTIALS_REQUIRED')
    if (stored.length > MOST_DESTINATIONS) throw new Error('STREAM_DESTINATION_LIMIT')
    return stored
  }

  /** Ends a preparation that did not reach the air, and answers why. */
  async function giveUp(preparation: Preparation, error?: unknown): Promise<unknown> {
    if (error === undefined) preparation.isCancelled = true
    const reason = preparation.isCancelled ? codedError('STREAM_PREPARATION_CANCELLED', 'Подготовка трансляции отменена.') : error
    await preparation.session?.abort(reason)
    if (pending === preparation) pending = undefined
    if (active === preparation.session) active = undefined
    return reason
  }

  async function prepare({
    profile = configuration?.profile,
    destinations = configuration?.destinations,
    programRevision,
  }: Partial<StreamOutputConfiguration> & OutputScene): Promise<StreamCandidate> {
    assertUsable()
    if (active || pending) throw new Error('STREAM_OUTPUT_ALREADY_ACTIVE')
    const path = ffmpegPath()
    if (!path) throw new Error('STREAM_FFMPEG_UNAVAILABLE')
    const preparation: Preparation = { isCancelled: false }
    pending = preparation
    try {
      const resolved = await resolve(normalizeStreamDestinations(destinations))
      if (resolved.length === 0) throw new Error('STREAM_DESTINATION_REQUIRED')
      if (preparation.isCancelled) throw new Error('STREAM_PREPARATION_CANCELLED')
      generation += 1
      const candidate = Object.freeze({ sessionId: crypto.randomUUID(), generation, programRevision })
      preparation.session = createStreamSession({
        candidate,
        profile: normalizeStreamProfile(profile),
        destinations: resolved,
        mediaSourceFactory,
        openSink: (options) => createSink({ ...options, ffmpegPath: path, logger }),
        onFailure: failures.publish,
        onStatus: statuses.publish,
        logger,
        now,
        healthIntervalMs,
        congestedSamples,
        ...pace,
      })
      await preparation.session.prepare()
      if (preparation.isCancelled) throw new Error('STREAM_PREPARATION_CANCELLED')
      return candidate
    } catch (error) {
      throw await giveUp(preparation, error)
    }
  }

  async function commit({ sessionId }: StreamCandidate): Promise<void> {
    assertUsable()
    const preparation = pending
    const session = preparation?.session
    if (!preparation || session?.candidate.sessionId !== sessionId || session.phase() !== 'ready')
      throw new Error('STREAM_CANDIDATE_STALE')
    active = session
    try {
      await session.commit()
      if (preparation.isCancelled) throw new Error('STREAM_PREPARATION_CANCELLED')
      pending = undefined
    } catch (error) {
      throw await giveUp(preparation, error)
    }
  }

  async function cancelPending(): Promise<void> {
    if (pending) await giveUp(pending)
  }

  async function endSession(session: StreamSession): Promise<void> {
    active = undefined
    await session.stop((end) => {
      if (!lastStop || lastStop.generation < end.generation) lastStop = end
    })
  }

  function stop(candidate?: StreamCandidate): Promise<void> {
    const current = active ?? pending?.session
    const sessionId = candidate?.sessionId ?? current?.candidate.sessionId
    const known = sessionId === undefined ? undefined : stops.get(sessionId)
    if (known) return known
    if (sessionId !== current?.candidate.sessionId) return Promise.resolve()
    if (pending) return cancelPending()
    if (!active || sessionId === undefined) return Promise.resolve()
    const ended = endSession(active)
    stops.set(sessionId, ended)
    const [oldest] = stops.keys()
    if (stops.size > REMEMBERED_STOPS && oldest !== undefined) stops.delete(oldest)
    return ended
  }

  async function updateDestinations(list: readonly StreamDestination[]): Promise<void> {
    const destinations = normalizeStreamDestinations(list)
    known = []
    const resolved = await resolve(destinations)
    if (!active) {
      if (configuration) configuration = { ...configuration, destinations }
      return
    }
    if (resolved.length === 0) throw new Error('STREAM_DESTINATION_REQUIRED')
    await active.updateDestinations(resolved)
  }

  async function dispose(): Promise<void> {
    if (disposed) return
    disposed = true
    await cancelPending()
    await stop().catch(() => {})
    await Promise.allSettled(stops.values())
    failures.dispose()
    statuses.dispose()
  }

  return assertStreamOutputPort(
    Object.freeze({
      configure,
      prepare,
      commit,
      stop,
      cancelPending,
      updateDestinations,
      setVideoBitrateKbps: async (kbps: number) => active?.setVideoBitrateKbps(kbps) ?? false,
      dispose,
      subscribeFailures: failures.subscribe,
      subscribeStatus: statuses.subscribe,
      diagnostics: () => ({
        active: active !== undefined,
        preparing: pending !== undefined,
        generation,
        bounded: true,
        lastStop,
        sinks: active?.lines() ?? [],
        source: active?.diagnostics(),
      }),
    }) satisfies StreamOutputPort & { dispose(): Promise<void> },
  )
}

export type StreamOutputAdapter = ReturnType<typeof createTimestampedStreamOutputAdapter>
