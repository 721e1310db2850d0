import type { DomainEvent } from '../core/envelopes.ts'
import type { Material, ProjectDocument } from '../project/project-document.ts'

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

export interface ImageReadyEvent extends DomainEvent<'image.ready.v1'> {
  readonly material: Material
  /** Left out where all materials are told at once: a thousand copies of a large project would be too much. */
  readonly project?: ProjectDocument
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
