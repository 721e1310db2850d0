import type { DeliveredFrameMetadata } from './final-frame-metadata.ts'
import type { NativeSourceDestination } from './native-source-destination.ts'

/** A picture of a native source, for the places of one page that show it. */
export interface NativeSourceFrameMetadata {
  readonly kind: 'native-source-frame'
  readonly sourceId: string
  readonly generation: number
  readonly destinations: readonly NativeSourceDestination[]
}

/** How a picture from the main process reaches the scripts of a page, as messages of the page to itself. */
export const PAGE_FRAME_MESSAGE = {
  final: 'lyr2-final-frame',
  nativeSource: 'lyr2-native-source-frame',
  /** The answer to either, once its frame has been closed. */
  consumed: 'lyr2-gpu-frame-consumed',
} as const

interface PageFrameMessageOf<Type extends string, Metadata> {
  readonly type: Type
  /** Cropped to the picture. Closed by whoever takes the message. */
  readonly frame: VideoFrame
  readonly meta: Metadata
  readonly frameToken: string
}

export type FinalFrameMessage = PageFrameMessageOf<typeof PAGE_FRAME_MESSAGE.final, DeliveredFrameMetadata>
export type NativeSourceFrameMessage = PageFrameMessageOf<typeof PAGE_FRAME_MESSAGE.nativeSource, NativeSourceFrameMetadata>

export interface FrameConsumedMessage {
  readonly type: typeof PAGE_FRAME_MESSAGE.consumed
  readonly frameToken: string
  readonly ok: boolean
  readonly message?: string
}
