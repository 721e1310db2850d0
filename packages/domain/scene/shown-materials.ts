import { compositionLayers } from '#contracts/composition/composition-layers.ts'
import { DIRECTION_STAGES, directionSurface, MAIN_DIRECTION_ID } from '#contracts/output/directions.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { STREAM_SURFACES, streamStagesOf } from '../stream/stream-stages.ts'

/** All that some scene of the project shows, also inside compositions. */
export function shownMaterials({ workspace }: ProjectDocument): ReadonlySet<string> {
  const { scene, directionScenes = {}, streamScene, materials } = workspace
  const stages = [scene, ...Object.values(directionScenes)].flatMap((stage) => [stage.programMaterialId, stage.previewMaterialId])
  const shown = new Set(
    [...stages, streamScene.liveMaterialId, streamScene.previewMaterialId].filter((id) => typeof id === 'string'),
  )
  const compositions = new Map(materials.map(({ id, composition }) => [id, composition]))
  // The walk also reaches what it adds.
  for (const id of shown) {
    const composition = compositions.get(id)
    for (const { materialId } of composition ? compositionLayers(composition) : []) if (materialId) shown.add(materialId)
  }
  return shown
}

/** Where the material itself stands; a composition that holds it doesn't count. */
export function surfacesShowing({ workspace }: ProjectDocument, materialId: string): readonly MaterialSurface[] {
  const { scene, directionScenes, streamScene } = workspace
  const ofStream = streamStagesOf(streamScene)
  return [
    ...Object.entries({ [MAIN_DIRECTION_ID]: scene, ...directionScenes }).flatMap(([id, stored]) =>
      DIRECTION_STAGES.filter((stage) => stored[`${stage}MaterialId`] === materialId).map((stage) => directionSurface(id, stage)),
    ),
    ...STREAM_SURFACES.filter((surface) => ofStream[surface].materialId === materialId),
  ]
}
