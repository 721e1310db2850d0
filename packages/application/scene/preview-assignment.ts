import type { PreviewChangedEvent } from '#contracts/scene/scene-event.ts'
import { sceneError } from './scene-failure.ts'
import type { SceneTransactions } from './scene-transactions.ts'

/**
 * Puts materials on Preview. Their sources are made ready beside the other changes, so that choosing never waits behind a
 * long take; only the material chosen last arrives.
 */
export function createPreviewAssignment(transactions: SceneTransactions) {
  let newest = 0
  const running = new Set<Promise<unknown>>()

  async function run(materialId: string): Promise<PreviewChangedEvent> {
    transactions.preempt()
    newest += 1
    const own = newest
    const session = transactions.sessionToken()
    const assertNewest = () => {
      if (own !== newest) throw sceneError('SCENE_CANDIDATE_STALE', 'Выбран другой материал Preview.')
    }

    const source = await transactions.resolve(
      materialId,
      { surface: 'preview', sourceSurface: 'preview' },
      { preemptible: false },
    )
    let handedOver = false
    try {
      transactions.assertSession(session)
      assertNewest()
      return await transactions.change('Кандидат Preview устарел.', async (transaction) => {
        assertNewest()
        handedOver = true
        const presentation = await transaction.show(source, 'preview')
        return transaction.commit<PreviewChangedEvent>({
          scene: { previewMaterialId: materialId },
          shown: { preview: presentation },
          writeProject({ workspace }) {
            if (!workspace.materials.some(({ id }) => id === materialId))
              throw sceneError('SCENE_MATERIAL_MISSING', 'Материал отсутствует в проекте.')
            workspace.scene.previewMaterialId = materialId
          },
          event: ({ scene }) => ({ type: 'scene.preview.changed.v1', scene, presentation }),
        })
      })
    } catch (error) {
      if (!handedOver) await transactions.release(source)
      throw error
    }
  }

  async function assign(materialId: string): Promise<PreviewChangedEvent> {
    const assignment = run(materialId)
    running.add(assignment)
    try {
      return await assignment
    } finally {
      running.delete(assignment)
    }
  }

  /** Lets nothing that still runs commit, and waits for it. */
  async function dispose(): Promise<void> {
    newest += 1
    await Promise.allSettled(running)
  }

  return Object.freeze({ assign, dispose })
}
