import type { EncodedAudioPacket } from '#contracts/media/encoded-packets.ts'

const MOST_BYTES = 1024 * 1024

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
