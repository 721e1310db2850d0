import { createPresentationCommandHandler } from '#application/presentation/presentation-command-handler.ts'
import {
  createPresentationMaterialService,
  type LiveSourceWish,
  type PresentationMaterialService,
} from '#application/presentation/presentation-material-service.ts'
import { followPhysicalSurfaces } from '#application/scene/follow-physical-surfaces.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { CommandEnvelope } from '#contracts/core/envelopes.ts'
import { isLiveMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { presentationScheme } from '../../adapters/media-schemes/frame-file-scheme.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    presentations: PresentationMaterialService
  }
}

const LIVE_RATE = 30
const PREVIEW_RATE = 5

function buildPresentations(root: Root): void {
  const { removeMaterial, removeMaterials } = root.need('materialRemoval')
  const presentations = createPresentationMaterialService({
    controller: root.need('presentationController'),
    projectCoordinator: root.need('projectCoordinator'),
    idFactory: root.idFactory,
    onMaterialChanged: root.need('surfaceRefresh'),
    removeMaterial,
    clearScenes: (materialId) => removeMaterials([materialId], { keepMaterials: true }),
    prepareLiveSource: ({ captureId, surface, aspectRatio }: LiveSourceWish) =>
      root
        .need('nativeCapture')
        .prepare(captureId, isLiveMaterialSurface(surface) ? LIVE_RATE : PREVIEW_RATE, 'bgra', 0, aspectRatio),
    releaseLiveSource: (captureId) =>
      root
        .need('nativeCapture')
        .stop(captureId)
        .catch((error: unknown) => console.error('[LYR2 PPTX CAPTURE END FAILED]', error)),
  })
  root.provide('presentations', presentations)
  root.atShutdown('presentations', 1, presentations.dispose)
  presentations.subscribe((event) => event.type === 'pptx.ready.v1' && root.need('lateMaterials').bringBack(event.material.id))
  root.contribute('sceneSourceOwners', 4, presentations)
  root.contribute('restoreOwners', 4, { name: 'Презентации', restore: presentations.synchronizeProject })
  root.contribute('positionTables', 3, presentations.snapshotPositions)
  root.contribute('materialReleases', 4, { kind: 'presentation', release: async (id) => presentations.releaseMaterial(id) })
  followScenes(root, presentations)

  const { handle } = createPresentationCommandHandler({ service: presentations })
  const run = (command: CommandEnvelope) => handle(root.need('mapSurfaceCommand')(command))
  root.contribute('shellRequests', 7, { channel: CHANNEL.presentationCommand, run })
  root.contribute('shellRequests', 7, {
    channel: CHANNEL.presentationExportPdf,
    run: (materialId: string) =>
      presentations.exportPdf({ materialId, chooseDestination: root.need('fileDialogs').savePresentationPdf }),
  })
  root.contribute('shellEvents', 7, { channel: CHANNEL.presentationEvent, source: presentations })
  root.contribute('missedEvents', 4, { channel: CHANNEL.presentationEvent, list: presentations.currentEvents })
  const { fetchFile } = root.shell.schemes
  const handler = presentationScheme({ getFrame: presentations.getFrame, fetchFile })
  root.contribute('mediaAddresses', 4, { scheme: 'lyr-pptx', handler })
}

function followScenes(root: Root, presentations: PresentationMaterialService): void {
  root.contribute('sceneActivations', 2, { everyDirection: false, prepare: presentations.prepareSceneActivation })
  root.contribute('physicalSoundOwners', 1, presentations.physicalSound)
  root.contribute('sceneFollowers', 3, (event) => {
    presentations.commitScene(event)
    if (event.type === 'scene.program.committed.v1') presentations.handleProgramChange(event.scene.programMaterialId)
  })
  root.contribute('streamSceneFollowers', 3, presentations.commitStreamScene)
  root.contribute('directionFollowers', 4, followPhysicalSurfaces(presentations))
  root.contribute('turningPages', 3, presentations.isTurning)
}

export const presentationsSection: MainSection = {
  name: 'presentations',
  steps: { 25: buildPresentations },
}
