import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { PreparedProgram, ProgramCompositor } from '#contracts/scene/program-compositor.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import type { Page } from '#platform/shell.ts'
import type { ConsumeFrame, Detach, PageConsumerOptions } from '../frame/frame-distribution.ts'

export type CompositorFrameRate = 30 | 60

/** Makes program pictures in a hidden page. */
export interface PageCompositor extends ProgramCompositor {
  /** Resolves when the page's process has ended. Nothing will come from this compositor any more: make a new one. */
  readonly lost: Promise<void>
  /** All steps of a take at once. */
  commit<Result = undefined>(
    prepared: PreparedProgram,
    options?: { readonly transition?: SceneTransition; readonly commitState?: () => Result },
  ): Promise<{ readonly token: string; readonly result: Result }>
  /** Loads what overlays show before they are shown. */
  prewarmOverlays(layers: readonly OverlayLayer[]): Promise<boolean>
  /** Changes the look of the shown material without a take. False when another one is shown. */
  previewMaterial(change: { readonly materialId: string; readonly settings: Readonly<Record<string, unknown>> }): Promise<boolean>
  attach(consumerId: string, target: Page, options?: PageConsumerOptions<FinalFrameMetadata>): Detach
  /** The newest frame whenever the consumer is free. */
  attachNative(consumerId: string, consume: ConsumeFrame<FinalFrameMetadata>): Detach
  /** Binds the consumers again that had failed. */
  resumeConsumers(): void
  setFrameRate(framesPerSecond: number): CompositorFrameRate
}
