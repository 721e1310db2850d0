import type { DomainEvent } from '../core/envelopes.ts'
import type { MaterialLibraryEvent, MaterialReadyEvent } from '../material/material-event.ts'
import type { Material } from '../project/project-document.ts'
import type { MaterialSurface } from './material-surfaces.ts'

/** One slide as the pages show it. */
export interface PptxFrameView {
  /** Of a live show the picture of its screen when it was prepared; may be empty. */
  readonly thumbnailUrl: string
  /** Empty for a live show: its pictures are captured. */
  readonly url: string
  /** From 1. */
  readonly slide: number
  readonly slideCount: number
  readonly width: number
  readonly height: number
}

export interface PptxReadyEvent extends MaterialReadyEvent<'pptx'> {
  readonly frame: PptxFrameView
  /** It waits for the operator to prepare it. */
  readonly deferred?: true
}

/** `scrub.preview`: a slide is only looked at while the operator searches. */
export interface PptxSlideEvent extends DomainEvent<
  'pptx.slide.changed.v1' | 'pptx.scrub.preview.v1' | 'pptx.playback.changed.v1'
> {
  readonly material: Material
  readonly surface: MaterialSurface
  readonly playing: boolean
  readonly frame: PptxFrameView
}

export interface PptxSettingsEvent extends DomainEvent<'pptx.settings.changed.v1'> {
  readonly material: Material
}

export interface PptxOpenedEvent extends DomainEvent<'pptx.opened.v1'> {
  readonly material: Material
  readonly frame: PptxFrameView
}

/** `required`: the operator decides whether a protected slide show is opened for reading only. */
export interface PptxMaterialEvent extends DomainEvent<
  | 'pptx.readonly.required.v1'
  | 'pptx.readonly.confirmed.v1'
  | 'pptx.readonly.declined.v1'
  | 'pptx.control.entered.v1'
  | 'pptx.closed.v1'
> {
  readonly materialId: string
  readonly material: Material
}

/** Its file was saved anew, and whoever chose it gets the former slides: an audience sees them. */
export interface PptxOutdatedEvent extends DomainEvent<'pptx.outdated.v1'> {
  readonly material: Material
}

export type PresentationEvent =
  | PptxReadyEvent
  | PptxSlideEvent
  | PptxSettingsEvent
  | PptxOpenedEvent
  | PptxMaterialEvent
  | PptxOutdatedEvent
  | MaterialLibraryEvent<'pptx'>
