import type { Failure } from '../core/coded-error.ts'
import type { DomainEvent } from '../core/envelopes.ts'
import type { Material, ProjectDocument } from '../project/project-document.ts'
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

export interface PptxReadyEvent extends DomainEvent<'pptx.ready.v1'> {
  readonly material: Material
  readonly project: ProjectDocument
  readonly frame: PptxFrameView
  /** It waits for the operator to prepare it. */
  readonly deferred?: true
  readonly prepared?: true
  /** It was there before: another project was opened, or it came back. */
  readonly reconnect?: true
}

export interface PptxPreparingEvent extends DomainEvent<'pptx.preparing.v1'> {
  readonly materialId: string
  readonly location?: string
  readonly material?: Material
}

export interface PptxFailedEvent extends DomainEvent<'pptx.failed.v1'> {
  readonly materialId: string
  readonly error: Failure
  readonly surface?: MaterialSurface
}

export interface PptxSlideEvent extends DomainEvent<'pptx.slide.changed.v1' | 'pptx.playback.changed.v1'> {
  readonly material: Material
  readonly surface: MaterialSurface
  readonly playing: boolean
  readonly frame: PptxFrameView
}

export interface PptxSettingsEvent extends DomainEvent<'pptx.settings.changed.v1'> {
  readonly material: Material
  readonly project: ProjectDocument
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

export interface PptxRemovedEvent extends DomainEvent<'pptx.removed.v1'> {
  readonly materialId: string
}

export type PresentationEvent =
  | PptxReadyEvent
  | PptxPreparingEvent
  | PptxFailedEvent
  | PptxSlideEvent
  | PptxSettingsEvent
  | PptxOpenedEvent
  | PptxMaterialEvent
  | PptxRemovedEvent
  | DomainEvent<'pptx.library.reset.v1'>
