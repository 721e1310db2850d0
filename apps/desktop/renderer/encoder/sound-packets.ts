import { isWholeNumberFrom } from '#contracts/core/shape.ts'
import { createAudioPcmResampler } from '#domain/media/audio-pcm-resampler.ts'
import { createMixerClockPcm, type MixerClockSample } from '#domain/media/mixer-clock-pcm.ts'
import { PACKET_FRAMES, type PcmPacket } from '#domain/media/pcm-packets.ts'
import { readTap, readTrack, type SoundReader } from './sound-reader.ts'

/** Packets of one mix on their way to an output. */
export interface SoundPackets {
  /** The next packets, maybe none yet; nothing when the sound has ended. */
  next(): Promise<readonly PcmPacket[] | undefined>
  /** The sound ends now; the packets until then still come. */
  end(): Promise<void>
  cancel(): Promise<void>
  /** What is left after the last piece. */
  finish(): readonly PcmPacket[]
  /** Media clock time of the first frame. */
  anchorUs(): number | undefined
  /** Frames given out. */
  frames(): number
  updateClock?(sample: MixerClockSample): void
  clock?(): Readonly<Record<string, number>>
}

export interface TapSound {
  readonly pcmPort: MessagePort
  /** A frame of the mixer's counter and the media clock time of the same instant. */
  readonly referenceFrame: number
  readonly referenceUs: number
  /** Samples of the mixer's clock will come, by which the sound is kept in step. */
  readonly trackMixerClock: boolean
}

export interface TrackSound {
  readonly readable: ReadableStream<AudioData>
}

const isPacketLength = isWholeNumberFrom(1, PACKET_FRAMES)

export function soundPacketsOf(sound: TapSound | TrackSound): SoundPackets {
  return 'readable' in sound ? trackPackets(readTrack(sound.readable)) : tapPackets(sound)
}

function tapPackets({ pcmPort, referenceFrame, referenceUs, trackMixerClock }: TapSound): SoundPackets {
  const reader = readTap(pcmPort)
  const aligned = trackMixerClock ? createMixerClockPcm({ referenceFrame, referenceUs }) : undefined
  let firstFrame: number | undefined
  let anchorUs: number | undefined
  let passed = 0

  function pass(packet: PcmPacket): readonly PcmPacket[] {
    if (packet.positionFrames !== passed) throw new Error('OUTPUT_PCM_RENDER_FRAME_GAP')
    passed += packet.frames
    return [packet]
  }

  return {
    async next() {
      const piece = await reader.read()
      if (!piece) return undefined
      const { packet, frame, frames } = piece
      const isWhole = packet instanceof Uint8Array && isPacketLength(frames) && packet.byteLength === frames * 8
      if (!isWhole || !Number.isSafeInteger(frame)) throw new Error('OUTPUT_PCM_PACKET_INVALID')
      if (firstFrame === undefined || anchorUs === undefined) {
        if (!Number.isSafeInteger(referenceFrame) || !Number.isSafeInteger(referenceUs))
          throw new Error('OUTPUT_PCM_CLOCK_INVALID')
        firstFrame = frame
        anchorUs = referenceUs + microsecondsOf(frame - referenceFrame)
      }
      return aligned ? aligned.push(piece) : pass({ packet, frames, positionFrames: frame - firstFrame })
    },
    end: reader.finish,
    cancel: reader.cancel,
    finish: () => aligned?.finish() ?? [],
    anchorUs: () => anchorUs,
    frames: () => aligned?.diagnostics().outputFrames ?? passed,
    ...(aligned && { updateClock: aligned.updateClock, clock: aligned.diagnostics }),
  }
}

function trackPackets(reader: SoundReader<AudioData>): SoundPackets {
  const resampler = createAudioPcmResampler()
  let anchorUs: number | undefined

  return {
    async next() {
      const piece = await reader.read()
      if (!piece) return undefined
      try {
        const packets = resampler.pushTimed(piece)
        anchorUs ??= piece.timestamp
        return packets
      } finally {
        piece.close()
      }
    },
    end: reader.finish,
    cancel: reader.cancel,
    finish() {
      const rest = resampler.finish()
      return rest ? [rest] : []
    },
    anchorUs: () => anchorUs,
    frames: () => resampler.diagnostics().outputFrames,
  }
}

export const microsecondsOf = (frames: number): number => Math.round((frames * 1_000_000) / 48_000)
