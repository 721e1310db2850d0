import type { Material, ProjectDocument } from '../project/project-document.ts'

export interface CaptureCardFrame {
  readonly thumbnailUrl: string
  readonly width: number
  readonly height: number
}

/** What is told of the live sources in the open project. */
export type CaptureEvent =
  | {
      readonly type: 'capture.ready.v1'
      readonly material: Material
      readonly project: ProjectDocument
      readonly frame: CaptureCardFrame
      /** It was in the project already. */
      readonly reconnect?: true
    }
  | { readonly type: 'capture.removed.v1'; readonly materialId: string }
  | {
      readonly type: 'capture.settings.changed.v1'
      readonly material: Material
      readonly project: ProjectDocument
      readonly patch: Readonly<Record<string, unknown>>
    }
  /** A window comes on air, with the sound of its program if that was found. */
  | { readonly type: 'capture.program.looked-up.v1'; readonly materialId: string; readonly isFound: boolean }
  | { readonly type: 'capture.library.reset.v1' }

export type CaptureReadyEvent = Extract<CaptureEvent, { type: 'capture.ready.v1' }>
