import type { FrameTexture, TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { Page } from '#platform/shell.ts'

/** A picture that its producer holds for whoever gets this record. */
export type HeldPicture = Pick<FrameTexture, 'textureInfo' | 'release'>

/** What every frame says of itself; each kind adds its own. */
export interface FrameMetadata {
  readonly kind: 'final-frame' | 'native-source-frame'
}

/** What is added to the metadata on the way to a consumer. */
export interface DeliveryMetadata {
  /** Rises by one with every committed frame. */
  readonly frameSequence: number
  readonly sessionEpoch: number
  /** Of deliveries to pages only. */
  readonly gpuDeliveryId?: string
}

/** A picture for a consumer in this process. It stays as it is until what `consume` answered has settled. */
export interface NativeFrame<Metadata extends FrameMetadata> {
  readonly textureInfo: TextureInfo
  readonly metadata: Metadata & DeliveryMetadata
}

export type ConsumeFrame<Metadata extends FrameMetadata> = (frame: NativeFrame<Metadata>) => unknown

/** A frame that is ready for the consumers and still unseen. */
export interface StagedFrame {
  /** Shows it to everybody. False when it was discarded meanwhile. */
  commit(): boolean
  discard(): void
}

export interface NativeConsumerOptions {
  /** Gets every frame in order, as far as its queue is long; otherwise the newest one whenever it is free. */
  readonly ordered?: boolean
}

export interface PageConsumerOptions<Metadata extends FrameMetadata> extends NativeConsumerOptions {
  /** Says the same frame in this consumer's own words. Gets a copy. */
  readonly projectMetadata?: (metadata: Metadata) => FrameMetadata
  /** The page shows it in less than half of its width. */
  readonly isSmall?: boolean
}

/** Ends a consumer. May be called twice. */
export type Detach = () => void

/** Hands the frames of one producer to many consumers without copying them, and gives each back exactly once. */
export interface SharedGpuFrameDistributor<Metadata extends FrameMetadata = FrameMetadata> {
  /** Takes the picture over in any case. Null when it can't be shown. */
  prepare(picture: HeldPicture, metadata: Metadata): StagedFrame | null
  /** Both steps at once. True when the frame is the current one now. */
  publish(picture: HeldPicture, metadata: Metadata): boolean
  /** A consumer already bound under this id is replaced; the new one gets the current frame at once. */
  attach(id: string, target: Page, options?: PageConsumerOptions<Metadata>): Detach
  attachNative(id: string, consume: ConsumeFrame<Metadata>, options?: NativeConsumerOptions): Detach
  /** Drops the current frame and every staged one. */
  reset(): void
  dispose(): void
  diagnostics(): {
    readonly closed: boolean
    readonly importedFrames: number
    readonly sessionEpoch: number
    readonly frameSequence: number
    readonly consumers: number
    readonly retainedFrames: number
    readonly orderedSkipped: number
    /** They get nothing more until they are bound again. */
    readonly failedConsumers: readonly string[]
    readonly inFlight: number
  }
}
