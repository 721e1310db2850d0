import { directionSurface, isDirectionStage, type AdditionalDirectionId } from '#contracts/output/directions.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { StoredScene } from '#contracts/project/project-document.ts'
import type { MaterialPresentation, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import type { SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import type { DirectionScene } from './direction-scene-router.ts'
import { createSceneCoordinator, type SceneCoordinatorOptions } from './scene-coordinator.ts'
import type { SceneProject } from './scene-project.ts'
import type { RestoreSceneOptions } from './scene-restore.ts'
import { createScopedSceneProject } from './scoped-scene-project.ts'

export interface PhysicalDirectionOptions extends Omit<SceneCoordinatorOptions, 'projectCoordinator'> {
  readonly directionId: AdditionalDirectionId
  /** The open project; the direction keeps its scene in a place of its own. */
  readonly project: SceneProject
  /** Whether a material that turns its pages by itself does so on a surface. */
  readonly isPlaying?: (materialId: string, surface: MaterialSurface) => boolean
}

const SELF_TURNING = new Set(['pdf', 'image-folder', 'pptx-static'])
/** The sound of a physical direction goes to the output's own destination and nowhere else. */
const NO_STUDIO_ROUTES = Object.freeze({ air: false, record: false, stream: false, monitor: false, conference: false })

/** The scene of a physical output that shows a program of its own. */
export function createPhysicalDirection({
  directionId,
  project,
  sourceResolver,
  isPlaying = () => false,
  ...options
}: PhysicalDirectionOptions): DirectionScene {
  const ownSurface = (stage: MaterialSurface | undefined) =>
    isDirectionStage(stage) ? directionSurface(directionId, stage) : stage

  function adjust(materialId: string, shown: MaterialPresentation, request: SceneSourceRequest): MaterialPresentation {
    const { surface = 'preview', sourceSurface = surface } = request
    if (shown.kind === 'audio') return { ...shown, settings: { ...shown.settings, audioRoutes: NO_STUDIO_ROUTES } }
    if (!SELF_TURNING.has(shown.kind)) return shown
    if (surface === sourceSurface)
      return { ...shown, playing: shown.playing ?? isPlaying(materialId, ownSurface(surface) ?? surface) }
    // On its way to Program it starts when it is meant to start by itself; on its way back it stops.
    return { ...shown, playing: surface === 'program' && shown.settings?.['autoplay'] === true }
  }

  const ownResolver: SceneSourceResolver = {
    async resolve(materialId, request) {
      const surface = ownSurface(request.surface)
      const sourceSurface = ownSurface(request.sourceSurface) ?? surface
      const source = await sourceResolver.resolve(materialId, {
        ...request,
        ...(surface && { surface }),
        ...(sourceSurface && { sourceSurface }),
      })
      return source && { ...source, presentation: adjust(materialId, source.presentation, request) }
    },
    canRestore: (materialId) => sourceResolver.canRestore?.(materialId) ?? true,
    whenPrepared: (materialId) => sourceResolver.whenPrepared?.(materialId),
  }

  const ownProject = createScopedSceneProject(project, directionId)
  const scene = createSceneCoordinator({ ...options, sourceResolver: ownResolver, projectCoordinator: ownProject })
  /** The restoration asked for last. One that failed is forgotten: whoever needs the scene next begins anew. */
  let restored: Promise<unknown> | undefined
  const follow = <Restoration extends Promise<unknown>>(restoration: Restoration): Restoration => {
    restored = restoration
    restoration.catch(() => {
      if (restored === restoration) restored = undefined
    })
    return restoration
  }
  const restoreProject = (restoreOptions?: RestoreSceneOptions) => follow(scene.restoreProject(restoreOptions))

  return Object.freeze({
    ...scene,
    restore: (stored: StoredScene, restoreOptions?: RestoreSceneOptions) => follow(scene.restore(stored, restoreOptions)),
    restoreProject,
    ready: () => restored ?? restoreProject(),
  })
}
