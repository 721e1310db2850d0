import type { DomainEvent } from '../core/envelopes.ts'
import type { MaterialSurface } from '../presentation/material-surfaces.ts'
import type { Material } from '../project/project-document.ts'
import type { ImageCardFrame } from './image-event.ts'
import type { MaterialLibraryEvent, MaterialReadyEvent } from './material-event.ts'

/** The picture that a folder shows on one surface. */
export interface ImageFolderFrame extends ImageCardFrame {
  /** From 1. */
  readonly index: number
  readonly count: number
  readonly name: string
  readonly url: string
}

/** What a surface shows and whether it goes on by itself. Without a frame the picture is not prepared. */
interface SurfaceEvent<Type extends string> extends DomainEvent<Type> {
  readonly material: Material
  readonly surface: MaterialSurface
  readonly playing: boolean
  readonly frame: ImageFolderFrame | undefined
}

export type ImageFolderItemEvent =
  | SurfaceEvent<'image-folder.item.changed.v1'>
  /** The operator searches: the picture is looked at, not turned to. */
  | SurfaceEvent<'image-folder.scrub.preview.v1'>

export type ImageFolderPlaybackEvent = SurfaceEvent<'image-folder.playback.changed.v1'>

export interface ImageFolderSettingsEvent extends DomainEvent<'image-folder.settings.changed.v1'> {
  readonly material: Material
}

export interface ImageFolderReadyEvent extends MaterialReadyEvent<'image-folder'> {
  readonly frame: ImageFolderFrame | undefined
  readonly playing: false
}

export type ImageFolderEvent =
  | ImageFolderReadyEvent
  | ImageFolderItemEvent
  | ImageFolderPlaybackEvent
  | ImageFolderSettingsEvent
  | MaterialLibraryEvent<'image-folder'>
