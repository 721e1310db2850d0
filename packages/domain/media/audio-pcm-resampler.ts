import { createPcmPackets, type PcmPacket } from './pcm-packets.ts'

const TARGET_RATE = 48_000
/** Read positions that miss a frame by less than this are meant to hit it. */
const ON_FRAME = 1e-8
const ROUNDING = 1e-9
const SILENCE_SECONDS = 0.02
const LONGEST_JITTER_SECONDS = 0.01

/** A piece of a media track, as the page engine hands it out. */
export interface TimedAudioFrame {
  readonly sampleRate: number
  readonly numberOfFrames: number
  readonly numberOfChannels: number
  /** Microseconds. */
  readonly timestamp: number
  copyTo(target: Float32Array, options: { readonly planeIndex: number; readonly format: 'f32-planar' }): void
}

const isCount = (value: number) => Number.isInteger(value) && value >= 1

/** Turns the sound of a media track into 48 kHz stereo packets. Where the track was interrupted there is silence. */
export function createAudioPcmResampler() {
  const output = createPcmPackets()
  let sourceRate: number | undefined
  let origin: number | undefined
  let inputFrames = 0
  /** The last frame of the piece before. */
  let carriedLeft = 0
  let carriedRight = 0

  function push(frame: TimedAudioFrame): PcmPacket[] {
    const { numberOfFrames, numberOfChannels } = frame
    checkFormat(frame)
    const left = new Float32Array(numberOfFrames)
    frame.copyTo(left, { planeIndex: 0, format: 'f32-planar' })
    if (numberOfChannels === 1) return add(left, left)
    const right = new Float32Array(numberOfFrames)
    frame.copyTo(right, { planeIndex: 1, format: 'f32-planar' })
    return add(left, right)
  }

  function checkFormat({ sampleRate, numberOfFrames, numberOfChannels }: TimedAudioFrame): number {
    if (!(Number.isFinite(sampleRate) && sampleRate > 0) || !isCount(numberOfFrames) || !isCount(numberOfChannels))
      throw new Error('AUDIO_PCM_FORMAT_INVALID')
    sourceRate ??= sampleRate
    if (sampleRate !== sourceRate) throw new Error('AUDIO_PCM_SAMPLE_RATE_CHANGED')
    return sampleRate
  }

  function add(left: Float32Array, right: Float32Array): PcmPacket[] {
    const start = inputFrames
    const end = start + left.length
    const step = (sourceRate ?? TARGET_RATE) / TARGET_RATE
    const sample = (samples: Float32Array, before: number, index: number) =>
      index < start ? before : (samples[index - start] ?? 0)
    const finished: PcmPacket[] = []
    for (;;) {
      const position = output.total() * step
      const index = Math.floor(position + ROUNDING)
      const fraction = Math.max(0, position - index)
      const isBetween = fraction > ON_FRAME
      // The frame to blend with comes with the next piece.
      if (index >= end || (isBetween && index + 1 >= end)) break
      const read = (samples: Float32Array, before: number) => {
        const from = sample(samples, before, index)
        return isBetween ? from + (sample(samples, before, index + 1) - from) * fraction : from
      }
      const packet = output.add(read(left, carriedLeft), read(right, carriedRight))
      if (packet) finished.push(packet)
    }
    carriedLeft = left.at(-1) ?? 0
    carriedRight = right.at(-1) ?? 0
    inputFrames = end
    return finished
  }

  /** The same by the frame's time stamp. Frames that come early are taken as they are. */
  function pushTimed(frame: TimedAudioFrame): PcmPacket[] {
    const { timestamp, numberOfFrames } = frame
    if (!Number.isSafeInteger(timestamp)) throw new Error('AUDIO_SOURCE_TIMESTAMP_INVALID')
    const rate = checkFormat(frame)
    origin ??= timestamp
    const gap = Math.round(((timestamp - origin) * rate) / 1_000_000) - inputFrames
    const jitter = Math.max(1, Math.min(numberOfFrames / 2, rate * LONGEST_JITTER_SECONDS))
    const finished: PcmPacket[] = []
    const piece = Math.max(1, Math.round(rate * SILENCE_SECONDS))
    for (let left = gap > jitter ? gap : 0; left > 0; left -= piece) {
      const silence = new Float32Array(Math.min(left, piece))
      finished.push(...add(silence, silence))
    }
    finished.push(...push(frame))
    return finished
  }

  return Object.freeze({
    push,
    pushTimed,
    /** The last, shorter packet. */
    finish: output.rest,
    diagnostics: () => ({
      sourceRate,
      inputFrames,
      outputFrames: output.total(),
      pendingPacketFrames: output.pending(),
    }),
  })
}

export type AudioPcmResampler = ReturnType<typeof createAudioPcmResampler>
