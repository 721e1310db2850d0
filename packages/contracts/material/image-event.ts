import type { DomainEvent } from '../core/envelopes.ts'
import type { Material } from '../project/project-document.ts'

/** What the card of an image shows. */
export interface ImageCardFrame {
  readonly width: number
  readonly height: number
  readonly thumbnailUrl: string
  /** Of animated pictures only. */
  readonly motionThumbnailUrl?: string
}

export interface MaterialFailure {
  readonly code: string
  readonly message: string
}

/** Without the project, which is told apart: a copy of it for each of a thousand pictures would be too much. */
export interface ImageReadyEvent extends DomainEvent<'image.ready.v1'> {
  readonly material: Material
  readonly frame: ImageCardFrame
}

export interface ImageRemovedEvent extends DomainEvent<'image.removed.v1'> {
  readonly materialId: string
}

interface ImagePreparingEvent extends DomainEvent<'image.preparing.v1'> {
  readonly materialId: string
  readonly location: string
}

interface ImageFailedEvent extends DomainEvent<'image.failed.v1'> {
  readonly materialId: string
  readonly error: MaterialFailure
}

export type ImageEvent =
  ImagePreparingEvent | ImageReadyEvent | ImageFailedEvent | ImageRemovedEvent | DomainEvent<'image.library.reset.v1'>
