import { errorCode } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import type { ExpectedPreview, QueueVideoLoop } from '#contracts/scene/scene-command.ts'
import {
  CUT,
  SCENE_SUPERSEDED,
  TAKE_INTERRUPTED,
  type ProgramCommittedEvent,
  type SceneTransition,
} from '#contracts/scene/scene-event.ts'
import { sceneError } from './scene-failure.ts'
import { superseded, type SceneTransaction, type SceneTransactions } from './scene-transactions.ts'

/** Commands bring transitions as they are; the picture needs a type and a duration. */
function readTransition(value: unknown): SceneTransition {
  if (typeof value !== 'object' || value === null) return CUT
  const type = ownField(value, 'type')
  const durationMs = toNumber(ownField(value, 'durationMs') ?? 0)
  return Object.freeze({
    type: isFilledText(type) ? type : CUT.type,
    durationMs: Number.isFinite(durationMs) ? Math.max(0, durationMs) : 0,
  })
}

export function createTake(transactions: SceneTransactions, chosenJustNow: () => Promise<unknown> | undefined) {
  let newest = 0

  /** Swaps the surfaces: Preview goes on Program, and what was there comes back to Preview if it still can. */
  async function take(
    transition?: unknown,
    expectedPreview?: ExpectedPreview,
    queueVideoLoop?: QueueVideoLoop,
  ): Promise<ProgramCommittedEvent> {
    newest += 1
    const own = newest
    const isNewest = () => own === newest
    try {
      const arrival = expectedPreview ? undefined : chosenJustNow()
      if (arrival) {
        await arrival
        if (!isNewest()) throw superseded()
      }
      transactions.preempt()
      return await transactions.change('Кандидат TAKE устарел.', async (transaction) => {
        // Whoever presses again and again during a transition wants one more, and not one after the other.
        if (!isNewest()) throw superseded()
        return swap(transaction, readTransition(transition), expectedPreview, queueVideoLoop)
      })
    } catch (error) {
      // A newer take shows by itself what became of this one. After anything else the operator still waits for his picture.
      if (errorCode(error) === SCENE_SUPERSEDED && isNewest())
        transactions.publish({ type: 'scene.take.failed.v1', error: TAKE_INTERRUPTED })
      throw error
    }
  }

  async function swap(
    transaction: SceneTransaction,
    transition: SceneTransition,
    expectedPreview: ExpectedPreview | undefined,
    queueVideoLoop: QueueVideoLoop | undefined,
  ): Promise<ProgramCommittedEvent> {
    const { previewMaterialId, programMaterialId } = transaction.before.scene
    if (
      expectedPreview &&
      (expectedPreview.sessionGeneration !== transactions.sessionToken() || expectedPreview.materialId !== previewMaterialId)
    )
      throw sceneError('SCENE_PREVIEW_CHANGED', 'Материал в Preview или открытый проект изменились.')
    if (previewMaterialId === null && programMaterialId === null)
      throw sceneError('SCENE_PREVIEW_EMPTY', 'Нечего переводить в Program.')

    // Preview may still wait for its material. As long as that can't be taken, the audience is not to see black instead.
    const materialId = previewMaterialId ?? transaction.before.unavailable.preview ?? null
    const [program, preview] = await Promise.all([
      transaction.prepare({ materialId, stage: 'program', from: 'preview', queueVideoLoop }),
      transaction.prepare({ materialId: programMaterialId, stage: 'preview', from: 'program', tolerant: true }),
    ])
    const scene = { previewMaterialId: preview.materialId, programMaterialId: program.materialId }
    // What was on Program, or was to come back there, waits for its source on Preview. An emptied Program stays empty.
    const away = 'sourceError' in preview ? preview.unavailableMaterialId : transaction.before.unavailable.program
    transactions.publish({ type: 'scene.take.prepared.v1', transaction: { revision: transaction.revision, ...scene } })
    return transaction.commit<ProgramCommittedEvent>({
      isTake: true,
      scene,
      shown: { preview: preview.presentation, program: program.presentation },
      unavailable: { preview: away },
      transition,
      writeProject: ({ workspace }) =>
        void Object.assign(workspace.scene, { ...scene, previewMaterialId: scene.previewMaterialId ?? away ?? null }),
      event: (state) => ({
        type: 'scene.program.committed.v1',
        scene: state.scene,
        previewPresentation: preview.presentation,
        programPresentation: program.presentation,
        transition,
        ...('sourceError' in preview && {
          unavailablePreviewMaterialId: preview.unavailableMaterialId,
          outgoingSourceError: preview.sourceError,
        }),
      }),
    })
  }

  return take
}
