import { errorCode, toError } from '#contracts/core/coded-error.ts'
import type { AudioSinkMessage, AudioSourceEnd, AudioSourceMessage } from '#contracts/media/audio-source-protocol.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { PcmPacket } from '#domain/media/pcm-packets.ts'
import { createSoundCredit } from './sound-credit.ts'
import { microsecondsOf, type SoundPackets } from './sound-packets.ts'

/** How long the mixer may take for the next of its last sound, and for all of it: a busy machine has much to catch up with. */
const NEXT_SOUND_MS = 3_000
const LAST_SOUND_MS = 6_000

export interface AudioEncodingOptions {
  readonly destination: EncodedDestination
  /** Leads to the output. */
  readonly port: MessagePort
  readonly preparationTimeoutMs: number
  readonly sound: SoundPackets
  /** The sound has ended, in whatever way. */
  readonly onStopped: (end: AudioSourceEnd) => void
}

/** Sends the packets of one mix, stamped by the media clock, as fast as the output takes them. */
export function createAudioEncoding({ destination, port, preparationTimeoutMs, sound, onStopped }: AudioEncodingOptions) {
  const post = (message: AudioSourceMessage, moved: Transferable[] = []) => port.postMessage(message, moved)
  const isOver = () => stopping !== undefined
  const credit = createSoundCredit({
    preparationMs: preparationTimeoutMs,
    query: () => post({ type: 'audio-credit-query' }),
    // A stream can begin anew. What a recording would miss until then is lost, and its output only has to catch up.
    mayGiveUp: () => destination === 'stream' || isOver(),
  })
  let failure: Error | undefined
  let cancelled = false
  let stopping: Promise<void> | undefined

  port.onmessage = ({ data }: MessageEvent<AudioSinkMessage>) => {
    if (data.type === 'audio-ack') {
      if (data.ok) return credit.acknowledge(data.sequence)
      report(new Error(data.message || 'AUDIO_OUTPUT_SINK_REJECTED'))
    } else if (data.type === 'abort') {
      cancelled = true
      fail(new Error('AUDIO_SOURCE_CANCELLED'))
    }
    void stop()
  }
  const reading = readAll()

  function fail(error: Error): void {
    failure ??= error
    credit.fail(error)
  }

  function report(error: Error): void {
    if (failure) return
    fail(error)
    const code = errorCode(error)
    post({ type: 'audio-error', destination, message: error.message, ...(code !== undefined && { code }), ...credit.counts() })
  }

  async function readAll(): Promise<void> {
    try {
      for (;;) {
        await credit.room(isOver)
        if (hasFailed()) return
        const packets = await sound.next()
        if (packets) await send(packets)
        else if (isOver()) return
        else throw new Error('AUDIO_SOURCE_ENDED')
      }
    } catch (error) {
      report(toError(error))
      void stop()
    }
  }

  async function send(packets: readonly PcmPacket[]): Promise<void> {
    for (const { packet, frames, positionFrames } of packets) {
      await credit.room()
      const timestampUs = (sound.anchorUs() ?? 0) + microsecondsOf(positionFrames)
      const sequence = credit.take()
      const format = { sampleRate: 48_000, channels: 2 } as const
      post({ type: 'audio', destination, packet, frames, positionFrames, timestampUs, sequence, ...format }, [packet.buffer])
    }
  }

  function cancelLateSound(): () => void {
    const latest = performance.now() + LAST_SOUND_MS
    let { packets } = credit.counts()
    const timer = setInterval(() => {
      const before = packets
      packets = credit.counts().packets
      if (packets === before || performance.now() >= latest) void sound.cancel()
    }, NEXT_SOUND_MS)
    return () => clearInterval(timer)
  }

  async function end(): Promise<void> {
    credit.wake()
    const endPatience = cancelLateSound()
    await (hasFailed() ? sound.cancel() : sound.end())
    await reading
    endPatience()
    await sound.cancel()
    try {
      if (!failure) {
        await send(sound.finish())
        await credit.settled()
      }
    } catch (error) {
      report(toError(error))
    }
    const anchorUs = sound.anchorUs()
    const record: AudioSourceEnd = {
      destination,
      ok: !hasFailed(),
      cancelled,
      packets: credit.counts().packets,
      frames: sound.frames(),
      ...(anchorUs !== undefined && { lastTimestampUs: anchorUs + microsecondsOf(sound.frames()) }),
      ...(sound.clock && { clock: sound.clock() }),
      ...(failure && { message: failure.message }),
    }
    post({ type: 'stopped', ...record })
    port.close()
    onStopped(record)
  }

  // It may have failed during a wait, which the compiler cannot see.
  const hasFailed = () => failure !== undefined

  function stop(): Promise<void> {
    return (stopping ??= end())
  }

  return { stop }
}

export type AudioEncoding = ReturnType<typeof createAudioEncoding>
