import { isRecord, type PlainRecord } from '../core/shape.ts'

/** A piece of sound on its way into the operator page. */
export interface InputPcmPacket {
  readonly type: 'pcm'
  /** Counts the packets of a source, over all its receivers. */
  readonly sequence: number
  /** Interleaved. */
  readonly samples: Float32Array
  readonly frames: number
  /** Of the first frame, on the source's own timeline. */
  readonly position: number
  readonly sampleRate: number
  readonly droppedFrames?: number
}

/** What a receiver says to the sender. */
export type PcmReceiverMessage =
  /** It has taken the port. `place`: a sender who can write there need not send packets. */
  | { readonly type: 'ready'; readonly place?: SoundPlace }
  /** A packet is used up. */
  | { readonly type: 'credit'; readonly sequence: number }
  | { readonly type: 'error'; readonly message: string }
  | { readonly type: 'closed' }

/** One of the places for sound in the shared file of a page. */
export interface SoundPlace {
  readonly path: string
  /** Proves that the file is the page's. */
  readonly mark: string
  readonly lane: number
  /** Tells this use of the lane from earlier ones. */
  readonly claim: number
}

export const MOST_PACKET_FRAMES = 8192
/** So many packets may be on their way to one receiver. */
export const PACKET_WINDOW = 8
export const PACKET_INVALID = 'Некорректный пакет звука приложения.'

export function isSoundPlace(value: unknown): value is SoundPlace & PlainRecord {
  if (!isRecord(value)) return false
  const { path, mark, lane, claim } = value
  return typeof path === 'string' && typeof mark === 'string' && Number.isInteger(lane) && Number.isInteger(claim)
}
