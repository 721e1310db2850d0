import { editableCompositionLayers } from '#contracts/composition/composition-layers.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { tellApart } from '../material/tell-apart.ts'
import { hasLayerSound } from './composition-draft.ts'

const isComposition = (material: Material | undefined): material is Material => material?.kind === 'composition'

/** What of the materials the layers of a composition show or offer. */
const signatureOf = (materials: ReadonlyMap<string, Material>): string =>
  JSON.stringify(
    [...materials.values()].map((material) => {
      const { id, kind, name, composition } = material
      const shown = composition && editableCompositionLayers(composition).map(({ materialId }) => materialId)
      return [id, kind, name, hasLayerSound(material), shown]
    }),
  )

/** The open project, as far as it concerns compositions. */
export function createProjectCompositions(signal: AbortSignal) {
  let project: ProjectDocument | undefined
  let materials: ReadonlyMap<string, Material> = new Map()
  let signature = ''
  /** Rises with every project that opens: what was asked for in one must not reach the next. */
  let epoch = 0

  return Object.freeze({
    /** Answers what is new: the project itself, some material that layers show or offer, or nothing of that. */
    take(type: string, next: ProjectDocument): 'project' | 'materials' | undefined {
      const isOther = type === 'project-shell.activated.v1' || next.projectId !== project?.projectId
      project = next
      materials = tellApart(next.workspace)
      const before = signature
      signature = signatureOf(materials)
      if (isOther) epoch += 1
      return isOther ? 'project' : signature === before ? undefined : 'materials'
    },
    project: () => project,
    materials: () => materials,
    compositions: () => [...materials.values()].filter(isComposition),
    find(id: string | null): Material | undefined {
      const material = materials.get(id ?? '')
      return isComposition(material) ? material : undefined
    },
    /** Answers a question for later: whether this is still the same project, and the pane still there. */
    stillHere(): () => boolean {
      const own = epoch
      return () => own === epoch && !signal.aborted
    },
  })
}
