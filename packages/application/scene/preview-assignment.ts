import type { PreviewChangedEvent } from '#contracts/scene/scene-event.ts'
import { untilAborted } from '../core/until-aborted.ts'
import { createChosenJustNow } from './chosen-just-now.ts'
import { sceneError } from './scene-failure.ts'
import { superseded, type SceneTransactions } from './scene-transactions.ts'

/** A material whose source is being made ready. */
interface Arrival {
  readonly materialId: string
  hasChanged: boolean
  /** Its card was still being prepared, or is so once more. */
  isPrepared: boolean
}

/**
 * Puts materials on Preview. Their sources are made ready beside the other changes, so that choosing never waits behind a
 * long take; only the material chosen last arrives.
 */
export function createPreviewAssignment(
  transactions: SceneTransactions,
  refreshPreview: (materialId: string) => Promise<unknown>,
) {
  let newest = 0
  const running = new Set<Promise<unknown>>()
  const arriving = new Set<Arrival>()
  /** What was chosen last, until it is there or can't come. */
  let last: Arrival | undefined
  const justNow = createChosenJustNow()
  const ending = new AbortController()

  async function run(arrival: Arrival, isAutomatic: boolean): Promise<PreviewChangedEvent> {
    const { materialId } = arrival
    transactions.preempt({ sparesLasting: true })
    newest += 1
    const own = newest
    const session = transactions.sessionToken()
    const assertNewest = () => {
      if (own !== newest) throw sceneError('SCENE_CANDIDATE_STALE', 'Выбран другой материал Preview.')
    }

    // Its card is there first, after a crash maybe for a minute: whoever chose it then need not choose it again.
    const preparation = isAutomatic ? undefined : transactions.whenPrepared(materialId)
    if (preparation) {
      arrival.isPrepared = true
      await untilAborted(preparation, ending.signal)
      if (session !== transactions.sessionToken()) throw superseded()
      assertNewest()
    }

    const programBefore = transactions.state().shown.program
    const source = await transactions.resolve(materialId, { surface: 'preview', sourceSurface: 'preview' })
    let handedOver = false
    try {
      transactions.assertSession(session)
      assertNewest()
      // Whoever refreshes the material from here on does so after it has come.
      arriving.delete(arrival)
      const event = await transactions.change('Кандидат Preview устарел.', async (transaction) => {
        assertNewest()
        const { scene, shown } = transaction.before
        // A take that came between may have this very source on air.
        const isTaken = scene.programMaterialId === materialId && shown.program !== programBefore
        const anew = isTaken ? (await transaction.prepare({ materialId, stage: 'preview' })).presentation : null
        handedOver = true
        if (anew) void transactions.release(source)
        const presentation = anew ?? (await transaction.show(source, 'preview'))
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
      if (arrival.hasChanged) await refresh(materialId)
      return event
    } catch (error) {
      if (!handedOver) await transactions.release(source)
      throw error
    }
  }

  /** The material is on Preview already, whatever becomes of this. */
  async function refresh(materialId: string): Promise<void> {
    try {
      await refreshPreview(materialId)
    } catch (error) {
      console.error('[LYR2 PREVIEW REFRESH FAILED]', error)
    }
  }

  /** A source that is on its way may still hold what the material was before: Preview then follows. */
  function materialChanged(materialId: string): void {
    for (const arrival of arriving) if (arrival.materialId === materialId) arrival.hasChanged = true
  }

  async function assign(materialId: string, isAutomatic = false): Promise<PreviewChangedEvent> {
    const arrival = { materialId, hasChanged: false, isPrepared: false }
    arriving.add(arrival)
    last = arrival
    const comesAnew = () => arrival.isPrepared && transactions.current().scene.previewMaterialId === materialId
    const assignment = justNow.choose(run(arrival, isAutomatic), { isAutomatic, comesAnew })
    running.add(assignment)
    try {
      return await assignment
    } finally {
      arriving.delete(arrival)
      running.delete(assignment)
      if (last === arrival) last = undefined
    }
  }

  /** Lets nothing that still runs commit, and waits for it. */
  async function dispose(): Promise<void> {
    newest += 1
    ending.abort(superseded())
    await Promise.allSettled(running)
  }

  return Object.freeze({
    assign,
    chosenJustNow: justNow.arrival,
    coming: () => last?.materialId,
    materialChanged,
    dispose,
  })
}
