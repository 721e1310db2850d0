import type { FrameProviderHandle, TextureInfo } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

export interface PaintedPage {
  /** Shows what the page painted last. */
  readonly handle: FrameProviderHandle
  setFrameRate(framesPerSecond: number): void
  close(): void
}

export interface SurfaceView {
  /** Pixels of the screen; 0 while nobody sees it. */
  readonly width: number
  readonly height: number
  /** Each picture in its own size instead. */
  readonly ownSize?: boolean
  /** `fit`, `scale`, `offsetX`, … as in a material's settings. */
  readonly transform?: Readonly<Record<string, unknown>>
  readonly framesPerSecond: number
}

export interface PageSurface {
  show(provider: FrameProviderHandle, view: SurfaceView): void
  /** Pictures painted so far. */
  painted(): number
  close(): void
}

export interface PageDelivery {
  /**
   * Answers the number under which the page finds the picture. The page keeps the last three. `half`: in half its width and height.
   * One picture at a time.
   */
  write(textureInfo: TextureInfo, topDown?: boolean, half?: boolean): Promise<number>
}

/** Pictures on their way into pages and out of them, through files that a page made in shared memory. */
export interface PageFrames {
  /**
   * `opaque`: the page lets nothing shine through. `steady`: the last picture comes again and again at that rate while nothing
   * changes; otherwise only now and then.
   */
  openPaintedPage(file: string, framesPerSecond: number, opaque: boolean, steady: boolean): PaintedPage
  /** `stirred` hears of every picture that comes after a rest. */
  openSurface(file: string, stirred?: () => void): PageSurface
  openDelivery(file: string): PageDelivery
}

/** Throws when the component is not there. */
export const loadPageFrames = () => loadComponent<PageFrames>('lyr_page_frames')
