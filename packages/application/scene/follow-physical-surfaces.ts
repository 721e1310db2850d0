import { directionSurface, type DirectionId } from '#contracts/output/directions.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { changedStages } from '#domain/scene/changed-stages.ts'
import type { DirectionPresentations } from './direction-scene-router.ts'

/** A material service that keeps something for every surface. */
export interface PhysicalSurfaceOwner {
  /** Of a material that is only shown anew, its owner may know better than the picture where it stands by now. */
  commitPhysicalSurface(
    surface: MaterialSurface,
    materialId: string | null,
    presentation: ScenePresentation | null,
    isShownAnew: boolean,
  ): unknown
  releasePhysicalSurface(surface: MaterialSurface, materialId: string, presentation: ScenePresentation): unknown
}

const isRefresh = (event: SceneEvent): boolean =>
  event.type === 'scene.surface.refreshed.v1' ||
  (event.type === 'scene.program.committed.v1' && event.refreshedMaterialId !== undefined)

/** Tells a material service what the physical directions show, and first what they no longer do. */
export function followPhysicalSurfaces(owner: PhysicalSurfaceOwner) {
  const shownBefore = new Map<MaterialSurface, ScenePresentation | null>()

  return (directionId: DirectionId, event: SceneEvent, shown: DirectionPresentations): void => {
    for (const stage of changedStages(event)) {
      const surface = directionSurface(directionId, stage)
      const before = shownBefore.get(surface)
      const now = shown[stage]
      shownBefore.set(surface, now)
      const stays = before?.materialId === now?.materialId
      if (before && !stays) owner.releasePhysicalSurface(surface, before.materialId, before)
      owner.commitPhysicalSurface(surface, now?.materialId ?? null, now, stays && isRefresh(event))
    }
  }
}
