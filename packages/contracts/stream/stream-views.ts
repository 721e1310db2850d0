import type { StreamStageMode } from '../project/project-document.ts'
import type { SceneTransition } from '../scene/scene-event.ts'
import type { MaterialPresentation } from '../scene/scene-source.ts'

/** One stage of the stream as its compositor gets it. */
export interface StreamStageRecord {
  readonly mode: StreamStageMode
  readonly mixId: string | null
  readonly materialId: string | null
  readonly presentation: MaterialPresentation | null
  readonly revision: number
  /** Null is a cut. */
  readonly transition: SceneTransition | null
}

export type StreamSurface = 'stream-preview' | 'stream-program'

/** One change of the stream's scene. Only the stages among `targets` are drawn anew. */
export interface StreamViewsChange {
  readonly revision: number
  readonly targets: readonly StreamSurface[]
  readonly preview: StreamStageRecord
  readonly live: StreamStageRecord
}
