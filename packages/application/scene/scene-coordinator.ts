import type { StoredScene } from '#contracts/project/project-document.ts'
import type { ProgramCommittedEvent, SceneSnapshot } from '#contracts/scene/scene-event.ts'
import { createPreviewAssignment } from './preview-assignment.ts'
import { createSurfaceRefresh, refreshMaterial, type RefreshSurfaceOptions, type SurfaceRefreshOptions } from './scene-refresh.ts'
import { removeMaterials, type SceneRemovalOptions } from './scene-removal.ts'
import { createSceneRestoration } from './scene-restore.ts'
import { createSceneTransactions, unavailableMaterialIds, type SceneTransactionsOptions } from './scene-transactions.ts'
import { createTake } from './take.ts'

export interface SceneCoordinatorOptions extends SceneTransactionsOptions, RefreshSurfaceOptions {}

/**
 * Owns Preview and Program of one direction. Every change is prepared beside the picture on air and then switched at once;
 * assignments, takes, restorations and removals end what an earlier command still prepares.
 */
export function createSceneCoordinator({ readProgramVideoClock, ...options }: SceneCoordinatorOptions) {
  const transactions = createSceneTransactions(options)
  const { refreshSurface, releaseQueueVideoLoop } = createSurfaceRefresh(transactions, { readProgramVideoClock })
  const assignment = createPreviewAssignment(transactions, (materialId) => refreshSurface(materialId, 'preview'))
  const { sourceResolver } = options
  const restoration = createSceneRestoration(transactions, (materialId) => sourceResolver.canRestore?.(materialId) ?? true)

  /** What somebody has to hear who was not there before: both surfaces as they stand. */
  function currentEvents(): ProgramCommittedEvent[] {
    const { scene, shown, unavailable } = transactions.state()
    return [
      {
        type: 'scene.program.committed.v1',
        scene,
        previewPresentation: shown.preview,
        programPresentation: shown.program,
        restored: true,
        unavailableMaterialIds: unavailableMaterialIds(unavailable),
        awaited: unavailable,
      },
    ]
  }

  /** What the surfaces show, were left empty for, or are still to show. */
  function wanted(): StoredScene {
    const { scene, unavailable } = transactions.current()
    return {
      previewMaterialId: scene.previewMaterialId ?? unavailable.preview ?? null,
      programMaterialId: scene.programMaterialId ?? unavailable.program ?? null,
    }
  }

  async function dispose(): Promise<void> {
    transactions.close()
    await assignment.dispose()
    await transactions.dispose()
  }

  return Object.freeze({
    assignPreview: assignment.assign,
    /** The material that takes Preview as soon as it is ready. */
    comingToPreview: assignment.coming,
    take: createTake(transactions, assignment.chosenJustNow),
    ...restoration,
    refreshMaterial(materialId: string): Promise<SceneSnapshot> {
      assignment.materialChanged(materialId)
      return refreshMaterial(transactions, materialId)
    },
    refreshSurface(materialId: string, surface: string, options?: SurfaceRefreshOptions): Promise<SceneSnapshot> {
      if (surface === 'preview') assignment.materialChanged(materialId)
      return refreshSurface(materialId, surface, options)
    },
    releaseQueueVideoLoop,
    removeMaterials: (materialIds: readonly string[], removal?: SceneRemovalOptions) =>
      removeMaterials(transactions, materialIds, removal),
    snapshot: (): SceneSnapshot => transactions.state().scene,
    wanted,
    currentEvents,
    subscribe: transactions.subscribe,
    /** Runs work that must not overlap with a change of the scene. */
    runPresentationUpdate: transactions.run,
    /** Leases of sources: prepared, shown, being released, not released. */
    diagnostics: transactions.diagnostics,
    dispose,
  })
}

export type SceneCoordinator = ReturnType<typeof createSceneCoordinator>
