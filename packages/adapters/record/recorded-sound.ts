import type { MuxedAudioPacket } from '../media/timestamped-matroska-muxer.ts'

const SAMPLE_RATE = 48_000
const BYTES_PER_FRAME = 8
const KEPT_US = 2_000_000

export type SoundPacket = MuxedAudioPacket & { readonly frames: number }

const toMicroseconds = (frames: number) => (frames * 1_000_000) / SAMPLE_RATE

export const endOfSound = ({ timestampUs, frames }: SoundPacket): number => timestampUs + Math.round(toMicroseconds(frames))

/** The part of a packet that sounds from one moment to another, to the very frame; undefined when there is none. */
export function cutSound(packet: SoundPacket, fromUs: number, toUs = Infinity): SoundPacket | undefined {
  const { timestampUs, frames } = packet
  const frameAt = (us: number, least: number) =>
    Math.min(frames, Math.max(least, Math.ceil(((us - timestampUs) * SAMPLE_RATE) / 1_000_000)))
  const first = frameAt(fromUs, 0)
  const end = frameAt(toUs, first)
  if (first === end) return undefined
  if (first === 0 && end === frames) return packet
  return {
    ...packet,
    packet: packet.packet.slice(first * BYTES_PER_FRAME, end * BYTES_PER_FRAME),
    timestampUs: timestampUs + Math.round(toMicroseconds(first)),
    frames: end - first,
  }
}

/** Remembers the last two seconds: a new part begins with a frame whose sound has been there before it. */
export function createSoundHistory() {
  let packets: SoundPacket[] = []
  let lastStartUs = -1
  let lastEndUs = -1

  return {
    /** Refuses what is no sound, and what comes out of turn. */
    check({ packet, timestampUs, frames }: SoundPacket): void {
      const isWhole = Number.isInteger(frames) && frames >= 1 && packet?.byteLength === frames * BYTES_PER_FRAME
      const isInTurn = Number.isSafeInteger(timestampUs) && timestampUs > lastStartUs && timestampUs >= lastEndUs - 1
      if (!isWhole || !isInTurn) throw new Error('RECORD_AUDIO_TIMESTAMP_INVALID')
    },
    add(packet: SoundPacket): void {
      packets.push(packet)
      lastStartUs = packet.timestampUs
      lastEndUs = endOfSound(packet)
      const kept = packets.findIndex((earlier) => endOfSound(earlier) >= lastEndUs - KEPT_US)
      packets.splice(0, kept)
    },
    since: (us: number): readonly SoundPacket[] => packets.flatMap((packet) => cutSound(packet, us) ?? []),
    endUs: () => lastEndUs,
    count: () => packets.length,
    clear(): void {
      packets = []
    },
  }
}
