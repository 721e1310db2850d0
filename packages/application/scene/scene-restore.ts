import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import type { StoredScene } from '#contracts/project/project-document.ts'
import type { ProgramCommittedEvent, SceneSnapshot, SurfaceRefreshedEvent } from '#contracts/scene/scene-event.ts'
import { unavailableMaterialIds, type SceneTransaction, type SceneTransactions } from './scene-transactions.ts'
import type { PreparedStage } from './stage-preparation.ts'
import { whileLate } from './while-late.ts'

export interface RestoreSceneOptions {
  readonly signal?: AbortSignal
}

/** The field of a scene that names a surface's material. */
const FIELDS = { preview: 'previewMaterialId', program: 'programMaterialId' } as const satisfies Record<DirectionStage, string>

const STALE = 'Восстановление сцены устарело.'
const EMPTY: StoredScene = Object.freeze({ previewMaterialId: null, programMaterialId: null })

/** Shows stored scenes. What is unavailable now leaves its surface empty, and the project remembers it. */
export function createSceneRestoration(transactions: SceneTransactions, canRestore: (materialId: string) => boolean) {
  /** What can't come back by itself isn't even tried. */
  const restorable = (materialId: string | null) => (materialId !== null && canRestore(materialId) ? materialId : null)

  async function restore(transaction: SceneTransaction, stored: StoredScene): Promise<SceneSnapshot> {
    const [preview, program] = await Promise.all([
      transaction.prepare({ materialId: restorable(stored.previewMaterialId), stage: 'preview', tolerant: true }),
      transaction.prepare({
        materialId: restorable(stored.programMaterialId),
        stage: 'program',
        tolerant: true,
        queueVideoLoop: null,
      }),
    ])
    transaction.assertCurrent()

    // The project names the scene already, except for one that returns after a failed removal.
    const named = transactions.projectScene() ?? stored
    const outdated = Object.values(FIELDS).filter((field) => stored[field] !== null && named[field] !== stored[field])
    const unavailable = {
      preview: (preview.materialId === null && stored.previewMaterialId) || undefined,
      program: (program.materialId === null && stored.programMaterialId) || undefined,
    }
    const { scene } = await transaction.commit<ProgramCommittedEvent>({
      scene: { previewMaterialId: preview.materialId, programMaterialId: program.materialId },
      shown: { preview: preview.presentation, program: program.presentation },
      unavailable,
      ...(outdated.length > 0 && {
        writeProject({ workspace }) {
          for (const field of outdated) workspace.scene[field] = stored[field]
        },
      }),
      event: (state) => ({
        type: 'scene.program.committed.v1',
        scene: state.scene,
        previewPresentation: preview.presentation,
        programPresentation: program.presentation,
        restored: true,
        unavailableMaterialIds: unavailableMaterialIds(unavailable),
      }),
    })
    return scene
  }

  /** Brings a material back to the surfaces that were left empty because it was unavailable. */
  async function recoverSource(materialId: string): Promise<SceneSnapshot> {
    // Whoever opens a project brings back its scene himself.
    if (transactions.isOpening()) return transactions.state().scene
    return transactions.insist('Обновление материала устарело.', async (transaction) => {
      // The project is open, but its scene could not be brought back then.
      if (transaction.before !== transactions.state()) return restore(transaction, transactions.projectScene() ?? EMPTY)
      const { unavailable } = transaction.before
      const stages = DIRECTION_STAGES.filter((stage) => unavailable[stage] === materialId)
      if (stages.length === 0) return transactions.state().scene

      // Beside a new Program an empty Preview is emptied for good: a picture of the project before may still stand there.
      const isEmptied = stages.includes('program') && !transaction.before.shown.preview
      const shown: { [Stage in DirectionStage]?: PreparedStage['presentation'] } = isEmptied ? { preview: null } : {}
      for (const stage of stages) shown[stage] = (await transaction.prepare({ materialId, stage })).presentation
      const recovered = Object.fromEntries(stages.map((stage) => [FIELDS[stage], materialId]))
      const { scene } = await transaction.commit<ProgramCommittedEvent | SurfaceRefreshedEvent>({
        scene: recovered,
        shown,
        unavailable: Object.fromEntries(Object.entries(unavailable).filter(([, away]) => away !== materialId)),
        writeProject: ({ workspace }) => void Object.assign(workspace.scene, recovered),
        event: (state) =>
          shown.program === undefined
            ? {
                type: 'scene.surface.refreshed.v1',
                scene: state.scene,
                surface: 'preview',
                materialId,
                presentation: state.shown.preview,
                recoveredMaterialId: materialId,
              }
            : {
                type: 'scene.program.committed.v1',
                scene: state.scene,
                previewPresentation: state.shown.preview,
                programPresentation: state.shown.program,
                recoveredMaterialId: materialId,
              },
      })
      return scene
    })
  }

  return Object.freeze({
    async restore(stored: StoredScene, options: RestoreSceneOptions = {}): Promise<SceneSnapshot> {
      transactions.preempt()
      return transactions.change(STALE, (transaction) => restore(transaction, stored), options)
    },

    /**
     * Brings back the scene of the project that has just been opened. Its sources may take their time, and an operator who
     * is at work by then must not lose his Program to that: the restoration steps aside for his command and goes on.
     */
    async restoreProject({ signal }: RestoreSceneOptions = {}): Promise<SceneSnapshot> {
      transactions.beginRestoration()
      // The scene to show is read when its turn comes.
      const show = (transaction: SceneTransaction) => restore(transaction, transactions.projectScene() ?? EMPTY)
      return whileLate(() => transactions.insist(STALE, show, signal))
    },

    recoverSource,
  })
}
