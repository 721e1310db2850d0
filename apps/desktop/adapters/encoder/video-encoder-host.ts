import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { EncodedVideoPacket, EncoderProfile } from '#contracts/media/encoded-packets.ts'
import type { Page } from '#platform/shell.ts'
import type { ConsumeFrame, Detach } from '../frame/frame-distribution.ts'

export interface EncodedFrameWish {
  /** Frames a second that the encoder can use. */
  readonly fps: number
}

/** The program picture that leaves the studio, as far as encoders need it. */
export interface EncodedComposition {
  /** Sends the frames to a page, one at a time. */
  attach(consumerId: string, target: Page): Detach
  /**
   * Hands over one frame at a time, the next when the answer to the last has settled. `frameSequence` rises by one with each.
   * Absent where pictures are not native.
   */
  attachNative?(consumerId: string, consume: ConsumeFrame<FinalFrameMetadata>, options: EncodedFrameWish): Detach
}

export interface VideoEncoderHostOptions {
  readonly compositor: EncodedComposition
  /** Gets one packet after the other. Exactly false refuses it; the next one waits for a promise. */
  readonly onPacket: (packet: EncodedVideoPacket) => unknown
  /** Hears of the first failure only. */
  readonly onError: (error: Error) => void
  readonly destination?: EncodedDestination
  /** Names the encoder among those who want the frames. */
  readonly consumerId?: string
  /** Frames are asked for when this has resolved. */
  readonly beforeFrames?: () => Promise<unknown>
  /** Logs how each encoding went. */
  readonly trace?: boolean
}

export interface VideoEncoderSummary {
  /** Packets delivered. */
  readonly frames: number
  readonly lastTimestampUs?: number
  readonly [detail: string]: unknown
}

/** Encodes the frames of a composition, from one start to one stop. */
export interface VideoEncoderHost {
  /** Resolves when frames are on their way. */
  start(profile: EncoderProfile): Promise<{ readonly ready: true }>
  /** Resolves after the last packet. */
  stop(): Promise<VideoEncoderSummary>
  /** Ends without the last packets and never fails. */
  abort(reason?: unknown): Promise<unknown>
  dispose(): Promise<unknown>
  requestKeyframe(): void
  /** True when the running encoder goes on with the new rate. Absent where it would have to start anew. */
  setVideoBitrateKbps?(kbps: number): boolean
  diagnostics(): Readonly<Record<string, unknown>>
}
