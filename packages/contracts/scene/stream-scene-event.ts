import type { DomainEvent } from '../core/envelopes.ts'
import type { StreamStageMode } from '../project/project-document.ts'
import type { SceneFault } from './scene-event.ts'
import type { MaterialPresentation } from './scene-source.ts'

/** What the stream's own two stages show. Only in mode "custom" is it a material of their own. */
export interface StreamSceneSnapshot {
  readonly previewMode: StreamStageMode
  readonly previewMaterialId: string | null
  readonly liveMode: StreamStageMode
  readonly liveMaterialId: string | null
}

/** A stored material that could not be shown again. */
export interface UnavailableStreamSource {
  readonly surface: 'stream-preview' | 'stream-program'
  readonly materialId: string
  readonly error: SceneFault
}

/** A change of the stream's stages. Without a list of surfaces it concerns both. */
export interface StreamStagesEvent extends DomainEvent<
  | 'stream.scene.preview.changed.v1'
  | 'stream.scene.live.committed.v1'
  | 'stream.scene.restored.v1'
  | 'stream.scene.surface.refreshed.v1'
> {
  readonly scene: StreamSceneSnapshot
  readonly surfaces?: readonly ('stream-preview' | 'stream-program')[]
  readonly previewPresentation?: MaterialPresentation | null
  /** The same, for older readers. */
  readonly presentation?: MaterialPresentation | null
  readonly livePresentation?: MaterialPresentation | null
  readonly unavailableSources?: readonly UnavailableStreamSource[]
  /** The former Live material, when it could not be brought back to Preview. */
  readonly unavailablePreviewMaterialId?: string
  readonly outgoingSourceError?: SceneFault
}

/** The stream's pictures of the studio program changed while a stage mirrors it; no stage did. */
export interface StreamMirrorEvent extends DomainEvent<'stream.scene.mirror.updated.v1'> {
  readonly scene: StreamSceneSnapshot
  readonly programMirror: { readonly revision: number; readonly presentation: MaterialPresentation | null }
}

export type StreamSceneEvent = StreamStagesEvent | StreamMirrorEvent
