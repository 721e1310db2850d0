import type { ResourceLease } from '../core/envelopes.ts'
import type { MaterialSurface } from '../presentation/material-surfaces.ts'
import type { PresentationFitMode, PresentationSurfaceId } from '../presentation/presentation-surface.ts'
import type { CompositionLayerRequest, CompositionPresentationLayer } from '../composition/composition-presentation.ts'
import type { QueueVideoLoop } from './scene-command.ts'

/** A running show queue's loop as the video on Program plays it. */
export interface PlayedQueueVideoLoop extends QueueVideoLoop {
  readonly [field: string]: unknown
}

/**
 * What the owner of a material made to be shown: plain data that travels to every page and compositor. The fields named
 * here are those that others than the owner read; owners extend the record with their own.
 */
export interface MaterialPresentation {
  readonly kind: string
  /** What a page can draw. Absent or empty for live pictures and for compositions. */
  readonly url?: string
  readonly width?: number
  readonly height?: number
  readonly playing?: boolean
  readonly settings?: Readonly<Record<string, unknown>>
  /** A live picture: a capture or a slide show. */
  readonly captureId?: string
  /** Of a capture that has sound. */
  readonly audioSourceToken?: string | null
  /** A native video decoder. */
  readonly nativeSourceId?: string
  readonly queueVideoLoop?: PlayedQueueVideoLoop | null
  /** Of a composition, the lowest first. */
  readonly layers?: readonly CompositionPresentationLayer[]
}

/** How a material service is asked for a source. */
export interface SceneSourceRequest {
  /** Where the material comes to stand. */
  readonly surface?: MaterialSurface
  /** Where it stands now: page, slide and playback time are taken from there. */
  readonly sourceSurface?: MaterialSurface
  readonly signal?: AbortSignal
  /** Absent keeps what runs; null ends it. */
  readonly queueVideoLoop?: QueueVideoLoop | null
  readonly programVideoClock?: unknown
  /** Set when the material is wanted as a layer of a composition. */
  readonly compositionLayer?: CompositionLayerRequest
}

/** A material made ready for one surface. Its lease is released when the surface shows something else. */
export interface SceneSource<Presentation extends MaterialPresentation = MaterialPresentation> {
  readonly materialId: string
  readonly kind?: string
  readonly presentation: Presentation
  readonly resourceLease?: ResourceLease
  readonly frameProvider?: unknown
}

/** What one surface shows. */
export type ScenePresentation<Presentation extends MaterialPresentation = MaterialPresentation> = Presentation & {
  readonly materialId: string
  readonly surfaceId: PresentationSurfaceId
  readonly settings: Readonly<Record<string, unknown>>
  readonly fit: PresentationFitMode
  readonly clip: true
}

/** Only the surfaces that change are present; null empties one. */
export type PresentationChanges = { readonly [Surface in MaterialSurface]?: ScenePresentation | null }
