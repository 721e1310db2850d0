import { MOST_PACKET_FRAMES, PACKET_INVALID, type InputPcmPacket, type PcmReceiverMessage } from '#contracts/audio/input-pcm.ts'
import { isRecord } from '#contracts/core/shape.ts'
import { leastOver, MOMENT, MOST_PILED } from './least-over.ts'

const RING_FRAMES = 16_384
/** Nobody hears such a change of pitch. */
const MOST_TRIM = 0.003

/** Frames of the sound for each frame of the graph: a little more or less than its rate says. */
export const trimmed = (step: number, trim: number) => step * (1 + Math.min(MOST_TRIM, Math.max(-MOST_TRIM, trim)))

export interface PlaybackOptions {
  readonly channels: number
  /** Milliseconds of sound in store before it begins, and those that the rate steers toward. */
  readonly initialBufferMs: number
  readonly targetBufferMs: number
  /** Of the graph. */
  readonly contextRate: number
}

function isSound(
  packet: Readonly<Record<string, unknown>>,
  channels: number,
): packet is Record<string, unknown> & InputPcmPacket {
  const { samples, frames, position, sampleRate } = packet
  return (
    samples instanceof Float32Array &&
    typeof frames === 'number' &&
    Number.isInteger(frames) &&
    frames >= 1 &&
    frames <= MOST_PACKET_FRAMES &&
    samples.length === frames * channels &&
    Number.isFinite(position) &&
    typeof sampleRate === 'number' &&
    sampleRate >= 8000 &&
    sampleRate <= 192_000
  )
}

/** Plays packets without a gap, a little faster or slower as they come, and tells the sender when each is used up. */
export function createPacketPlayback({ channels, initialBufferMs, targetBufferMs, contextRate }: PlaybackOptions) {
  /** Made for the first packet: most sound comes another way, and the audio thread rarely gives memory back. */
  let ring = new Float32Array()
  /** Frames since the beginning. */
  let read = 0
  let write = 0
  /** Between the frame at `read` and the next one. */
  let phase = 0
  let rate = 48_000
  let expected: number | undefined
  let primed = false
  const leastOfMoment = leastOver((contextRate * MOMENT) / 1000)
  const queue: { readonly end: number; readonly sequence: number }[] = []
  let answer: (message: PcmReceiverMessage) => void = () => undefined

  function credit(): void {
    while (queue[0] && queue[0].end <= read) {
      answer({ type: 'credit', sequence: queue[0].sequence })
      queue.shift()
    }
  }

  function reset(): void {
    read = write
    phase = 0
    primed = false
    credit()
  }

  function accept(packet: unknown): boolean {
    if (!isRecord(packet) || packet['type'] !== 'pcm') return false
    if (!isSound(packet, channels)) {
      answer({ type: 'error', message: PACKET_INVALID })
      return false
    }
    const { frames, position, sampleRate, samples, sequence } = packet
    const jumps = expected !== undefined && position !== expected
    if (jumps || sampleRate !== rate || write - read + frames > RING_FRAMES) reset()
    rate = sampleRate
    expected = position + frames
    if (ring.length === 0) ring = new Float32Array(RING_FRAMES * channels)
    const at = write % RING_FRAMES
    const first = Math.min(frames, RING_FRAMES - at)
    ring.set(samples.subarray(0, first * channels), at * channels)
    ring.set(samples.subarray(first * channels), 0)
    write += frames
    queue.push({ end: write, sequence })
    return true
  }

  function render(output: readonly Float32Array[]): void {
    const [{ length } = { length: 0 }] = output
    primed ||= write - read >= Math.ceil((rate * initialBufferMs) / 1000)
    if (!primed) return
    const target = (rate * targetBufferMs) / 1000
    if (leastOfMoment.of(write - read, length) - target > (rate * MOST_PILED) / 1000) read = write - Math.ceil(target)
    const error = (write - read - target) / rate
    const step = trimmed(rate / contextRate, 0.05 * error)
    for (let frame = 0; frame < length; ++frame) {
      if (write - read < Math.ceil(step) + 1) {
        primed = false
        break
      }
      const a = (read % RING_FRAMES) * channels
      const b = ((read + 1) % RING_FRAMES) * channels
      for (let channel = 0; channel < output.length; ++channel) {
        const from = Math.min(channel, channels - 1)
        const [here = 0, next = 0] = [ring[a + from], ring[b + from]]
        const samples = output[channel]
        if (samples) samples[frame] = here + (next - here) * phase
      }
      phase += step
      read += Math.floor(phase)
      phase -= Math.floor(phase)
    }
    credit()
  }

  return {
    /** Another sender, or the same one anew: what the last one sent is credited to him and dropped. */
    connect(next: (message: PcmReceiverMessage) => void): void {
      reset()
      expected = undefined
      answer = next
    },
    /** True when it was sound. */
    accept,
    render,
  }
}

export type PacketPlayback = ReturnType<typeof createPacketPlayback>
