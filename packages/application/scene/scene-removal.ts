import type { ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneRemoval, SceneRemovalEvent } from '#contracts/scene/scene-event.ts'
import { clearSceneReferences, removeMaterialsFromProject } from '#domain/scene/remove-materials.ts'
import type { SceneState, SceneTransactions } from './scene-transactions.ts'

export interface SceneRemovalOptions {
  /** The catalogue page that goes with its materials. */
  readonly removePageId?: string
  /** The materials only leave this scene. */
  readonly keepMaterials?: boolean
  /** Given the project as it is in the moment in which they leave it. */
  readonly onLeave?: (project: ProjectDocument) => void
}

/** Takes materials off the surfaces and out of the project. */
export async function removeMaterials(
  transactions: SceneTransactions,
  materialIds: readonly string[],
  { removePageId, keepMaterials = false, onLeave }: SceneRemovalOptions = {},
): Promise<SceneRemovalEvent> {
  transactions.preempt()
  const removed = new Set(materialIds)
  const isRemoved = (materialId: string | null | undefined) => removed.has(materialId ?? '')
  const ids = [...removed]
  const removal: SceneRemoval = keepMaterials
    ? { clearedMaterialIds: ids }
    : { removedMaterialIds: ids, removedMaterialId: ids.length === 1 ? (ids[0] ?? null) : null }
  function writeProject(document: ProjectDocument): void {
    if (keepMaterials) return clearSceneReferences(document.workspace.scene, removed)
    onLeave?.(document)
    removeMaterialsFromProject(document, removed, removePageId)
  }

  return transactions.insist('Удаление материалов устарело.', async (transaction) => {
    if (keepMaterials && removePageId !== undefined) throw new Error('SCENE_CLEAR_PAGE_CONFLICT')
    const { unavailable, scene } = transaction.before
    const { previewMaterialId, programMaterialId } = scene
    const cleared = { preview: isRemoved(previewMaterialId), program: isRemoved(programMaterialId) }
    return transaction.commit<SceneRemovalEvent>({
      scene: {
        ...(cleared.preview && { previewMaterialId: null }),
        ...(cleared.program && { programMaterialId: null }),
      },
      shown: { ...(cleared.preview && { preview: null }), ...(cleared.program && { program: null }) },
      unavailable: Object.fromEntries(Object.entries(unavailable).filter(([, materialId]) => !isRemoved(materialId))),
      writeProject,
      event: (state) => describeRemoval(state, cleared, removal),
    })
  })
}

function describeRemoval(
  { scene, shown }: SceneState,
  cleared: { readonly preview: boolean; readonly program: boolean },
  removal: SceneRemoval,
): SceneRemovalEvent {
  const common = { scene, previewPresentation: shown.preview, programPresentation: shown.program, ...removal }
  if (cleared.program) return { type: 'scene.program.committed.v1', ...common }
  if (!cleared.preview) return { type: 'scene.catalog.changed.v1', ...common }
  return { type: 'scene.surface.refreshed.v1', ...common, surface: 'preview', materialId: null, presentation: null }
}
