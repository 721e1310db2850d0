import type { FrameProviderHandle, FrameTexture } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

/** One picture that can be shown. Whoever shows it keeps its pixels until he is done, also after the release. */
export interface Still {
  readonly handle: FrameProviderHandle
  release(): void
}

/**
 * What a still is made of. Raw pixels are RGBA, row after row, alpha not multiplied in: bytes, or a file that holds them.
 * A PNG is stretched to the size.
 */
export type StillPixels = { readonly width: number; readonly height: number } & (
  { readonly pixels: Uint8Array } | { readonly path: string } | { readonly png: Uint8Array }
)

export interface OutputView {
  /** A provider that always shows this picture, stretched to the given size. */
  createStaticImageFrameProvider(png: Uint8Array, width: number, height: number): FrameProviderHandle
  /** The same made in the background, and gone once released. */
  createStill(picture: StillPixels): Promise<Still>
  /**
   * The newest picture of a provider, or, after a `lastGeneration`, the oldest kept one above it: reading again and again gives
   * every picture. Null when there is none. The caller releases what it gets.
   */
  acquireFrameProviderSharedTexture(handle: FrameProviderHandle, lastGeneration?: number): FrameTexture | null
  /** The picture that was on air at a time: the newest one stamped then or earlier (microseconds of the media clock). */
  acquireFrameProviderSharedTextureAt(handle: FrameProviderHandle, time: number): FrameTexture | null
  /** Whether the provider has shown a picture yet. */
  getFrameProviderIOSurfaceFrame(handle: FrameProviderHandle): { readonly ok: boolean }
}

/** Throws when the component is not there. */
export const loadOutputView = () => loadComponent<OutputView>('tq_mpv_output_view')
