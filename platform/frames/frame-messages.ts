import type { Rectangle } from '../shell.ts'

/** What pages and the main process say to each other about pictures. The pictures themselves never come this way. */
export const FrameChannel = {
  /** Page: a file for pictures is there, see `FileNotice`. */
  File: 'frames:file',
  /** Main process: at most so many pictures a second are wanted of a painted page. */
  PaintRate: 'frames:paint-rate',
  /** Page, once it can show surfaces; with it whether this browser can paint hidden pages. */
  SurfacesWanted: 'frames:surfaces-wanted',
  /** Main process: see `SurfaceOrder`. Page: see `SurfaceSize`. */
  Surface: 'frames:surface',
  SurfaceRemoved: 'frames:surface-removed',
  /** Main process, with the name of a surface: it shows a new picture after a rest. */
  SurfaceStirred: 'frames:surface-stirred',
  /** Main process: see `TextureNotice`. Page: it has taken the picture, and is so many pixels of the screen wide. */
  Texture: 'frames:texture',
  /** Page, as a request with the name of a file for pictures: what the main process has chosen shall be captured. */
  Capture: 'frames:capture',
  /** Either side, with that name: the capture is over. */
  CaptureEnded: 'frames:capture-ended',
  /** Page: see `VideoNotice`. Main process: see `VideoWish`. */
  Video: 'frames:video',
} as const

/** A page lets native code have one of its videos. */
export interface VideoNotice {
  readonly name: string
  /** The video shows what this capture brings: its pictures need not come back. */
  readonly capture?: string
  readonly ended?: boolean
}

export interface VideoWish {
  readonly name: string
  /** Whether anybody wants its pictures now. */
  readonly wanted: boolean
}

export interface FileNotice {
  /** What stands in the file. */
  readonly mark: string
  /** What the file is for: one of the two below, or the surface of that name. */
  readonly road: string
}

/** All that a hidden page paints. */
export const PAINTING = 'painting'
/** Single pictures for a page. */
export const TEXTURES = 'textures'

/** How a hidden page is painted. */
export interface PaintingWish {
  readonly width: number
  readonly height: number
  readonly transparent: boolean
  readonly frameRate: number
  readonly steady: boolean
}

export interface SurfaceOrder {
  readonly id: string
  /** Lengths of the page. */
  readonly bounds: Rectangle
  readonly visible: boolean
  /** Where the page shows through, counted from the surface's corner. */
  readonly occlusions: readonly Rectangle[]
}

/** Pixels of the screen under a surface. */
export interface SurfaceSize {
  readonly id: string
  readonly width: number
  readonly height: number
}

export interface TextureNotice {
  readonly number: number
  readonly width: number
  readonly height: number
  readonly visibleRect?: Rectangle
  /** Width, height and place are half of what the metadata says. */
  readonly isHalf: boolean
  /** Microseconds. */
  readonly timestamp: number
  readonly metadata: unknown
}

/** Where something lies in a picture of half the width and height. */
export const halfOf = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: x >> 1,
  y: y >> 1,
  width: width >> 1,
  height: height >> 1,
})
