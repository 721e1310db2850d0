import type { CompositionLayerRequest } from '../composition/composition-presentation.ts'
import type { ResourceLease } from '../core/envelopes.ts'
import type { MaterialSurface } from '../presentation/material-surfaces.ts'
import type { Material } from '../project/project-document.ts'

export const CAPTURE_PREPARATION = 'lyr2:capture:preparation'
export const CAPTURE_PREPARED = 'lyr2:capture:prepared'

/** Where a capture is wanted; for an overlay, or for nothing but a new mode of its camera. */
export type CaptureSurface = MaterialSurface | 'overlay' | 'capture-mode'

/** Main process to the operator's page. */
export type CapturePreparationRequest =
  | {
      readonly type: 'prepare'
      readonly token: string
      readonly material: Material
      readonly surface: CaptureSurface
      readonly compositionLayer?: CompositionLayerRequest
    }
  | { readonly type: 'release'; readonly token: string }

/** What the page says of the sound that it has made ready. */
export interface PreparedCaptureSound {
  readonly audioReady?: true
  readonly audioSourceToken?: string
}

/** The page's answers. */
export type CapturePreparationAnswer =
  | ({
      readonly token: string
      readonly ok: true
      readonly ready: true
      readonly width: number
      readonly height: number
      readonly captureId: string
      readonly frameSourceId: string
    } & PreparedCaptureSound)
  | { readonly token: string; readonly ok: false; readonly code: string; readonly message: string }
  | { readonly token: string; readonly type: 'source-ended' | 'source-recovered' }

/** A live source that delivers pictures. */
export interface CapturePreparation {
  readonly width: number
  readonly height: number
  readonly captureId: string
  readonly audioSourceToken: string | null
  /** Of the sound of another program, for a layer of a composition. */
  readonly processAudioToken?: string
  /** Of such a sound that is only listened to. */
  readonly audioObservationId?: string
  /** Under this name the page has the pictures. */
  readonly frameSourceId: string | null
  readonly resourceLease: ResourceLease
}

const FRAME_SOURCE = /^renderer-capture:[A-Za-z\d-]+$/

export const isFrameSourceId = (value: unknown): value is string => typeof value === 'string' && FRAME_SOURCE.test(value)
