import { createPcmPackets, type PcmPacket } from './pcm-packets.ts'

const SAMPLE_RATE = 48_000
const FRAMES_PER_US = SAMPLE_RATE / 1_000_000
const MAX_CORRECTION = 0.018
const DRIFT_SMOOTHING_SECONDS = 0.25
const HORIZON_FRAMES = SAMPLE_RATE * 0.25
/** Part of the way to the wanted rate that each input packet goes. */
const STEP_SMOOTHING = 0.25
/** More than that is no drift: the mixer has stood still, and its sound is gone. */
const HOLE_FRAMES = SAMPLE_RATE * 0.05
/** A reading may tell of too much when the page was held up during it, but hardly three in a row. */
const HOLE_SAMPLES = 3

export interface MixerClockReference {
  /** A frame of the mixer's counter and the media clock time of the same instant. */
  readonly referenceFrame: number
  readonly referenceUs: number
}

export interface MixerClockSample {
  readonly frame: number
  readonly tickUs: number
}

export interface MixerPcmPacket {
  /** Interleaved stereo, 32-bit float. */
  readonly packet: Uint8Array
  readonly frames: number
  /** The mixer's frame counter at the first sample. */
  readonly frame: number
}

/**
 * Keeps long programmes in step: the mixer counts frames at the pace of its sound device, the picture is stamped by the
 * media clock. The sound is resampled by at most 1.8 % so that its frame count follows the media clock, and where the mixer
 * had to leave out some of it there is silence. Until clock samples arrive it passes unchanged.
 */
export function createMixerClockPcm({ referenceFrame, referenceUs }: MixerClockReference) {
  let firstFrame: number | undefined
  let inputFrames = 0
  const output = createPcmPackets()
  /** Index of the input frame, with its fraction, that the next output frame is read at. */
  let position = 0

  let lastSample: MixerClockSample = { frame: referenceFrame, tickUs: referenceUs }
  let clockSamples = 0
  let drift = 0
  let smoothedDrift = 0
  let lastDrifts: readonly number[] = []
  let targetStep = 1
  /** Input frames read per output frame. */
  let step = 1
  let carriedLeft = 0
  let carriedRight = 0

  function updateClock({ frame, tickUs }: MixerClockSample): void {
    if (!Number.isSafeInteger(frame) || !Number.isSafeInteger(tickUs)) return
    if (frame < lastSample.frame || tickUs <= lastSample.tickUs) return
    const seconds = (tickUs - lastSample.tickUs) / 1_000_000
    // Frames that the media clock expects and the mixer has not counted.
    drift = (tickUs - referenceUs) * FRAMES_PER_US - (frame - referenceFrame)
    smoothedDrift += (drift - smoothedDrift) * (1 - Math.exp(-seconds / DRIFT_SMOOTHING_SECONDS))
    lastDrifts = [...lastDrifts, drift].slice(-HOLE_SAMPLES)
    lastSample = { frame, tickUs }
    clockSamples += 1
    const residual = smoothedDrift - (output.total() - position)
    targetStep = 1 - Math.min(MAX_CORRECTION, Math.max(-MAX_CORRECTION, residual / HORIZON_FRAMES))
  }

  function push({ packet, frames, frame }: MixerPcmPacket): PcmPacket[] {
    firstFrame ??= frame
    if (frame - firstFrame !== inputFrames) throw new Error('OUTPUT_PCM_RENDER_FRAME_GAP')
    step += (targetStep - step) * STEP_SMOOTHING
    const start = inputFrames
    const end = start + frames
    const samples = readSamples(packet)
    const left = (index: number) => (index < start ? carriedLeft : (samples[(index - start) * 2] ?? 0))
    const right = (index: number) => (index < start ? carriedRight : (samples[(index - start) * 2 + 1] ?? 0))

    const finished = fillHole()
    while (position < end) {
      const index = Math.floor(position)
      const fraction = position - index
      if (fraction === 0) write(left(index), right(index), finished)
      // The frame to blend with comes with the next packet.
      else if (index + 1 >= end) break
      else write(blend(left(index), left(index + 1), fraction), blend(right(index), right(index + 1), fraction), finished)
    }
    carriedLeft = left(end - 1)
    carriedRight = right(end - 1)
    inputFrames = end
    return finished
  }

  function fillHole(): PcmPacket[] {
    if (lastDrifts.length < HOLE_SAMPLES) return []
    const lost = Math.min(...lastDrifts)
    const missing = Math.round(lost - (output.total() - position))
    if (missing < HOLE_FRAMES) return []
    smoothedDrift = lost
    targetStep = step = 1
    return Array.from({ length: missing }, () => output.add(0, 0)).filter((packet) => packet !== undefined)
  }

  function write(left: number, right: number, finished: PcmPacket[]): void {
    const packet = output.add(left, right)
    position += step
    if (packet) finished.push(packet)
  }

  /** The rest, its last value held where the resampling reads beyond the end. */
  function finish(): PcmPacket[] {
    const finished: PcmPacket[] = []
    while (position < inputFrames) write(carriedLeft, carriedRight, finished)
    const rest = output.rest()
    return rest ? [...finished, rest] : finished
  }

  function diagnostics() {
    const outputFrames = output.total()
    const correctionFrames = outputFrames - inputFrames
    const residualOffsetMs = ((drift - correctionFrames) * 1000) / SAMPLE_RATE
    return { clockSamples, inputFrames, outputFrames, correctionFrames, residualOffsetMs }
  }

  return Object.freeze({ push, finish, updateClock, diagnostics })
}

export type MixerClockPcm = ReturnType<typeof createMixerClockPcm>

const blend = (from: number, to: number, fraction: number) => from + (to - from) * fraction

function readSamples(packet: Uint8Array): Float32Array {
  const isAligned = packet.byteOffset % 4 === 0
  const { buffer, byteOffset } = isAligned ? packet : Uint8Array.from(packet)
  return new Float32Array(buffer, byteOffset, Math.floor(packet.byteLength / 4))
}
