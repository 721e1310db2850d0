/**
 * One instant read on two clocks. A page stamps with the media clock by `tickUs + itsWallClockUs - wallUs`, where its wall clock
 * must be the time of day at the moment when it gets the sample, and not jump after that.
 */
export interface MediaClockSample {
  /** Microseconds of the media clock, which stamps every packet. */
  readonly tickUs: number
  /** Microseconds since the Unix epoch. */
  readonly wallUs: number
}

/** One encoded frame. Packets of a source arrive in the order of their strictly rising timestamps. */
export interface EncodedVideoPacket {
  /** One access unit: NAL units behind their big-endian lengths, never start codes. 1 byte to 16 MiB. */
  readonly packet: Uint8Array
  readonly timestampUs: number
  /** Absent: one frame of the profile's rate. */
  readonly durationUs?: number
  readonly keyFrame: boolean
  /**
   * avcC or hvcC record. The first packet of a source carries it; repeated, it is byte-identical until the encoded
   * format changes.
   */
  readonly decoderDescription?: Uint8Array
}

/** One block of a destination's mix: interleaved stereo, 32-bit float little-endian, finite values. */
export interface EncodedAudioPacket {
  /** `frames` x 8 bytes. */
  readonly packet: Uint8Array
  readonly timestampUs: number
  /** 960 (20 ms); only the last packet of a source may be shorter. */
  readonly frames: number
  /** Index of the first frame in the source's output. */
  readonly positionFrames: number
  /** 0, 1, 2, ... without gaps. */
  readonly sequence: number
  readonly sampleRate: 48000
  readonly channels: 2
}

/** What a video encoder is asked for: the picture half of a stream or record profile. */
export interface EncoderProfile {
  readonly width: number
  readonly height: number
  readonly fps: number
  readonly videoBitrateKbps: number
  /** Seconds between key frames; streams only. */
  readonly gopSeconds?: number
  /** H.264 when absent. */
  readonly videoCodec?: 'h264' | 'hevc'
  /** Absent: the hardware encoder. */
  readonly hardwareAcceleration?: 'software'
}
