import { errorCode, failureOf } from '#contracts/core/coded-error.ts'
import { SCENE_SUPERSEDED, type SceneFault } from '#contracts/scene/scene-event.ts'

/** Somebody wanted the preparation to end: that says nothing about the source. */
const CANCELLATIONS = new Set([
  'SCENE_PROJECT_REPLACED',
  'CAPTURE_PROJECT_REPLACED',
  'MATERIAL_OPERATION_SUPERSEDED',
  'SCENE_CANDIDATE_STALE',
  SCENE_SUPERSEDED,
  'SCENE_DISPOSED',
  'OPERATION_DISPOSED',
  'OPERATION_CANCELLED',
  'PROJECT_RUNTIME_REPLACED',
  'PROJECT_BLOCK_RESTORE_TIMEOUT',
])

export function isCancelledSceneSource(error: unknown): boolean {
  return CANCELLATIONS.has(errorCode(error) ?? '') || (error as { name?: unknown } | null | undefined)?.name === 'AbortError'
}

/** Stands for a surface whose material could not be shown: the surface stays empty and says why. */
export interface UnavailableSceneSource {
  readonly materialId: null
  readonly presentation: null
  readonly unavailableMaterialId: string
  readonly sourceError: SceneFault
}

export function unavailableSceneSource(materialId: string, error: unknown): UnavailableSceneSource {
  const sourceError = failureOf(error, 'SCENE_SOURCE_NOT_READY')
  return Object.freeze({ materialId: null, presentation: null, unavailableMaterialId: materialId, sourceError })
}
