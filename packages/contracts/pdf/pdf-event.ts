import type { Failure } from '../core/coded-error.ts'
import type { DomainEvent } from '../core/envelopes.ts'
import type { MaterialLibraryEvent, MaterialReadyEvent } from '../material/material-event.ts'
import type { MaterialSurface } from '../presentation/material-surfaces.ts'
import type { Material } from '../project/project-document.ts'

/** A drawn page. */
export interface PdfFrame {
  /** From 1. */
  readonly page: number
  readonly pageCount: number
  readonly width: number
  readonly height: number
  readonly url: string
}

export interface PdfReadyEvent extends MaterialReadyEvent<'pdf'> {
  readonly frame: PdfFrame | undefined
  readonly playing: false
}

export interface PdfPageEvent extends DomainEvent<'pdf.page.changed.v1' | 'pdf.scrub.preview.v1' | 'pdf.playback.changed.v1'> {
  readonly material: Material
  readonly surface: MaterialSurface
  readonly playing: boolean
  readonly frame: PdfFrame | undefined
}

export interface PdfSettingsEvent extends DomainEvent<'pdf.settings.changed.v1'> {
  readonly material: Material
}

/** Something that draws documents has failed; it comes back by itself. */
export interface PdfRuntimeFailure extends DomainEvent<'pdf.runtime.failed.v1'> {
  readonly error: Failure
  readonly location?: string
}

export type PdfEvent = PdfReadyEvent | PdfPageEvent | PdfSettingsEvent | PdfRuntimeFailure | MaterialLibraryEvent<'pdf'>
