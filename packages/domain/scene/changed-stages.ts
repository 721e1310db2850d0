import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'

/** An event that names one of these changes only the stages on which such a material stands, or stood until now. */
const CAUSES = ['refreshedMaterialId', 'recoveredMaterialId', 'removedMaterialIds', 'clearedMaterialIds']

/**
 * The stages on which a scene event shows something else, or the same anew. Of the other one it only knows how its material
 * began, and that has gone on since.
 */
export function changedStages(event: DomainEvent): readonly DirectionStage[] {
  const { type, surface, scene } = event
  switch (type) {
    case 'scene.program.committed.v1': {
      const cause = CAUSES.find((name) => event[name] !== undefined)
      const isChanged = (materialId: unknown) => cause === undefined || materialId === null || materialId === event[cause]
      return DIRECTION_STAGES.filter((stage) => isChanged(ownField(scene, `${stage}MaterialId`)))
    }
    case 'scene.preview.changed.v1':
      return ['preview']
    case 'scene.surface.refreshed.v1':
      return DIRECTION_STAGES.filter((stage) => stage === surface)
    default:
      return []
  }
}
