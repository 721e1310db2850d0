import { fileURLToPath } from 'node:url'
import { removeAbandonedWorkFolders } from '#adapters/files/work-folder.ts'
import { imageFolderLister } from '#adapters/image/image-folder-lister.ts'
import { createImageSource } from '#adapters/image/image-source.ts'
import { createImageThumbnailer, IMAGE_WORK_FOLDERS, MAX_PROCESS_BYTES } from '#adapters/image/image-thumbnailer.ts'
import { createThumbnailProcesses } from '#adapters/image/thumbnail-processes.ts'
import { createImageFolderCommandHandler } from '#application/image-folder/image-folder-command-handler.ts'
import {
  createImageFolderMaterialService,
  type ImageFolderMaterialService,
} from '#application/image-folder/image-folder-material-service.ts'
import { createImageCommandHandler } from '#application/image/image-command-handler.ts'
import { createImageMaterialService, type ImageMaterialService } from '#application/image/image-material-service.ts'
import { createPrepareAhead } from '#application/image/prepare-ahead.ts'
import { followPhysicalSurfaces } from '#application/scene/follow-physical-surfaces.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { CommandEnvelope } from '#contracts/core/envelopes.ts'
import type { StreamSceneEvent } from '#contracts/scene/stream-scene-event.ts'
import { shownMaterials } from '#domain/scene/shown-materials.ts'
import type { ImageSource } from '#ports/image/image-sources.ts'
import { imageFolderScheme, imageScheme, type PictureVariants } from '../../adapters/media-schemes/image-scheme.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    imageSource: ImageSource
    images: ImageMaterialService
    imageFolders: ImageFolderMaterialService
  }
  interface Registries {
    /** Who follows the scene of the stream. */
    streamSceneFollowers: (event: StreamSceneEvent) => unknown
  }
}

function buildImageSource(root: Root): void {
  const script = fileURLToPath(new URL('./thumbnail-worker.js', import.meta.url))
  const processes = createThumbnailProcesses({ script, maxBytes: MAX_PROCESS_BYTES })
  const source = createImageSource({ thumbnailer: createImageThumbnailer({ processes }) })
  root.provide('imageSource', source)
  removeAbandonedWorkFolders(IMAGE_WORK_FOLDERS).catch((error: unknown) => console.error('[LYR2 IMAGE CLEANUP FAILED]', error))
  root.provide('imageFolderSource', imageFolderLister)
  root.atShutdown('media', 1, source.dispose, { together: true })
}

/** The page names the surfaces of the direction it shows; services know each by a name of its own. */
const withOwnSurface =
  (root: Root, handle: (command: unknown) => unknown) =>
  (command: CommandEnvelope): unknown =>
    handle(root.need('mapSurfaceCommand')(command))

function buildImages(root: Root): void {
  const ahead = createPrepareAhead({ source: root.need('imageSource') })
  root.contribute('chosenMaterials', 1, (selections) =>
    ahead.expect(selections.flatMap((one) => ('kind' in one && one.kind === 'image' ? [one.location] : []))),
  )
  root.atShutdown('media', 1, ahead.forget, { together: true })
  const images = createImageMaterialService({
    source: ahead,
    projectCoordinator: root.need('projectCoordinator'),
    idFactory: root.idFactory,
    removeMaterial: root.need('materialRemoval').removeMaterial,
  })
  root.provide('images', images)
  root.atShutdown('media', 1, images.dispose, { together: true })
  images.subscribe((event) => event.type === 'image.ready.v1' && root.need('lateMaterials').bringBack(event.material.id))
  root.contribute('sceneSourceOwners', 1, images)
  root.contribute('restoreOwners', 2, {
    name: 'Изображения',
    restore(project, options) {
      const shown = shownMaterials(project)
      const others = project.workspace.materials.filter(({ id, kind }) => kind === 'image' && !shown.has(id))
      ahead.forget()
      ahead.expect(others.flatMap(({ source }) => source.lastKnownPath ?? []))
      return images.synchronizeProject(project, options)
    },
  })
  root.contribute('materialReleases', 1, { kind: 'image', release: async (id) => images.releaseMaterial(id) })

  const { handle } = createImageCommandHandler({ service: images })
  root.contribute('shellRequests', 4, { channel: CHANNEL.imageCommand, run: handle })
  root.contribute('shellRequests', 4, { channel: CHANNEL.imageDialog, run: () => root.need('fileDialogs').openImage() })
  root.contribute('shellEvents', 4, { channel: CHANNEL.imageEvent, source: images })
  root.contribute('missedEvents', 1, { channel: CHANNEL.imageEvent, list: images.currentEvents })
  const handler = imageScheme({ getRuntimeLocation: images.getRuntimeLocation, ...pictureVariants(root) })
  root.contribute('mediaAddresses', 1, { scheme: 'lyr-image', handler })
}

const pictureVariants = (root: Root): PictureVariants => ({
  motionThumbnail: root.need('videoSource').motionThumbnail,
  stageCopy: (path) => root.find('pictureReader')?.read('copy', { path }),
})

function buildImageFolders(root: Root): void {
  const folders = createImageFolderMaterialService({
    folders: root.need('imageFolderSource'),
    images: root.need('imageSource'),
    projectCoordinator: root.need('projectCoordinator'),
    idFactory: root.idFactory,
    onMaterialChanged: root.need('surfaceRefresh'),
    removeMaterial: root.need('materialRemoval').removeMaterial,
  })
  root.provide('imageFolders', folders)
  root.atShutdown('media', 1, folders.dispose, { together: true })
  folders.subscribe((event) => event.type === 'image-folder.ready.v1' && root.need('lateMaterials').bringBack(event.material.id))
  root.contribute('sceneSourceOwners', 2, folders)
  root.contribute('restoreOwners', 3, { name: 'Папки фото', restore: folders.synchronizeProject })
  root.contribute('positionTables', 2, folders.snapshotPositions)
  root.contribute('materialReleases', 2, { kind: 'image-folder', release: async (id) => folders.releaseMaterial(id) })
  root.contribute('sceneFollowers', 2, (event) => {
    folders.commitScene(event)
    if (event.type === 'scene.program.committed.v1') folders.handleProgramChange(event.scene.programMaterialId)
  })
  root.contribute('directionFollowers', 2, followPhysicalSurfaces(folders))
  root.contribute('turningPages', 2, (materialId, surface) => folders.getSurfaceState(materialId, surface)?.playing)
  root.contribute('streamSceneFollowers', 2, folders.commitStreamScene)

  const { handle } = createImageFolderCommandHandler({ service: folders })
  root.contribute('shellRequests', 5, { channel: CHANNEL.imageFolderCommand, run: withOwnSurface(root, handle) })
  root.contribute('shellRequests', 5, {
    channel: CHANNEL.imageFolderDialog,
    run: () => root.need('fileDialogs').openImageFolder(),
  })
  root.contribute('shellEvents', 5, { channel: CHANNEL.imageFolderEvent, source: folders })
  root.contribute('missedEvents', 2, { channel: CHANNEL.imageFolderEvent, list: folders.currentEvents })
  const handler = imageFolderScheme({ getRuntimeLocation: folders.getRuntimeLocation, ...pictureVariants(root) })
  root.contribute('mediaAddresses', 2, { scheme: 'lyr-image-folder', handler })
}

export const imagesSection: MainSection = {
  name: 'images',
  steps: { 17: buildImageSource, 18: buildImages, 19: buildImageFolders },
}
