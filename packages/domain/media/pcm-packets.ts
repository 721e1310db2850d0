export interface PcmPacket {
  /** Interleaved stereo, 32-bit float. */
  readonly packet: Uint8Array
  readonly frames: number
  /** Frames in the packets before it. */
  readonly positionFrames: number
}

export const PACKET_FRAMES = 960

/** Fills packets of equal length frame by frame; only the rest may be shorter. */
export function createPcmPackets() {
  let samples = new Float32Array(PACKET_FRAMES * 2)
  let filled = 0
  let total = 0

  function take(): PcmPacket {
    const content = filled === PACKET_FRAMES ? samples : samples.slice(0, filled * 2)
    const packet = { packet: new Uint8Array(content.buffer), frames: filled, positionFrames: total - filled }
    samples = new Float32Array(PACKET_FRAMES * 2)
    filled = 0
    return packet
  }

  return {
    /** Answers the packet that this frame has filled. */
    add(left: number, right: number): PcmPacket | undefined {
      samples[filled * 2] = left
      samples[filled * 2 + 1] = right
      filled += 1
      total += 1
      return filled === PACKET_FRAMES ? take() : undefined
    },
    rest: (): PcmPacket | undefined => (filled > 0 ? take() : undefined),
    total: () => total,
    pending: () => filled,
  }
}
