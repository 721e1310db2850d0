import { cutSound, endOfSound, type SoundPacket } from '../media/cut-sound.ts'

const BYTES_PER_FRAME = 8
const KEPT_US = 2_000_000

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
