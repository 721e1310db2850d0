import type { DomainEvent } from '../core/envelopes.ts'
import type { MaterialSurface } from '../presentation/material-surfaces.ts'
import type { Material } from '../project/project-document.ts'
import type { MaterialLibraryEvent, MaterialReadyEvent } from './material-event.ts'

/** How the sound of a file stands on a surface, in seconds. */
export interface AudioPlaybackState {
  readonly position: number
  /** 0 until the page has loaded the file. */
  readonly duration: number
  readonly playing: boolean
  readonly ended?: true
}

export interface AudioTransportEvent extends DomainEvent<
  'audio-material.playback.changed.v1' | 'audio-material.position.changed.v1'
> {
  readonly material: Material
  readonly surface: MaterialSurface
  readonly action?: 'restart' | 'play' | 'pause' | 'stop'
  /** The surface's player says where it is; nobody has moved it. */
  readonly purpose?: 'clock-observation'
  readonly state: AudioPlaybackState
}

export interface AudioSettingsEvent extends DomainEvent<'audio-material.settings.changed.v1'> {
  readonly material: Material
}

/** The show queue goes on at this. */
export interface AudioEndedEvent extends DomainEvent<'audio-material.playback.ended.v1'> {
  readonly materialId: string
  readonly surface: 'program'
}

export type AudioMaterialEvent =
  | MaterialReadyEvent<'audio-material'>
  | AudioTransportEvent
  | AudioSettingsEvent
  | AudioEndedEvent
  | MaterialLibraryEvent<'audio-material'>
