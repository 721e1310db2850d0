import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

/** A window by the number that the screen gives it, or with none a part of the screen in its pixels. */
export interface CapturedPlace {
  readonly window?: number
  readonly x?: number
  readonly y?: number
  /** Of a window its middle; all of it when absent. */
  readonly width?: number
  readonly height?: number
  /** Rows that are left out at a window's top. */
  readonly cropTop?: number
  /** Width by height of what a window shows between black borders. */
  readonly aspect?: number
}

/** Follows a place until it is closed. The last picture stays when the window is minimised or gone. */
export interface Grabber {
  readonly handle: FrameProviderHandle
  setFrameRate(framesPerSecond: number): void
  move(place: CapturedPlace): void
  /** `failure` says why no more pictures will come. */
  status(): { readonly frames: number; readonly failure?: string }
  close(): void
}

export interface ScreenCaptureComponent {
  openGrabber(display: string, place: CapturedPlace, framesPerSecond: number): Grabber
  /** A PNG file at most that wide; null when the place has no picture now. */
  readThumbnail(display: string, place: CapturedPlace, width: number): Promise<Uint8Array | null>
}

/** Throws when the component is not there. */
export const loadScreenCapture = () => loadComponent<ScreenCaptureComponent>('tq_pptx_capture')
