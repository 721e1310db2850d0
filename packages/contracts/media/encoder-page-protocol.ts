import type { EncodedDestination } from './encoded-destination.ts'
import type { EncodedVideoPacket, EncoderProfile, MediaClockSample } from './encoded-packets.ts'

/** What the hidden page is asked to encode. A port for the packets comes with it. */
export interface EncoderPageStart {
  readonly profile: EncoderProfile
  readonly clock: MediaClockSample
  readonly destination: EncodedDestination
  /** Encode a black picture first, so that the encoder is awake when frames come. */
  readonly warmup: boolean
  readonly trace: boolean
}

export interface EncoderPageEnd {
  readonly frames: number
  readonly lastTimestampUs?: number
}

/** State of the encoder when it was asked to stop. */
export interface EncoderPageSummary {
  readonly inFlight: number
  readonly acknowledged: number
  readonly frames: number
  readonly skippedForEncoder: number
  readonly skippedForPacketCredit: number
  readonly startup: readonly Readonly<Record<string, unknown>>[]
}

/** From the page, over the port. */
export type EncodedVideoMessage =
  | (EncodedVideoPacket & { readonly type: 'video' })
  | { readonly type: 'video-error'; readonly code?: string; readonly message: string }
  | (EncoderPageSummary & { readonly type: 'video-stopping' })
  | (EncoderPageEnd & { readonly type: 'video-stopped' })

/** To the page, over the port. */
export type EncodedVideoAnswer =
  /** A packet of this many bytes has been taken. */
  { readonly type: 'video-ack'; readonly bytes: number } | { readonly type: 'keyframe' }
