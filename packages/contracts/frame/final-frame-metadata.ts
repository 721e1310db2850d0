import type { AdditionalDirectionId } from '../output/directions.ts'
import type { StreamStageMode } from '../project/project-document.ts'
import type { PixelRectangle } from './frame-texture.ts'

/** What whoever orders a program picture says about it; it travels with every frame. */
export interface ProgramFrameOrigin {
  /** Zero for frames that warm something up. */
  readonly sceneRevision: number
  /** The open project's token, as the project coordinator gives it. */
  readonly projectSession?: unknown
  readonly directionId?: AdditionalDirectionId
  readonly streamMode?: StreamStageMode
  readonly assetToken?: string
}

/** Travels with every frame of a program compositor. */
export interface FinalFrameMetadata extends ProgramFrameOrigin {
  readonly kind: 'final-frame'
  /** Decimal text: which composition the frame shows. */
  readonly token: string
  readonly generation: number
  /** Microseconds, strictly rising per publisher. */
  readonly timestamp: number
  readonly frameSize: { readonly width: number; readonly height: number }
  /** The picture's place inside the texture, without the rows that carry the tag. */
  readonly visibleRect: PixelRectangle
  /** Missing means top-down. */
  readonly topDown?: boolean
  readonly materialId: string | null
  readonly overlayRevision: number
}

/** What is added on the way to a consumer. */
export interface DeliveredFrameMetadata extends FinalFrameMetadata {
  readonly frameSequence: number
  readonly sessionEpoch: number
  /** Deliveries to pages only. */
  readonly gpuDeliveryId?: string
  readonly consumerView?: string
}
