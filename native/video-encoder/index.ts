import type { TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { EncodedVideoPacket, EncoderProfile } from '#contracts/media/encoded-packets.ts'
import { loadComponent } from '../load-component.ts'

/**
 * Encodes frames of any size and rate into one profile, on threads of its own. A machine that is too slow costs frames, never
 * the time of those that remain. What fails says so by its code: "VIDEO_ENCODER_PROFILE_UNAVAILABLE", and for a stream, whose
 * profile has `gopSeconds`, "VIDEO_ENCODER_PROFILE_OVERLOAD" when the machine has been too slow for ten seconds and a smaller
 * picture would help.
 */
export interface VideoEncoder {
  /** Frames may come once this has resolved. */
  prepare(): Promise<void>
  /** The frame may be released when the promise has settled. */
  submit(textureInfo: TextureInfo, frameSequence: number, topDown?: boolean): Promise<void>
  /** At most `max` packets, oldest first. */
  poll(max: number): EncodedVideoPacket[]
  /** The next frame becomes a key frame. */
  requestKeyframe(): void
  /** True when the running encoder goes on with the new rate. */
  setVideoBitrateKbps(kbps: number): boolean
  /** Afterwards `poll` answers the last packets. */
  stop(): Promise<void>
  diagnostics(): {
    readonly encoded: number
    /** Frames above the profile's rate. */
    readonly early: number
    /** Pictures shown again because no new one came. */
    readonly repeated: number
    /** Frames lost because the machine was too slow. */
    readonly dropped: number
    /** Packets lost because nobody polled for a quarter of a minute: whole groups, so that what remains can be decoded. */
    readonly forgotten: number
    readonly waitingFrames: number
    readonly waitingPackets: number
  }
}

export interface VideoEncoderComponent {
  createVideoEncoder(profile: EncoderProfile): VideoEncoder
}

/** Throws when the component is not there. */
export const loadVideoEncoder = () => loadComponent<VideoEncoderComponent>('lyr_video_encoder')
