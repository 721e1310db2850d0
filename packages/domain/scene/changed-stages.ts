import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'

/**
 * The stages on which a scene event shows something else, or the same anew. Of the other one it only knows how its material
 * began, and that has gone on since.
 */
export function changedStages({ type, stages, surface }: DomainEvent): readonly DirectionStage[] {
  switch (type) {
    case 'scene.program.committed.v1':
      // One that only tells how a direction stands names none.
      return DIRECTION_STAGES.filter((stage) => !Array.isArray(stages) || stages.includes(stage))
    case 'scene.preview.changed.v1':
      return ['preview']
    case 'scene.surface.refreshed.v1':
      return DIRECTION_STAGES.filter((stage) => stage === surface)
    default:
      return []
  }
}
