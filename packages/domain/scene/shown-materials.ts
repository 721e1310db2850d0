import { compositionLayers } from '#contracts/composition/composition-layers.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'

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
