import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import type { QueueVideoLoop } from '#contracts/scene/scene-command.ts'
import type {
  ProgramCommittedEvent,
  SceneSnapshot,
  SceneTransition,
  SurfaceRefreshedEvent,
} from '#contracts/scene/scene-event.ts'
import { sceneError } from './scene-failure.ts'
import type { SceneTransaction, SceneTransactions } from './scene-transactions.ts'

/** Shows a material anew, wherever it stands, after its settings have changed. */
export async function refreshMaterial(transactions: SceneTransactions, materialId: string): Promise<SceneSnapshot> {
  return transactions.insist('Обновление материала устарело.', async (transaction) => {
    const { previewMaterialId, programMaterialId } = transaction.before.scene
    const shows = { preview: previewMaterialId === materialId, program: programMaterialId === materialId }
    if (!shows.preview && !shows.program) return transactions.state().scene

    const refresh = async (stage: DirectionStage) =>
      shows[stage] ? { [stage]: (await transaction.prepare({ materialId, stage })).presentation } : {}
    const [preview, program] = await Promise.all([refresh('preview'), refresh('program')])
    transaction.assertCurrent()
    const { scene } = await transaction.commit<ProgramCommittedEvent | SurfaceRefreshedEvent>({
      shown: { ...preview, ...program },
      event({ scene, shown }) {
        const common = {
          scene,
          previewPresentation: shown.preview,
          programPresentation: shown.program,
          refreshedMaterialId: materialId,
        }
        return shows.program
          ? { type: 'scene.program.committed.v1', ...common }
          : { type: 'scene.surface.refreshed.v1', ...common, surface: 'preview', materialId, presentation: shown.preview }
      },
    })
    return scene
  })
}

export interface SurfaceRefreshOptions {
  /** How a page turn is shown. */
  readonly transition?: SceneTransition | null
  /** Absent keeps the loop that runs on Program; null ends it. */
  readonly queueVideoLoop?: QueueVideoLoop | null
}

export interface RefreshSurfaceOptions {
  /** Where the video on Program stands, so that a running queue loop goes on without a jump. */
  readonly readProgramVideoClock?: ((materialId: string) => unknown) | undefined
}

export function createSurfaceRefresh(transactions: SceneTransactions, { readProgramVideoClock }: RefreshSurfaceOptions) {
  async function refresh(
    transaction: SceneTransaction,
    materialId: string,
    stage: DirectionStage,
    { transition = null, queueVideoLoop }: SurfaceRefreshOptions,
  ): Promise<SceneSnapshot> {
    const continuesLoop = stage === 'program' && transaction.before.shown.program?.queueVideoLoop
    const programVideoClock = continuesLoop ? await readProgramVideoClock?.(materialId) : undefined
    transaction.assertCurrent()
    const { presentation } = await transaction.prepare({ materialId, stage, queueVideoLoop, programVideoClock })
    transaction.assertCurrent()
    const { scene } = await transaction.commit<SurfaceRefreshedEvent>({
      shown: { [stage]: presentation },
      transition,
      event: (state) => ({
        type: 'scene.surface.refreshed.v1',
        scene: state.scene,
        surface: stage,
        presentation,
        materialId,
        transition,
      }),
    })
    return scene
  }

  return Object.freeze({
    /** Shows what a material service changed on one surface: a page, a slide, a state of play. */
    refreshSurface: (materialId: string, surface: string, options: SurfaceRefreshOptions = {}): Promise<SceneSnapshot> =>
      transactions.insist('Обновление поверхности устарело.', async (transaction) => {
        const stage = DIRECTION_STAGES.find((each) => each === surface)
        if (!stage) throw sceneError('SCENE_SURFACE_INVALID', 'Неизвестная поверхность.', { destination: surface })
        const shownMaterialId = transaction.before.scene[`${stage}MaterialId`]
        return shownMaterialId === materialId ? refresh(transaction, materialId, stage, options) : transactions.state().scene
      }),

    /** Lets the video on Program play to its end, unless another queue step has taken over. */
    releaseQueueVideoLoop: (token: string): Promise<SceneSnapshot> =>
      transactions.insist('Обновление поверхности устарело.', async (transaction) => {
        const { scene, shown } = transaction.before
        return scene.programMaterialId !== null && shown.program?.queueVideoLoop?.token === token
          ? refresh(transaction, scene.programMaterialId, 'program', { queueVideoLoop: null })
          : transactions.state().scene
      }),
  })
}
