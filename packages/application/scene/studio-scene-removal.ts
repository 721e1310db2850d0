import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneRemovalEvent } from '#contracts/scene/scene-event.ts'
import { compositionsUsing } from '#domain/composition/compositions-using.ts'
import { restoreCleared, type DirectionSceneRouter } from './direction-scene-router.ts'
import type { MaterialRefresh } from './material-refresh.ts'
import type { SceneCoordinator } from './scene-coordinator.ts'
import type { SceneRemovalOptions } from './scene-removal.ts'

export interface StudioSceneRemovalOptions {
  readonly getProject: () => ProjectDocument | null
  readonly mainScene: () => Pick<SceneCoordinator, 'removeMaterials'>
  readonly directions: () => Pick<DirectionSceneRouter, 'clearMaterials'> | undefined
  readonly refreshOneMaterial: MaterialRefresh['refreshOneMaterial']
  /** Whoever else keeps something of materials that have left the project. */
  readonly followers?: () => readonly ((materials: readonly Material[]) => unknown)[]
}

/** Takes materials out of the scenes of all directions; a failure leaves them all as they were. */
export function createStudioSceneRemoval({
  getProject,
  mainScene,
  directions,
  refreshOneMaterial,
  followers = () => [],
}: StudioSceneRemovalOptions) {
  async function removeMaterials(materialIds: readonly string[], options: SceneRemovalOptions = {}): Promise<SceneRemovalEvent> {
    const project = getProject()
    /** Also those that began to use them while the removal was on its way. */
    let compositions: readonly string[] = []
    const onLeave = (last: ProjectDocument) => void (compositions = compositionsUsing(last, materialIds))
    const cleared = (await directions()?.clearMaterials(materialIds)) ?? []
    let event: SceneRemovalEvent
    try {
      event = await mainScene().removeMaterials(materialIds, { ...options, onLeave })
    } catch (error) {
      await restoreCleared(cleared)
      throw error
    }
    if (options.keepMaterials) return event

    // The materials are gone by now: what fails here is told and leaves the removal as it is.
    const removed = project?.workspace.materials.filter(({ id }) => materialIds.includes(id)) ?? []
    // What a direction has got while the main scene was at work goes as well.
    await attempt('[LYR2 DIRECTION REMOVAL FAILED]', () => directions()?.clearMaterials(materialIds))
    for (const follow of followers()) await attempt('[LYR2 MATERIAL REMOVAL FOLLOWER FAILED]', () => follow(removed))
    for (const id of compositions) await attempt('[LYR2 COMPOSITION REFERENCE REFRESH FAILED]', () => refreshOneMaterial(id))
    return event
  }

  async function attempt(tag: string, work: () => unknown): Promise<void> {
    try {
      await work()
    } catch (error) {
      console.error(tag, error)
    }
  }

  return Object.freeze({ removeMaterials })
}
