import type { MaterialLibraryEvent, MaterialReadyEvent } from './material-event.ts'

/** Where pages find the picture itself. */
export const imageUrl = (materialId: string): string => `lyr-image://frame/${encodeURIComponent(materialId)}`

/** What the card of an image shows. */
export interface ImageCardFrame {
  readonly width: number
  readonly height: number
  readonly thumbnailUrl: string
  /** Of animated pictures only. */
  readonly motionThumbnailUrl?: string
}

export interface ImageReadyEvent extends MaterialReadyEvent<'image'> {
  readonly frame: ImageCardFrame
}

export type ImageEvent = ImageReadyEvent | MaterialLibraryEvent<'image'>
