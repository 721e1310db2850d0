/*
 * Trims a sound packet to a span of time, counted in whole frames, and moves its timestamp and
 * length to match the bytes that remain.
 */
import type { EncodedAudioPacket } from '#contracts/media/encoded-packets.ts'

const SAMPLE_RATE = 48_000
const BYTES_PER_FRAME = 8

export type SoundPacket = Pick<EncodedAudioPacket, 'packet' | 'timestampUs' | 'frames'>

const toMicroseconds = (frames: number) => (frames * 1_000_000) / SAMPLE_RATE

export const endOfSound = ({ timestampUs, frames }: SoundPacket): number => timestampUs + Math.round(toMicroseconds(frames))

/** The part of a packet that sounds from one moment to another, to the very frame; undefined when there is none. */
export function cutSound<Packet extends SoundPacket>(packet: Packet, fromUs: number, toUs = Infinity): Packet | undefined {
  const { timestampUs, frames } = packet
  // Rounding up picks the first frame starting at or after the moment, so two cuts that meet at
  // one moment neither share nor lose a frame: 10 000 µs into a packet is frame 480. The lower
  // bound makes a reversed span empty.
  const frameAt = (us: number, least: number) =>
    Math.min(frames, Math.max(least, Math.ceil(((us - timestampUs) * SAMPLE_RATE) / 1_000_000)))
  const first = frameAt(fromUs, 0)
  const end = frameAt(toUs, first)
  if (first === end) return undefined
  if (first === 0 && end === frames) return packet
  return {
    ...packet,
    packet: packet.packet.subarray(first * BYTES_PER_FRAME, end * BYTES_PER_FRAME),
    timestampUs: timestampUs + Math.round(toMicroseconds(first)),
    frames: end - first,
  }
}
