import { toError } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import {
  AUDIO_SOURCE_CHANNEL,
  type AudioPortRequest,
  type AudioSinkMessage,
  type AudioSourceEnd,
  type AudioSourceMessage,
} from '#contracts/media/audio-source-protocol.ts'
import { isEncodedDestination, type EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { EncodedAudioPacket, MediaClockSample } from '#contracts/media/encoded-packets.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import type { Channels, MessageChannel, Page } from '#platform/shell.ts'
import { createSignal } from '../compositor/signal.ts'
import { pageError } from '../lifecycle/page-error.ts'

export interface EncodedAudioSourceOptions {
  readonly destination: EncodedDestination
  /** Gets every packet at once. Exactly false refuses it; what a promise holds back slows the page down. */
  readonly onPacket: (packet: EncodedAudioPacket) => unknown
  /** Hears of the first failure only. */
  readonly onError: (error: Error) => void
  /** Without it the sound is stamped by the page's own media track. */
  readonly sampleClock?: () => MediaClockSample
  readonly channels: Pick<Channels, 'on'>
  readonly createMessageChannel: () => MessageChannel
  /** The page whose mixer makes the sound. */
  readonly getRenderer: () => Page | undefined
  readonly timeoutMs?: number
}

export interface AudioSourceStart {
  /** Of the first packet. */
  readonly timestampUs: number
}

/** The sound of one output as the operator's page mixes it, from one start to one stop. */
export function createEncodedAudioSource({
  destination,
  onPacket,
  onError,
  sampleClock,
  channels,
  createMessageChannel,
  getRenderer,
  timeoutMs = 15_000,
}: EncodedAudioSourceOptions) {
  if (!isEncodedDestination(destination)) throw new Error('AUDIO_DESTINATION_INVALID')
  const sourceId = crypto.randomUUID()
  const opening = createOperationBoundary({ timeoutMs })
  const closing = createOperationBoundary({ timeoutMs })
  const ended = createSignal()
  let announce = (_start: AudioSourceStart) => {}
  const firstPacket = new Promise<AudioSourceStart>((resolve) => (announce = resolve))
  let channel: MessageChannel | undefined
  let starting: Promise<AudioSourceStart> | undefined
  let stopping: Promise<AudioSourceEnd | undefined> | undefined
  let end: AudioSourceEnd | undefined
  let failure: Error | undefined
  let aborting = false
  let received = 0
  let creditQueries = 0
  const admissions = new Set<Promise<void>>()
  /** Taken while an earlier packet was not. */
  const ahead = new Set<number>()
  /** Every packet up to this one has been taken. */
  let admitted = -1

  const stopListening = channels.on(AUDIO_SOURCE_CHANNEL.failure, (sender, report) => {
    if (sender.page !== getRenderer() || !sender.mainFrame || ownField(report, 'sourceId') !== sourceId) return
    fail(pageError(report, 'AUDIO_SOURCE_RENDERER_FAILED', 'AUDIO_SOURCE_RENDERER_FAILED'))
  })

  const answer = (message: AudioSinkMessage) => channel?.port1.postMessage(message)
  const refuse = (error: Error) => answer({ type: 'audio-ack', ok: false, message: error.message })

  function fail(error: Error): Error {
    opening.cancelPending(error)
    if (failure || aborting) return error
    failure = error
    onError(error)
    return error
  }

  async function begin(): Promise<AudioSourceStart> {
    if (aborting) throw cancelled()
    const page = getRenderer()
    if (!page || page.isDestroyed()) throw fail(new Error('AUDIO_SOURCE_RENDERER_UNAVAILABLE'))
    channel = createMessageChannel()
    channel.port1.on('message', (message) => receive(message as AudioSourceMessage))
    // The page is gone, and the sound with it.
    channel.port1.on('close', () => finish(endedWithout('AUDIO_SOURCE_ENDED')))
    channel.port1.start()
    const request: AudioPortRequest = {
      destination,
      sourceId,
      preparationTimeoutMs: timeoutMs,
      ...(sampleClock && { clock: sampleClock() }),
    }
    page.send(AUDIO_SOURCE_CHANNEL.port, request, [channel.port2])
    return opening
      .run(() => firstPacket, limit('AUDIO_SOURCE_READY_TIMEOUT'))
      .catch((error: unknown) => {
        throw fail(toError(error))
      })
  }

  function receive(message: AudioSourceMessage): void {
    if (message.type === 'audio') take(message)
    else if (message.type === 'audio-credit-query') {
      creditQueries++
      answer({ type: 'audio-ack', ok: !failure, sequence: admitted, ...(failure && { message: failure.message }) })
    } else if (message.type === 'audio-error') {
      const { packets, acknowledged } = message
      fail(Object.assign(pageError(message, 'AUDIO_SOURCE_FAILED', 'AUDIO_SOURCE_FAILED'), { packets, acknowledged }))
    } else finish(message)
  }

  function take(packet: EncodedAudioPacket): void {
    if (aborting || failure) return refuse(failure ?? cancelled())
    if (packet.sequence !== received) return refuse(fail(new Error('AUDIO_PACKET_SEQUENCE_INVALID')))
    received++
    const admission = admit(packet).finally(() => admissions.delete(admission))
    admissions.add(admission)
    announce({ timestampUs: packet.timestampUs })
  }

  async function admit(packet: EncodedAudioPacket): Promise<void> {
    try {
      if ((await onPacket(packet)) === false) throw new Error('AUDIO_PACKET_NOT_ADMITTED')
    } catch (error) {
      refuse(fail(toError(error)))
      return
    }
    ahead.add(packet.sequence)
    const before = admitted
    while (ahead.delete(admitted + 1)) admitted++
    if (admitted > before && !failure && !aborting) answer({ type: 'audio-ack', ok: true, sequence: admitted })
  }

  function finish(record: AudioSourceEnd): void {
    if (end) return
    end = record
    if (!stopping) fail(new Error(record.message || 'AUDIO_SOURCE_ENDED'))
    ended.give()
  }

  async function close(): Promise<AudioSourceEnd | undefined> {
    if (!aborting) await starting?.catch(() => {})
    try {
      if (!channel) return undefined
      answer({ type: aborting ? 'abort' : 'stop' })
      await closing.run(() => ended.given, limit('AUDIO_SOURCE_EOS_TIMEOUT'))
      await Promise.all(admissions)
      if (aborting) return end
      if (failure) throw failure
      if (end?.ok === false) throw new Error(end.message || 'AUDIO_SOURCE_EOS_FAILED')
      return end
    } finally {
      release()
    }
  }

  function release(): void {
    channel?.port1.close()
    channel?.port2.close()
    stopListening()
  }

  const endedWithout = (message: string, isCancelled = false): AudioSourceEnd => ({
    destination,
    ok: false,
    cancelled: isCancelled,
    packets: received,
    frames: 0,
    message,
  })

  function cancel(reason: unknown): void {
    aborting = true
    opening.cancelPending(reason)
  }

  return Object.freeze({
    /** Resolves with the first packet. */
    start: () => (starting ??= begin()),
    /** Resolves when the page has sent the rest; with `abort` it only has to end. */
    stop({ abort = false } = {}) {
      if (abort) cancel(cancelled())
      return (stopping ??= close())
    },
    /** Ends at once, without a word from the page. */
    async abort(reason: unknown = cancelled()): Promise<AudioSourceEnd> {
      cancel(reason)
      const page = getRenderer()
      if (page && !page.isDestroyed()) page.send(AUDIO_SOURCE_CHANNEL.abort, { destination, sourceId })
      end ??= endedWithout('AUDIO_SOURCE_CANCELLED', true)
      ended.give()
      release()
      return end
    },
    diagnostics: () => ({
      destination,
      ready: received > 0,
      ended: end !== undefined,
      inFlight: admissions.size,
      failed: failure !== undefined,
      aborting,
      received,
      admitted: admitted + 1,
      creditQueries,
      ...(end?.clock && { clock: end.clock }),
    }),
  })
}

export type EncodedAudioSource = ReturnType<typeof createEncodedAudioSource>

const cancelled = () => new Error('AUDIO_SOURCE_CANCELLED')
const limit = (code: string) => ({ code, message: code })
