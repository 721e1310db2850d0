import type { Failure } from '../core/coded-error.ts'
import type { DomainEvent } from '../core/envelopes.ts'
import type { MaterialLibraryEvent, MaterialReadyEvent } from '../material/material-event.ts'
import type { MaterialSurface } from '../presentation/material-surfaces.ts'
import type { Material } from '../project/project-document.ts'

/** The picture of a film's card. */
export interface VideoCardFrame {
  readonly url: string
  readonly width: number
  readonly height: number
  /** Seconds. */
  readonly duration: number
  readonly position?: 0
  readonly thumbnailState?: 'loading' | 'ready' | 'unavailable'
  readonly thumbnailUrl?: string
  readonly motionThumbnailUrl?: string
}

/** How a film stands on a surface. In seconds of what plays there: the file, or its footage forth and back. */
export interface VideoPlaybackState {
  readonly position: number
  readonly playing: boolean
  readonly ended?: boolean
  /** The whole file is shown, so that the operator can choose a range. */
  readonly trimPreview?: boolean
}

export interface ShownVideoPlayback extends VideoPlaybackState {
  readonly duration?: number
  /** In the file itself. */
  readonly sourcePosition?: number
}

export interface VideoReadyEvent extends MaterialReadyEvent<'video'> {
  readonly frame: VideoCardFrame
}

export interface VideoThumbnailEvent extends DomainEvent<'video.thumbnail.ready.v1' | 'video.thumbnail.unavailable.v1'> {
  readonly material: Material
  readonly frame: VideoCardFrame
}

export interface VideoSettingsEvent extends DomainEvent<'video.settings.changed.v1'> {
  readonly material: Material
  readonly frame: VideoCardFrame
}

/** Something newer took its place: answered, never published. */
export interface VideoSupersededAnswer extends DomainEvent<'video.settings.superseded.v1'> {
  readonly materialId: string
}

export interface VideoPlaybackEvent extends DomainEvent<'video.playback.changed.v1'> {
  readonly material: Material
  readonly surface: MaterialSurface
  readonly state: ShownVideoPlayback
  readonly command: string
}

export interface VideoPositionEvent extends DomainEvent<'video.position.changed.v1'> {
  readonly material: Material
  readonly surface: MaterialSurface
  readonly purpose: string
  readonly state: ShownVideoPlayback
}

export interface VideoEndedEvent extends DomainEvent<'video.playback.ended.v1'> {
  readonly materialId: string
  readonly surface: 'program'
}

export interface VideoRuntimeFailure extends DomainEvent<'video.runtime.failed.v1'> {
  readonly error: Failure
  /** Where a film has lost its decoder. */
  readonly materialId?: string
  readonly surface?: MaterialSurface
}

export type VideoEvent =
  | VideoReadyEvent
  | VideoThumbnailEvent
  | VideoSettingsEvent
  | VideoPlaybackEvent
  | VideoPositionEvent
  | VideoEndedEvent
  | VideoRuntimeFailure
  | MaterialLibraryEvent<'video'>
