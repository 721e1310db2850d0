import type { FrameProviderHandle, FrameTexture } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

/** One picture that can be shown. Whoever shows it keeps its pixels until he is done, also after the release. */
export interface Still {
  readonly handle: FrameProviderHandle
  release(): void
}

export interface OutputView {
  /** A provider that always shows this picture, stretched to the given size. */
  createStaticImageFrameProvider(png: Uint8Array, width: number, height: number): FrameProviderHandle
  /** The same from raw pixels that lie in a file: RGBA, row after row. Made in the background, and gone once released. */
  createStill(path: string, width: number, height: number): Promise<Still>
  /**
   * The newest picture of a provider, or, after a `lastGeneration`, the oldest kept one above it: reading again and again gives
   * every picture. Null when there is none. The caller releases what it gets.
   */
  acquireFrameProviderSharedTexture(handle: FrameProviderHandle, lastGeneration?: number): FrameTexture | null
  /** Whether the provider has shown a picture yet. */
  getFrameProviderIOSurfaceFrame(handle: FrameProviderHandle): { readonly ok: boolean }
}

/** Throws when the component is not there. */
export const loadOutputView = () => loadComponent<OutputView>('tq_mpv_output_view')
