import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'

export interface LookChange {
  readonly materialId: string
  readonly settings: Readonly<Record<string, unknown>>
}

/** What the core of a program paints, and all that has to live for it. */
export interface ProgramPicture {
  /** Where the pictures come from. */
  readonly provider: FrameProviderHandle
  /** How the core lays them on the canvas. */
  readonly transform: Readonly<Record<string, unknown>>
  /** The source was mixed at the program's own rate: each of its pictures is shown once. */
  readonly isEveryPictureShown?: boolean
  /** Calls back when the page that draws it has ended, at once if it has already. The last frame stays until `close`. */
  readonly whenLost?: (callback: () => void) => void
  /** Draws a changed look. Absent where the core does so by the transform. */
  readonly previewMaterial?: (change: LookChange) => Promise<boolean>
  /** Once. */
  close(): Promise<unknown>
}

/** For pictures that were drawn for this canvas. */
export const WHOLE_CANVAS = Object.freeze({ fit: 'stretch' })
