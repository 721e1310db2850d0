import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { EncodedAudioPacket, EncodedVideoPacket, EncoderProfile } from '#contracts/media/encoded-packets.ts'

/** What an output asks for. */
export interface MediaSourceRequest {
  readonly destination: EncodedDestination
  readonly profile: EncoderProfile
  /**
   * Gets one packet after the other, each when the answer to the last has settled. An output that is busy answers with a
   * promise: the encoder holds the next ones back, up to a quarter of a minute. Exactly false, or a rejection, refuses the
   * packet and fails the source.
   */
  readonly onVideo: (packet: EncodedVideoPacket) => unknown
  /** The same for sound, except that up to eight packets come before the first is answered. */
  readonly onAudio: (packet: EncodedAudioPacket) => unknown
  /** Picture and sound each report their first failure, and nothing once the source is aborted. */
  readonly onError: (error: Error) => void
}

/** Picture and sound of one output, from one start to one stop. */
export interface MediaSource {
  /** Resolves when both sound and frames are on their way. */
  start(): Promise<{ readonly ready: true }>
  /** Resolves after the last packets. Whoever holds packets back has to let them go first. */
  stop(): Promise<unknown>
  /** Ends without the last packets; never fails. */
  abort(reason?: unknown): Promise<void>
  /** The next frame becomes a key frame. */
  requestKeyframe(): void
  /** False when only a new source could have this rate. */
  setVideoBitrateKbps(kbps: number): boolean
  diagnostics(): Readonly<Record<string, unknown>>
}
