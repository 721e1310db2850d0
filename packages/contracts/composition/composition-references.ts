import { codedError } from '../core/coded-error.ts'
import { isOneOf } from '../core/shape.ts'
import { compositionLayers } from './composition-layers.ts'
import { compositionInvalid, type Composition } from './composition.ts'

/** What is asked of a material here. */
export interface LayerMaterial {
  readonly kind: string
  readonly composition?: Composition | undefined
}

type Lookup = (materialId: string) => LayerMaterial | null | undefined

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
  const showsItself = ownId ? searchFor(ownId, (id) => materials.get(id)) : () => false
  validateLayers(composition, materials, showsItself)
}

/**
 * The same for every composition of a project. Each layer is looked at once, however deep compositions are nested: a file
 * made to be slow must not hold up the studio.
 */
export function validateAllCompositionReferences(materials: ReadonlyMap<string, LayerMaterial>): void {
  const compositions = [...materials].filter(([, { kind }]) => kind === 'composition')
  const circles = findCircles(
    compositions.map(([id]) => id),
    (id) => shownBy(materials.get(id)),
  )
  for (const [ownId, { composition }] of compositions)
    if (composition) validateLayers(composition, materials, (id) => circles.get(id) === circles.get(ownId))
}

/** Whether one material is the other or shows it through any number of compositions. */
export function compositionReferencesMaterial(startId: string, targetId: string, lookup: Lookup): boolean {
  return searchFor(targetId, lookup)(startId)
}

function validateLayers(
  composition: Composition,
  materials: ReadonlyMap<string, LayerMaterial>,
  showsItself: (materialId: string) => boolean,
): void {
  for (const { materialId } of compositionLayers(composition)) {
    if (materialId === null) continue
    if (!canUseCompositionMaterial(materials.get(materialId)))
      throw compositionInvalid('Слой композиции ссылается на отсутствующий или неподходящий материал.')
    if (showsItself(materialId)) throw codedError('COMPOSITION_CYCLE', 'Композиции не могут ссылаться друг на друга по кругу.')
  }
}

function shownBy(material: LayerMaterial | null | undefined): string[] {
  if (material?.kind !== 'composition' || !material.composition) return []
  const { backgroundId, windows, frameId } = material.composition
  return [backgroundId, ...windows.map(({ materialId }) => materialId), frameId].filter((id) => id !== null)
}

/** Asked for several starts, it does not look again where it has been without finding anything. */
function searchFor(targetId: string, lookup: Lookup): (startId: string) => boolean {
  const visited = new Set<string>()
  return (startId) => {
    const open = [startId]
    for (let id = open.pop(); id !== undefined; id = open.pop()) {
      if (id === targetId) return true
      if (visited.has(id)) continue
      visited.add(id)
      for (const shownId of shownBy(lookup(id))) open.push(shownId)
    }
    return false
  }
}

/**
 * Gives all that show each other in a circle the same mark, and everything else one of its own. Whoever is walked last in
 * one direction is walked first in the other; what can then still be reached lies on a circle with it.
 */
function findCircles(ids: readonly string[], next: (id: string) => readonly string[]): Map<string, string> {
  const previous = new Map<string, string[]>()
  const finished: string[] = []
  const entered = new Set<string>()
  for (const start of ids) {
    const open = [{ id: start, isLeaving: false }]
    for (let step = open.pop(); step; step = open.pop()) {
      const { id, isLeaving } = step
      if (isLeaving) finished.push(id)
      if (isLeaving || entered.has(id)) continue
      entered.add(id)
      open.push({ id, isLeaving: true })
      for (const nextId of next(id)) {
        open.push({ id: nextId, isLeaving: false })
        const before = previous.get(nextId)
        if (before) before.push(id)
        else previous.set(nextId, [id])
      }
    }
  }

  const marks = new Map<string, string>()
  for (const mark of finished.toReversed()) {
    const open = [mark]
    for (let id = open.pop(); id !== undefined; id = open.pop()) {
      if (marks.has(id)) continue
      marks.set(id, mark)
      for (const previousId of previous.get(id) ?? []) open.push(previousId)
    }
  }
  return marks
}
