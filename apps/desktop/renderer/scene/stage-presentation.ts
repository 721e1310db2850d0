import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { PicturePresentation } from './material-presentation-style.ts'

/** A prepared material as a page draws it. */
export interface StagePresentation
  extends
    MaterialPresentation,
    Pick<
      PicturePresentation,
      'surfaceId' | 'fit' | 'compositionWindowScale' | 'compositionWindowPanX' | 'compositionWindowPanY'
    > {
  /** Of a film, in seconds. */
  readonly position?: number
  readonly duration?: number
  readonly hasAudio?: boolean
}
