import { codedError } from '../core/coded-error.ts'
import { isOneOf } from '../core/shape.ts'
import { compositionLayers } from './composition-layers.ts'
import { compositionInvalid, type Composition } from './composition.ts'

/** What is asked of a material here. */
export interface LayerMaterial {
  readonly kind: string
  readonly composition?: Composition | undefined
}

const isLayerKind = isOneOf(['image', 'image-folder', 'pdf', 'presentation', 'video', 'capture', 'audio', 'composition'] as const)

export function canUseCompositionMaterial<Material extends LayerMaterial>(
  material: Material | null | undefined,
): material is Material {
  return isLayerKind(material?.kind)
}

/** Refuses a composition that shows what is missing or unfit, or that in the end shows itself. */
export function validateCompositionReferences(
  composition: Composition,
  materials: ReadonlyMap<string, LayerMaterial>,
  ownId?: string | null,
): void {
  for (const { materialId } of compositionLayers(composition)) {
    if (materialId === null) continue
    if (!canUseCompositionMaterial(materials.get(materialId)))
      throw compositionInvalid('Слой композиции ссылается на отсутствующий или неподходящий материал.')
    if (ownId && compositionReferencesMaterial(materialId, ownId, (id) => materials.get(id)))
      throw codedError('COMPOSITION_CYCLE', 'Композиции не могут ссылаться друг на друга по кругу.')
  }
}

/** Whether one material is the other or shows it through any number of compositions. */
export function compositionReferencesMaterial(
  startId: string,
  targetId: string,
  lookup: (materialId: string) => LayerMaterial | null | undefined,
): boolean {
  const visited = new Set<string>()
  const open = [startId]
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (id === targetId) return true
    if (visited.has(id)) continue
    visited.add(id)
    const material = lookup(id)
    if (material?.kind !== 'composition' || !material.composition) continue
    const { backgroundId, windows, frameId } = material.composition
    for (const shownId of [backgroundId, ...windows.map(({ materialId }) => materialId), frameId])
      if (shownId !== null) open.push(shownId)
  }
  return false
}
