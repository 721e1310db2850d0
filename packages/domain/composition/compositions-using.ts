import { compositionLayers } from '#contracts/composition/composition-layers.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'

/** The compositions that show any of these materials, directly or through others: the nearest come first. */
export function compositionsUsing(document: ProjectDocument | null, materialIds: readonly string[]): string[] {
  const reached = new Set(materialIds)
  const found: string[] = []
  const compositions = (document?.workspace.materials ?? []).flatMap(({ id, composition }) =>
    composition ? [{ id, shown: compositionLayers(composition).map(({ materialId }) => materialId ?? '') }] : [],
  )
  for (let before = -1; before < found.length;) {
    before = found.length
    for (const { id, shown } of compositions) {
      if (reached.has(id) || !shown.some((materialId) => reached.has(materialId))) continue
      reached.add(id)
      found.push(id)
    }
  }
  return found
}
