import { createCompositionService, type CompositionService } from '#application/composition/composition-service.ts'
import { createPublisher } from '#application/core/publisher.ts'
import { publishEvent } from '#application/core/publish-event.ts'
import type { OverlayCoordinator } from '#application/overlay/overlay-coordinator.ts'
import { combineSceneActivations } from '#application/scene/combine-scene-activations.ts'
import { createCompositeSceneSourceResolver } from '#application/scene/composite-scene-source-resolver.ts'
import {
  createCoordinatedMaterialRemoval,
  type CoordinatedMaterialRemoval,
  type StreamSceneRemovalPort,
} from '#application/scene/coordinated-material-removal.ts'
import {
  createDirectionSceneRouter,
  type DirectionPresentations,
  type DirectionSceneRouter,
} from '#application/scene/direction-scene-router.ts'
import { createLateMaterials, type LateMaterials } from '#application/scene/late-materials.ts'
import { createMaterialRefresh, type MaterialRefresh } from '#application/scene/material-refresh.ts'
import { createMediaSceneCommit, type MediaSceneCommit } from '#application/scene/media-scene-commit.ts'
import { createPageAudioActivation } from '#application/scene/page-audio-activation.ts'
import { createPhysicalDirection } from '#application/scene/physical-direction.ts'
import {
  createPresentationSurfaceManager,
  type PresentationSurfaceManager,
} from '#application/scene/presentation-surface-manager.ts'
import { createSceneCommandHandler, type SceneCommandHandler } from '#application/scene/scene-command-handler.ts'
import { createSceneCommits } from '#application/scene/scene-commits.ts'
import { createSceneCoordinator, type SceneCoordinator } from '#application/scene/scene-coordinator.ts'
import type { SurfaceRefreshOptions } from '#application/scene/scene-refresh.ts'
import { createStudioSceneRemoval } from '#application/scene/studio-scene-removal.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { CommandEnvelope } from '#contracts/core/envelopes.ts'
import { isAdditionalDirection, MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { DirectionProgram } from '../../adapters/program-compositor/direction-program.ts'
import type { PrepareSceneActivation, SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { SceneSourceOwner, SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import {
  createRendererSceneAudioBridge,
  type RendererSceneAudioBridge,
} from '../../adapters/scene/renderer-scene-audio-bridge.ts'
import { asItStands, directionSceneWithTurns } from '../playbacks.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** How material services reach what shows their materials. There from the start, for closures that run later. */
    materialRefresh: MaterialRefresh
    surfaceRefresh: (materialId: string, surface: string, options?: SurfaceRefreshOptions) => Promise<unknown>
    lateMaterials: LateMaterials
    materialRemoval: CoordinatedMaterialRemoval
    rendererSceneAudio: RendererSceneAudioBridge
    mediaSceneCommit: MediaSceneCommit
    presentationSurfaces: PresentationSurfaceManager
    materialSources: SceneSourceResolver
    sceneSources: SceneSourceResolver
    compositions: CompositionService
    mainScene: SceneCoordinator
    sceneCommandHandler: SceneCommandHandler
    directionScenes: DirectionSceneRouter
    /** Gives a material command of the page the surface name that material services know. */
    mapSurfaceCommand: <Command extends CommandEnvelope>(command: Command) => Command
    mainCompositor: DirectionProgram
    /** Makes the compositor of a physical direction when it is first needed. */
    directionCompositors: { get(directionId: DirectionId): DirectionProgram; has(directionId: DirectionId): boolean }
    studioOverlays: OverlayCoordinator
    /** The direction whose program an output shows. */
    outputSources: { sourceDirection(directionId: DirectionId): DirectionId }
  }
  interface Registries {
    /** Who can show a material: images 1, image folders 2, PDF 3, presentations 4, video 5, audio 6, captures 7. */
    sceneSourceOwners: SceneSourceOwner
    /** Who plays along when a scene changes: video 1, presentations 2, application sound 3; the page's mixer comes last. */
    sceneActivations: {
      /** Whether it also serves physical directions. */
      readonly everyDirection: boolean
      readonly prepare: PrepareSceneActivation
    }
    /** Who follows the main scene. */
    sceneFollowers: (event: SceneEvent) => unknown
    /** Who follows the scenes of physical directions. */
    directionFollowers: (directionId: DirectionId, event: SceneEvent, shown: DirectionPresentations) => void
    /** Whether a material turns its pages by itself on a surface; nothing for the materials of others. */
    turningPages: (materialId: string, surface: MaterialSurface) => boolean | undefined
    /** Who keeps something of materials that have left the project. */
    removedMaterialFollowers: (materials: readonly Material[]) => unknown
    /** Who lets go of a material when its whole page is removed. */
    materialReleases: { readonly kind: Material['kind']; readonly release: (materialId: string) => Promise<unknown> }
  }
}

/** Until there is a stream, nothing has to be taken from it. */
const NO_STREAM_SCENE: StreamSceneRemovalPort<{ readonly revision: number }> = {
  snapshot: () => ({ revision: 0 }),
  removeMaterials: async () => {},
  restore: async () => {},
}

function buildMaterialWays(root: Root): void {
  const project = root.need('projectCoordinator')
  const refresh = createMaterialRefresh({
    getProject: project.snapshot,
    scenes: () => [root.need('mainScene'), root.find('streamScene'), root.find('directionScenes')].filter((scene) => !!scene),
  })
  root.provide('materialRefresh', refresh)
  root.provide('surfaceRefresh', async (materialId, surface, options) => {
    if (surface.startsWith('physical-')) return root.find('directionScenes')?.refreshSurface(materialId, surface, options)
    if (surface.startsWith('stream-')) return root.find('streamScene')?.refreshSurface(materialId, surface, options)
    return root.need('mainScene').refreshSurface(materialId, surface, options)
  })
  const late = createLateMaterials({
    project,
    scenes: () => [root.find('directionScenes'), root.find('streamScene')].filter((scene) => !!scene),
  })
  root.provide('lateMaterials', late)

  const streamScene = () => root.find('streamScene') ?? NO_STREAM_SCENE
  const removal = createCoordinatedMaterialRemoval({
    studioScene: createStudioSceneRemoval({
      getProject: project.snapshot,
      mainScene: () => root.need('mainScene'),
      directions: () => root.find('directionScenes'),
      refreshOneMaterial: (materialId) => refresh.refreshOneMaterial(materialId).then(() => late.bringBack(materialId)),
      followers: () => root.contributions('removedMaterialFollowers'),
    }),
    streamScene: {
      snapshot: () => streamScene().snapshot(),
      removeMaterials: (materialIds) => streamScene().removeMaterials(materialIds),
      restore: (scene, options) => streamScene().restore(scene, options),
    },
    getProjectSession: project.sessionToken,
  })
  root.provide('materialRemoval', removal)
  root.provide('catalogPageRemoval', (pageId) => removeCatalogPage(root, pageId))
}

async function removeCatalogPage(root: Root, pageId: string): Promise<void> {
  const { workspace } = root.need('projectCoordinator').snapshot() ?? {}
  const ids = workspace?.catalog.pages.find(({ id }) => id === pageId)?.materialIds ?? []
  const materials = workspace?.materials.filter(({ id }) => ids.includes(id)) ?? []
  await root.need('materialRemoval').removeMaterials(ids, { removePageId: pageId })
  const releases = root.contributions('materialReleases')
  await Promise.all(
    materials.flatMap((material) =>
      releases.filter(({ kind }) => kind === material.kind).map(({ release }) => release(material.id)),
    ),
  )
}

function buildSceneAudioBridge(root: Root): void {
  const bridge = createRendererSceneAudioBridge({
    channels: root.shell.channels,
    getWindow: () => root.find('operatorWindow'),
  })
  root.provide('rendererSceneAudio', bridge)
  root.contribute('pageReturns', 0, bridge.forgetPage)
  root.atShutdown('renderer-scene-audio', 1, bridge.dispose)
}

function buildMediaSceneCommit(root: Root): void {
  const pageAudio = createPageAudioActivation(root.need('rendererSceneAudio').prepareSceneActivation)
  const commit = createMediaSceneCommit({
    async prepareActivation(changes, context) {
      const isMain = context.directionId === undefined
      const plans: SceneActivationPlan[] = []
      for (const { everyDirection, prepare } of root.contributions('sceneActivations'))
        if (isMain || everyDirection) plans.push(await prepare(changes, context))
      return combineSceneActivations([...plans, pageAudio.prepare(changes, isMain ? context : {})])
    },
    onError: (error, info) => console.error('[LYR2 MEDIA SCENE COMMIT FAILED]', info, error),
  })
  root.provide('mediaSceneCommit', commit)
  root.contribute('pageReturns', 1, () => {
    pageAudio.forgetPage()
    commit
      .commit({ changes: {}, commitState: () => undefined })
      .catch((error: unknown) => console.error('[LYR2 PAGE AUDIO FAILED]', error))
  })
  root.atShutdown('media-scene-commit', 1, commit.dispose)
}

function buildCompositions(root: Root): void {
  const { refreshMaterial } = root.need('materialRefresh')
  const { bringBack } = root.need('lateMaterials')
  const compositions = createCompositionService({
    projectCoordinator: root.need('projectCoordinator'),
    materialSources: root.need('materialSources'),
    removeMaterial: root.need('materialRemoval').removeMaterial,
    // One that was left out for a lost camera may do without it now.
    refreshMaterial: (materialId) => refreshMaterial(materialId).then(() => bringBack(materialId)),
    idFactory: root.idFactory,
  })
  root.provide('compositions', compositions)
  root.contribute('idleBeforeSave', 4, compositions.whenIdle)
  root.contribute('shellRequests', 2, { channel: CHANNEL.compositionCommand, run: compositions.handle })
}

function mainCompositor(root: Root): DirectionProgram {
  const compositor = root.find('mainCompositor')
  if (!compositor) throw new Error('FINAL_COMPOSITION_NOT_INITIALIZED')
  return compositor
}

function buildMainScene(root: Root): void {
  const project = root.need('projectCoordinator')
  const commits = createSceneCommits({
    directionId: MAIN_DIRECTION_ID,
    mediaSceneCommit: root.need('mediaSceneCommit'),
    getCompositor: () => mainCompositor(root),
    sessionToken: project.sessionToken,
    getOverlays: () => root.find('studioOverlays')?.snapshot(),
  })
  const scene = createSceneCoordinator({
    sourceResolver: root.need('sceneSources'),
    previewSurface: root.need('presentationSurfaces'),
    projectCoordinator: project,
    previewCommit: commits.previewCommit,
    programCommit: root.shell.capabilities.nativeFrames ? commits.programCommit : undefined,
    cancelPreparation: (error) => root.find('mainCompositor')?.cancelPreparation?.(error),
  })
  root.provide('mainScene', scene)
  root.atShutdown('scene', 2, scene.dispose, { together: true })
  const toPage = createPublisher<SceneEvent>()
  root.atShutdown(
    'subscriptions',
    2,
    scene.subscribe((event) => {
      // The page has to know what stands on the stages before it hears what the followers do with it.
      toPage.publish(directionSceneWithTurns(root, event, MAIN_DIRECTION_ID))
      // Read at each event: many of them join after the scene stands.
      publishEvent(new Set(root.contributions('sceneFollowers')), event)
    }),
  )
  root.contribute('shellEvents', 3, { channel: CHANNEL.sceneEvent, source: toPage })
  // After the materials, whose cards the stages take their names from.
  const currentEvents = () =>
    scene.currentEvents().map((event) => ({
      ...event,
      previewPresentation: asItStands(root, event.previewPresentation, 'preview'),
      programPresentation: asItStands(root, event.programPresentation, 'program'),
    }))
  root.contribute('missedEvents', 8, { channel: CHANNEL.sceneEvent, list: currentEvents })
  root.contribute('restoreScenes', 1, {
    name: 'Основная сцена',
    restore: (_project, { signal }) => scene.restoreProject({ signal }),
  })
  buildSceneCommands(root)
}

function buildSceneCommands(root: Root): void {
  /** Whoever follows another direction is not directed by himself. */
  function independent(directionId: DirectionId = MAIN_DIRECTION_ID): DirectionId {
    if ((root.find('outputSources')?.sourceDirection(directionId) ?? directionId) === directionId) return directionId
    throw codedError('OUTPUT_FOLLOWS_MAIN', 'Управление показом — в основном окне Студии.')
  }
  const scenes = () => root.need('directionScenes')
  const handler = createSceneCommandHandler({
    coordinator: {
      assignPreview: async (materialId, directionId, isAutomatic) =>
        scenes().assignPreview(materialId, independent(directionId), isAutomatic),
      take: async (transition, directionId, expectedPreview, queueVideoLoop) =>
        scenes().take(transition, independent(directionId), expectedPreview, queueVideoLoop),
      releaseQueueVideoLoop: async (token, directionId) => scenes().releaseQueueVideoLoop(token, independent(directionId)),
    },
  })
  root.provide('sceneCommandHandler', handler)
  root.contribute('shellRequests', 3, { channel: CHANNEL.sceneCommand, run: handler.handle })
}

function createDirection(root: Root, directionId: DirectionId) {
  if (!isAdditionalDirection(directionId)) throw new Error('DIRECTION_SCENE_PRIMARY')
  const project = root.need('projectCoordinator')
  const compositors = () => root.find('directionCompositors')
  const commits = createSceneCommits({
    directionId,
    mediaSceneCommit: root.need('mediaSceneCommit'),
    getCompositor() {
      const compositor = compositors()?.get(directionId)
      if (!compositor) throw new Error('DIRECTION_COMPOSITOR_NOT_READY')
      return compositor
    },
    sessionToken: project.sessionToken,
  })
  return createPhysicalDirection({
    directionId,
    project,
    sourceResolver: root.need('sceneSources'),
    previewSurface: root.need('presentationSurfaces'),
    isPlaying: (materialId, surface) => root.contributions('turningPages').some((turns) => turns(materialId, surface)),
    ...commits,
    cancelPreparation(error) {
      if (compositors()?.has(directionId)) compositors()?.get(directionId).cancelPreparation?.(error)
    },
  })
}

function buildDirections(root: Root): void {
  const directions = createDirectionSceneRouter({
    primary: root.need('mainScene'),
    createDirection: (directionId) => createDirection(root, directionId),
    onSelect: (_directionId, scene) => scene.ready?.(),
    onScene(directionId, event, shown) {
      if (directionId === MAIN_DIRECTION_ID) return
      for (const follow of root.contributions('directionFollowers')) follow(directionId, event, shown)
    },
    onError: (error) => console.error('[LYR2 DIRECTION FAILED]', error),
    shouldRestore: (directionId) => root.find('directionCompositors')?.has(directionId) ?? false,
  })
  root.provide('directionScenes', directions)
  root.provide('mapSurfaceCommand', (command) =>
    directions.mapCommand({ ...command, directionId: command.directionId || MAIN_DIRECTION_ID }),
  )
  root.atShutdown('scene', 1, directions.dispose, { together: true })
  root.contribute('beforeRestore', 1, directions.reset)
  root.contribute('restoreScenes', 2, {
    name: 'Дополнительные направления',
    // Sources take their time; what was removed from the project meanwhile stays removed.
    restore: (opened, { signal }) => directions.restore(root.need('projectCoordinator').snapshot() ?? opened, { signal }),
  })
}

export const scenesSection: MainSection = {
  name: 'scenes',
  steps: {
    15: buildMaterialWays,
    30: buildSceneAudioBridge,
    33: buildMediaSceneCommit,
    37: (root) => root.provide('presentationSurfaces', createPresentationSurfaceManager()),
    38(root) {
      const services = root.contributions('sceneSourceOwners')
      root.provide('materialSources', createCompositeSceneSourceResolver({ services }))
    },
    39: buildCompositions,
    40(root) {
      const services = [root.need('compositions'), ...root.contributions('sceneSourceOwners')]
      root.provide('sceneSources', createCompositeSceneSourceResolver({ services }))
    },
    41: buildMainScene,
    58: buildDirections,
  },
}
