import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { HeldPicture } from './frame-distribution.ts'
import type { ReportError } from './safe-report.ts'

/** What a compositor knows of a composition; the rest of the metadata comes from the picture itself. */
export type CompositionMetadata = Omit<
  FinalFrameMetadata,
  'kind' | 'token' | 'generation' | 'timestamp' | 'frameSize' | 'visibleRect' | 'topDown'
>

export interface TaggedGpuFramePublisherOptions {
  /** Fails with the code "GPU_FRAME_TAG_INVALID" when the picture names no composition. */
  readonly reader: { readTag(surface: unknown, x: number, y: number): Promise<{ readonly token: string }> }
  readonly lookupComposition: (token: string) => CompositionMetadata | undefined
  /** Takes the frame over and answers true, or refuses it with false. It has to decide at once. */
  readonly onFrame: (frame: FrameTexture, metadata: FinalFrameMetadata) => boolean
  readonly onError?: ReportError
  readonly onValidatedTag?: (token: string) => void
  /** Rows below the picture that carry the tag. */
  readonly tagRows?: number
}

/** Finds out which composition a painted picture shows. */
export interface TaggedGpuFramePublisher {
  /** Takes the picture over in any case. False after the end. */
  submit(picture: HeldPicture): boolean
  whenIdle(): Promise<void>
  dispose(): Promise<void>
  diagnostics(): {
    readonly closed: boolean
    readonly reading: boolean
    readonly pending: boolean
    readonly received: number
    readonly delivered: number
    readonly coalesced: number
    readonly rejected: number
  }
}
