import type { AdditionalDirectionId } from '../output/directions.ts'
import type { StreamStageMode } from '../project/project-document.ts'
import type { StreamSceneSnapshot } from '../scene/stream-scene-event.ts'
import type { MaterialPresentation } from '../scene/scene-source.ts'

/** What the stream's two stages show. The revision rises with every change, also from one project to the next. */
export interface StreamSceneState extends StreamSceneSnapshot {
  readonly revision: number
  /** Only while the stage is in mode "mix". */
  readonly previewMixId?: AdditionalDirectionId | null
  readonly liveMixId?: AdditionalDirectionId | null
}

/** What the outputs that encode the Live stage read when they start. */
export interface StreamSceneOutput {
  readonly revision: number
  /** Of the main program that is mirrored; 0 before there was one. */
  readonly programRevision: number
  readonly previewMode: StreamStageMode
  readonly liveMode: StreamStageMode
  readonly previewPresentation: MaterialPresentation | null
  readonly livePresentation: MaterialPresentation | null
}
