import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameProviderHandle, FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { ProgramCompositor } from '#contracts/scene/program-compositor.ts'
import type { Page } from '#platform/shell.ts'
import type { ConsumeFrame, Detach, NativeConsumerOptions, PageConsumerOptions } from '../frame/frame-distribution.ts'
import type { ProgramCover } from './program-overlays.ts'

export interface PictureSize {
  readonly width: number
  readonly height: number
}

/** The program picture of a direction and everybody who wants to see it. */
export interface DirectionProgram extends ProgramCompositor {
  /** What is on air, for as long as the program lives. Whoever binds it needs no frame of ours. */
  readonly frameProvider: FrameProviderHandle
  attach(consumerId: string, target: Page, options?: PageConsumerOptions<FinalFrameMetadata>): Detach
  attachNative(consumerId: string, consume: ConsumeFrame<FinalFrameMetadata>, options?: NativeConsumerOptions): Detach
  /** Tells of every new scene once, without its pixels. */
  attachNative(
    consumerId: string,
    consume: (notice: { readonly metadata: FinalFrameMetadata }) => unknown,
    options: { readonly metadataOnly: true },
  ): Detach
  resumeConsumers(): void
  sampleCommittedFrame(): { readonly frame: FrameTexture; readonly metadata: FinalFrameMetadata } | null
  setFrameRate(framesPerSecond: number): number
  /** Another picture size without a gap on air. `beforeCommit` runs last and may still refuse. */
  resize(size: PictureSize, beforeCommit?: () => Promise<unknown>): Promise<unknown>
  /** Null takes it away. */
  setCover(cover: ProgramCover): Promise<unknown>
  /** Loads what overlays show before they are shown. */
  prewarmOverlays(layers: readonly OverlayLayer[]): Promise<boolean>
  /** Shows a material's changed look before it is stored. */
  previewMaterial(change: { readonly materialId: string; readonly settings: Readonly<Record<string, unknown>> }): Promise<boolean>
}
