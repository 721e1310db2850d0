import type { EncodedDestination } from './encoded-destination.ts'
import type { EncodedAudioPacket, MediaClockSample } from './encoded-packets.ts'

/** Between the main process and the operator's page, whose mixer makes the sound of every output. */
export const AUDIO_SOURCE_CHANNEL = Object.freeze({
  /** Asks for the sound of one output. A port comes with it. */
  port: 'lyr2:stream:audio-port',
  /** Drops a source at once. */
  abort: 'lyr2:stream:audio-abort',
  /** The page could not start a source, or lost it. */
  failure: 'lyr2:stream:audio-source-error',
})

export interface AudioSourceReference {
  readonly destination: EncodedDestination
  readonly sourceId: string
}

export interface AudioPortRequest extends AudioSourceReference {
  /** How long the page may wait until the first packet is taken. */
  readonly preparationTimeoutMs: number
  /** Read now. The sound is stamped by the media clock; without it by the clock of the page's media track. */
  readonly clock?: MediaClockSample
}

export interface AudioSourceFailure extends AudioSourceReference {
  readonly message: string
  readonly code: string
}

/** How a source ended. */
export interface AudioSourceEnd {
  readonly destination: EncodedDestination
  readonly ok: boolean
  readonly cancelled: boolean
  /** Sent, and the frames in them. */
  readonly packets: number
  readonly frames: number
  /** The end of the last packet; absent when there was none. */
  readonly lastTimestampUs?: number
  /** How the mixer's clock was followed. */
  readonly clock?: Readonly<Record<string, number>>
  readonly message?: string
}

/** From the page, over the port. */
export type AudioSourceMessage =
  | (EncodedAudioPacket & { readonly type: 'audio'; readonly destination: EncodedDestination })
  | {
      readonly type: 'audio-error'
      readonly destination: EncodedDestination
      readonly message: string
      readonly code?: string
      /** Sent and acknowledged so far. */
      readonly packets?: number
      readonly acknowledged?: number
    }
  /** Asks for the acknowledgement once more, in case one got lost. */
  | { readonly type: 'audio-credit-query' }
  | (AudioSourceEnd & { readonly type: 'stopped' })

/** To the page, over the port. */
export type AudioSinkMessage =
  /** `sequence`: every packet up to this one has been taken; -1 before the first. */
  | { readonly type: 'audio-ack'; readonly ok: boolean; readonly sequence?: number; readonly message?: string }
  /** Send the rest and say "stopped". */
  | { readonly type: 'stop' }
  | { readonly type: 'abort' }
