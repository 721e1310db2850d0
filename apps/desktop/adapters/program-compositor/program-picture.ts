import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { ProgramLayer } from '#native/program-compositor/index.ts'

export interface LookChange {
  readonly materialId: string
  readonly settings: Readonly<Record<string, unknown>>
}

interface Picture {
  /** How the core lays it on the canvas. */
  readonly transform: Readonly<Record<string, unknown>>
  /** Calls back when the page that draws it has ended, at once if it has already. The last frame stays until `close`. */
  readonly whenLost?: (callback: () => void) => void
  /** Draws a changed look. Absent where the core does so by the transform. */
  readonly previewMaterial?: (change: LookChange) => Promise<boolean>
  /** Once. */
  close(): Promise<unknown>
}

export interface SinglePicture extends Picture {
  /** Where the pictures come from. */
  readonly provider: FrameProviderHandle
  /** The source was mixed at the program's own rate: each of its pictures is shown once. */
  readonly isEveryPictureShown?: boolean
  /** Its pictures wait so long for their sound. */
  readonly delayMs?: number
}

/** A composition that needs no page. */
export interface LayeredPicture extends Picture {
  /** For a program of this rate, the lowest first. */
  readonly layersAt: (frameRate: number) => readonly ProgramLayer[]
}

/** What the core of a program paints, and all that has to live for it. */
export type ProgramPicture = SinglePicture | LayeredPicture

/** For pictures that were drawn for this canvas. */
export const WHOLE_CANVAS = Object.freeze({ fit: 'stretch' })
