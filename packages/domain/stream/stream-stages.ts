import { isOneOf } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import { isAdditionalDirection, type AdditionalDirectionId } from '#contracts/output/directions.ts'
import { STREAM_STAGE_MODES, type StreamScene, type StreamStageMode } from '#contracts/project/project-document.ts'
import type { StreamSceneState } from '#contracts/stream/stream-scene-state.ts'
import type { StreamSurface } from '#contracts/stream/stream-views.ts'

/** What one stage of the stream shows. */
export interface StreamStage {
  readonly mode: StreamStageMode
  /** Only in mode "custom". */
  readonly materialId: string | null
  /** Present in mode "mix" only; null when that direction is unknown. */
  readonly mixId?: AdditionalDirectionId | null
}

export type StreamStages = Readonly<Record<StreamSurface, StreamStage>>

export const STREAM_SURFACES: readonly StreamSurface[] = Object.freeze(['stream-preview', 'stream-program'])

const isMode = isOneOf(STREAM_STAGE_MODES)

/** Takes from a wish or a stored scene only what its mode has use for. */
export function streamStage(mode: unknown, materialId: unknown, mixId: unknown, otherwise: StreamStageMode): StreamStage {
  const own = isMode(mode) ? mode : otherwise
  return Object.freeze({
    mode: own,
    materialId: own === 'custom' ? toText(materialId) || null : null,
    ...(own === 'mix' && { mixId: isAdditionalDirection(mixId) ? mixId : null }),
  })
}

export function streamStagesOf(scene: Partial<StreamScene>): StreamStages {
  return {
    'stream-preview': streamStage(scene.previewMode, scene.previewMaterialId, scene.previewMixId, 'custom'),
    'stream-program': streamStage(scene.liveMode, scene.liveMaterialId, scene.liveMixId, 'mirror'),
  }
}

export function streamSceneOf({
  'stream-preview': preview,
  'stream-program': live,
}: StreamStages): Omit<StreamSceneState, 'revision'> {
  return {
    previewMode: preview.mode,
    previewMaterialId: preview.materialId,
    ...('mixId' in preview && { previewMixId: preview.mixId }),
    liveMode: live.mode,
    liveMaterialId: live.materialId,
    ...('mixId' in live && { liveMixId: live.mixId }),
  }
}

/** The stages as a project keeps them, beside what else it keeps of the stream. */
export function withStreamStages(stored: StreamScene, stages: StreamStages): StreamScene {
  const { previewMixId: _preview, liveMixId: _live, ...others } = stored
  return { ...others, ...streamSceneOf(stages) }
}
