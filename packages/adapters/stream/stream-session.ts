import { errorCode } from '#contracts/core/coded-error.ts'
import type { EncodedAudioPacket, EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'
import { normalizeStreamProfile, type StreamProfile } from '#contracts/stream/stream-profile.ts'
import type { MediaSource, MediaSourceRequest } from '#ports/media/media-source.ts'
import type { NetworkReading, StreamCandidate, StreamFailure, StreamStatus } from '#ports/stream/stream-output.ts'
import { createEncodedPacketGate } from '../media/encoded-packet-gate.ts'
import { createSoundHistory } from './sound-history.ts'
import { createStreamLine, type StreamLine, type StreamLineEnd, type StreamLineOptions } from './stream-line.ts'
import type { ResolvedStreamDestination } from './stream-settings-store.ts'
import type { StreamSinkOptions } from './timestamped-stream-sink.ts'

export interface StreamSessionOptions extends Pick<StreamLineOptions, 'logger' | 'now' | 'retryBaseMs' | 'retryMaxMs'> {
  readonly candidate: StreamCandidate
  readonly profile: StreamProfile
  readonly destinations: readonly ResolvedStreamDestination[]
  /** Throws while there is no picture to send. */
  readonly mediaSourceFactory: (request: MediaSourceRequest) => MediaSource
  readonly openSink: (
    options: Pick<StreamSinkOptions, 'id' | 'endpoint' | 'target' | 'epochUs' | 'onError' | 'profile'>,
  ) => ReturnType<StreamLineOptions['openSink']>
  readonly onFailure: (failure: StreamFailure) => void
  readonly onStatus: (status: StreamStatus) => void
  readonly healthIntervalMs: number
  /** Readings in a row before the network is called congested. */
  readonly congestedSamples: number
}

export interface StreamSessionEnd {
  readonly sessionId: string
  readonly generation: number
  readonly source: Readonly<Record<string, unknown>> | null
  readonly sinks: readonly StreamLineEnd[]
}

/** One stream from its preparation to its end: a picture and a sound for every line, each of which may come and go. */
export function createStreamSession({
  candidate,
  profile: firstProfile,
  destinations,
  mediaSourceFactory,
  openSink,
  onFailure,
  onStatus,
  healthIntervalMs,
  congestedSamples,
  ...lineOptions
}: StreamSessionOptions) {
  const { sessionId, generation } = candidate
  const lines = new Map<string, StreamLine>()
  const sound = createSoundHistory()
  let phase: 'preparing' | 'ready' | 'committing' | 'active' | 'ended' = 'preparing'
  let profile = firstProfile
  let description: Uint8Array | undefined
  let failure: Error | undefined
  let healthTimer: NodeJS.Timeout | undefined
  let congested = 0
  let aborting: Promise<void> | undefined

  const source = mediaSourceFactory({
    destination: 'stream',
    profile,
    onVideo: (packet) => gate.pushVideo(packet),
    onAudio: (packet) => gate.pushAudio(packet),
    onError: fail,
  })
  const gate = createEncodedPacketGate({ onVideo: takeVideo, onAudio: takeAudio })
  for (const destination of destinations) addLine(destination)

  function addLine(destination: ResolvedStreamDestination): void {
    const { id: destinationId } = destination
    const line = createStreamLine({
      ...lineOptions,
      destination,
      sound: sound.packets,
      openSink: (options) => openSink({ ...options, profile }),
      requestKeyframe: source.requestKeyframe,
      onLive: (recovered) =>
        onStatus({ sessionId, type: 'destinationReady', destinationId, recovered, liveCount: liveLines().length }),
      onFailure({ error, wasLive }) {
        const allDisconnected = liveLines().length === 0
        onFailure({ sessionId, type: 'destinationFailed', destinationId, degraded: true, allDisconnected, error })
        // A server that was never reached says nothing of the network.
        if (wasLive && allDisconnected && phase === 'active' && error.code === 'OUTPUT_QUEUE_LIMIT') tellNetwork('congested')
      },
    })
    lines.set(destinationId, line)
  }

  const liveLines = () => [...lines.values()].filter((line) => line.isLive())
  const tellNetwork = (network: NetworkReading) => onStatus({ sessionId, type: 'network', network })

  function takeVideo(packet: EncodedVideoPacket): true {
    if (packet.decoderDescription) description = Uint8Array.from(packet.decoderDescription)
    for (const line of lines.values()) line.pushVideo(packet, description)
    if (failure) throw failure
    return true
  }

  function takeAudio(packet: EncodedAudioPacket): true {
    sound.add(packet)
    for (const line of lines.values()) line.pushAudio(packet)
    if (failure) throw failure
    return true
  }

  /** Without a picture or a sound no line has anything to send. */
  function fail(error: Error): void {
    if (failure || phase === 'ended') return
    failure = error
    if (phase !== 'active') return gate.abort(error)
    const code = errorCode(error)
    const told = { ...(code !== undefined && { code }), message: error.message }
    onFailure({ sessionId, type: 'sessionFailed', error: told })
  }

  /** Resolves when picture and sound have begun. */
  async function prepare(): Promise<void> {
    await Promise.all([source.start(), gate.ready])
    phase = 'ready'
  }

  /** Begins to send. Resolves when one server is reached, or none could be. */
  async function commit(): Promise<void> {
    phase = 'committing'
    await gate.open()
    await Promise.any([...lines.values()].map((line) => line.reached())).catch(() => {})
    if (failure) throw failure
    if (aborting) return
    phase = 'active'
    healthTimer = setInterval(observeNetwork, healthIntervalMs)
    healthTimer.unref()
  }

  function observeNetwork(): void {
    const live = liveLines()
    const behind = live.filter((line) => line.isCongested())
    const isCongested = live.length > 0 && behind.length === live.length
    congested = isCongested ? congested + 1 : 0
    // A line that catches up is fast enough. Lowered all the same, the quality would end where the picture has to be interrupted.
    const isTooSlow = congested >= congestedSamples && !behind.some((line) => line.isCatchingUp())
    if (isCongested) tellNetwork(isTooSlow ? 'congested' : 'mixed')
    // A server that can't be reached says nothing about the network of the others.
    else tellNetwork(live.length > 0 && behind.length === 0 ? 'stable' : 'mixed')
  }

  function release(): void {
    phase = 'ended'
    clearInterval(healthTimer)
    for (const line of lines.values()) line.release()
  }

  /** Ends what was being prepared. Never fails. */
  function abort(error: unknown): Promise<void> {
    aborting ??= (async () => {
      release()
      // The source waits for the gate's answers: the gate goes first.
      gate.abort(error)
      await Promise.allSettled([source.abort(error), ...[...lines.values()].map((line) => line.close())])
    })()
    return aborting
  }

  /** Sends what is left and ends. Fails when anything of it did not end as it should. */
  async function stop(onEnd: (end: StreamSessionEnd) => void): Promise<void> {
    release()
    const failures: unknown[] = []
    const keep = (error: unknown) => void failures.push(error)
    await source.stop().catch(async (error: unknown) => {
      keep(error)
      gate.abort(error)
      await source.abort(error).catch(keep)
    })
    await gate.close().catch(keep)
    const ends = await Promise.all([...lines.values()].map((line) => line.stop()))
    onEnd({ sessionId, generation, source: source.diagnostics(), sinks: ends.map(({ end }) => end) })
    for (const end of ends) if ('failure' in end) keep(end.failure)
    if (failures.length > 0) throw new AggregateError(failures, 'Не все площадки завершились штатно.')
  }

  /** Lines that are no longer wanted end, new ones begin with the next key frame, the others never notice. */
  async function updateDestinations(next: readonly ResolvedStreamDestination[]): Promise<void> {
    const isWanted = ({ destination }: StreamLine) =>
      next.some(({ id, target }) => id === destination.id && target === destination.target)
    const leaving = [...lines].filter(([, line]) => !isWanted(line))
    for (const [id] of leaving) lines.delete(id)
    await Promise.all(leaving.map(([, line]) => line.close()))
    if (phase === 'ended') return
    for (const destination of next) if (!lines.has(destination.id)) addLine(destination)
    source.requestKeyframe()
  }

  function setVideoBitrateKbps(kbps: number): boolean {
    if (phase !== 'active' || !source.setVideoBitrateKbps(kbps)) return false
    profile = normalizeStreamProfile({ ...profile, videoBitrateKbps: kbps })
    return true
  }

  return Object.freeze({
    candidate,
    phase: () => phase,
    prepare,
    commit,
    abort,
    stop,
    updateDestinations,
    setVideoBitrateKbps,
    lines: () => [...lines.values()].map((line) => line.diagnostics()),
    diagnostics: source.diagnostics,
  })
}

export type StreamSession = ReturnType<typeof createStreamSession>
