import type { EncodedAudioPacket } from '#contracts/media/encoded-packets.ts'

const MOST_BYTES = 1024 * 1024
const BYTES_PER_FRAME = 8
const SAMPLE_RATE = 48_000

/** The sound of the last seconds: a server that joins late begins with what belongs to its first picture. */
export function createSoundHistory() {
  const packets: EncodedAudioPacket[] = []
  let bytes = 0

  return Object.freeze({
    packets: packets as readonly EncodedAudioPacket[],
    add(packet: EncodedAudioPacket): void {
      packets.push(packet)
      bytes += packet.packet.length
      while (bytes > MOST_BYTES) bytes -= packets.shift()?.packet.length ?? bytes
    },
  })
}

/** The part of a packet that sounds from `epochUs` on; nothing when all of it lies before. */
export function soundFrom(epochUs: number, packet: EncodedAudioPacket): EncodedAudioPacket | undefined {
  const early = Math.max(0, Math.ceil(((epochUs - packet.timestampUs) * SAMPLE_RATE) / 1_000_000))
  if (early === 0) return packet
  if (early >= packet.frames) return undefined
  return {
    ...packet,
    packet: packet.packet.subarray(early * BYTES_PER_FRAME),
    frames: packet.frames - early,
    timestampUs: packet.timestampUs + Math.round((early * 1_000_000) / SAMPLE_RATE),
  }
}
