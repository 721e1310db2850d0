import { codedError } from '#contracts/core/coded-error.ts'
import type { EncodedAudioPacket, EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'

export const SOURCES_LATE = 'Источники звука и видео не подготовлены вовремя.'

export interface EncodedPacketGateOptions {
  /** The output's intake. Exactly false means that the packet was not admitted. */
  readonly onVideo: (packet: EncodedVideoPacket) => unknown
  readonly onAudio: (packet: EncodedAudioPacket) => unknown
  /** Most bytes held or on their way into the output. */
  readonly maxBytes?: number
  /** Both media must have started by then. */
  readonly timeoutMs?: number
}

export interface MediaStart {
  readonly videoTimestampUs: number
  readonly audioTimestampUs: number
  /** Time of the first key frame, even when sound began earlier. */
  readonly epochUs: number
}

interface HeldPacket {
  readonly bytes: number
  readonly deliver: () => unknown
  readonly resolve: (taken: true) => void
  readonly reject: (error: unknown) => void
}

/**
 * Stands between the encoders and one output: holds the packets in their order until picture and sound have both begun
 * and the output is committed, then lets them through. A packet the output refuses ends the gate.
 */
export function createEncodedPacketGate({
  onVideo,
  onAudio,
  maxBytes = 16 * 1024 * 1024,
  timeoutMs = 15_000,
}: EncodedPacketGateOptions) {
  let held: HeldPacket[] = []
  const inFlight = new Set<Promise<void>>()
  let bytes = 0
  let opened = false
  let closed = false
  let failure: { readonly error: unknown } | undefined
  let videoTimestampUs: number | undefined
  let audioTimestampUs: number | undefined

  let announce: (start: MediaStart) => void = () => {}
  let giveUp: (error: unknown) => void = () => {}
  const ready = new Promise<MediaStart>((resolve, reject) => {
    announce = resolve
    giveUp = reject
  })
  // Whoever waits for it hears of the failure; nobody has to.
  ready.catch(() => {})

  const warmUp = setTimeout(() => abort(codedError('MEDIA_SOURCE_READY_TIMEOUT', SOURCES_LATE)), timeoutMs)

  const closedError = (): unknown => (failure ? failure.error : new Error('MEDIA_PACKET_GATE_CLOSED'))

  async function pushVideo(packet: EncodedVideoPacket): Promise<true> {
    const length = admit(packet)
    if (videoTimestampUs === undefined && !(packet.keyFrame && packet.decoderDescription))
      throw new Error('MEDIA_FIRST_KEYFRAME_REQUIRED')
    videoTimestampUs ??= packet.timestampUs
    return accept(length, () => onVideo(packet))
  }

  async function pushAudio(packet: EncodedAudioPacket): Promise<true> {
    const length = admit(packet)
    audioTimestampUs ??= packet.timestampUs
    return accept(length, () => onAudio(packet))
  }

  function admit({ packet, timestampUs }: EncodedVideoPacket | EncodedAudioPacket): number {
    if (closed) throw closedError()
    const length = packet?.byteLength
    if (!Number.isInteger(length) || length < 1 || !Number.isSafeInteger(timestampUs)) throw new Error('MEDIA_PACKET_INVALID')
    if (bytes + length <= maxBytes) return length
    const error = codedError('MEDIA_WARMUP_QUEUE_LIMIT', 'Очередь подготовки выхода переполнена.')
    abort(error)
    throw error
  }

  function accept(length: number, deliver: () => unknown): Promise<true> {
    bytes += length
    const answer = new Promise<true>((resolve, reject) => {
      const packet = { bytes: length, deliver, resolve, reject }
      if (opened) startDelivery(packet)
      else held.push(packet)
    })
    if (videoTimestampUs !== undefined && audioTimestampUs !== undefined) {
      clearTimeout(warmUp)
      announce(Object.freeze({ videoTimestampUs, audioTimestampUs, epochUs: videoTimestampUs }))
    }
    return answer
  }

  /** Packets reach the output in their order, but none waits until the one before has been taken. */
  function startDelivery({ bytes: length, deliver, resolve, reject }: HeldPacket): void {
    const delivery = Promise.resolve()
      .then(deliver)
      // Before the pusher is answered: he may push the next one at once.
      .finally(() => (bytes -= length))
      .then((taken) => {
        if (taken === false) throw new Error('MEDIA_PACKET_NOT_ADMITTED')
        resolve(true)
      })
      .catch((error: unknown) => {
        reject(error)
        abort(error)
      })
      .finally(() => inFlight.delete(delivery))
    inFlight.add(delivery)
  }

  async function settleDeliveries(): Promise<void> {
    while (inFlight.size > 0) await Promise.all(inFlight)
    if (failure) throw failure.error
  }

  /** Lets everything through, from the first packet held. */
  async function open(): Promise<void> {
    if (closed) throw closedError()
    await ready
    if (opened) return
    if (closed) throw closedError()
    opened = true
    const waiting = held
    held = []
    waiting.forEach(startDelivery)
    await settleDeliveries()
  }

  function abort(error: unknown = new Error('MEDIA_OUTPUT_PREPARATION_CANCELLED')): void {
    if (closed) return
    failure = { error }
    shut()
    const dropped = held
    held = []
    for (const packet of dropped) {
      bytes -= packet.bytes
      packet.reject(error)
    }
  }

  function shut(): void {
    closed = true
    clearTimeout(warmUp)
    giveUp(closedError())
  }

  async function close(): Promise<void> {
    if (!opened && held.length > 0) return abort()
    if (!closed) shut()
    await settleDeliveries()
  }

  return Object.freeze({
    ready,
    pushVideo,
    pushAudio,
    open,
    abort,
    close,
    diagnostics: () => ({
      opened,
      closed,
      failed: failure !== undefined,
      bytes,
      pending: held.length,
      inFlight: inFlight.size,
      videoReady: videoTimestampUs !== undefined,
      audioReady: audioTimestampUs !== undefined,
    }),
  })
}

export type EncodedPacketGate = ReturnType<typeof createEncodedPacketGate>
