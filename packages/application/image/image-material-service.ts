import { codedError } from '#contracts/core/coded-error.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import { imageUrl, type ImageCardFrame, type ImageEvent, type ImageReadyEvent } from '#contracts/material/image-event.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { isLiveMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { assertImageSourcePort } from '#ports/core/port-checks.ts'
import type { ImageSource, PreparedImage } from '#ports/image/image-sources.ts'
import { settlesWithin } from '../core/patiently.ts'
import { createPublisher } from '../core/publisher.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'

export interface ImageMaterialServiceOptions {
  readonly source: ImageSource
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial?: (materialId: string) => Promise<unknown>
}

/** A picture that is there does not wait longer for a disk to say whether its file has changed. */
const LOOK_MS = 250

/** The single pictures of the open project. A picture looks the same wherever it is shown. */
export function createImageMaterialService({
  source,
  projectCoordinator,
  idFactory,
  removeMaterial,
}: ImageMaterialServiceOptions) {
  assertImageSourcePort(source)
  if (typeof projectCoordinator?.updateActive !== 'function')
    throw new TypeError('Нужен ProjectStateCoordinator с updateActive().')

  const events = createPublisher<ImageEvent>()
  const library = createMaterialLibrary({
    kind: 'image',
    domain: 'image',
    projectCoordinator,
    idFactory,
    publish: events.publish,
    load: ({ source: { lastKnownPath = '' } }) => source.prepare(lastKnownPath),
    // Other programs read these.
    takesLong: ({ source }) => ['bmp', 'heic', 'heif'].includes(fileExtension(source.lastKnownPath ?? '')),
    relocate: (image, { source: { lastKnownPath } }) => lastKnownPath && image.relocate(lastKnownPath),
    close: (image) => image.dispose(),
    createMaterial,
    readyEvent,
    failureCode: 'IMAGE_IMPORT_FAILED',
  })
  let disposed = false

  function assertOpen(): void {
    if (disposed) throw codedError('IMAGE_SERVICE_DISPOSED', 'IMAGE_SERVICE_DISPOSED')
  }

  async function importImage(payload: MaterialImportPayload): Promise<ImageReadyEvent> {
    assertOpen()
    return library.importMaterial(payload)
  }

  async function removeImage({ materialId }: { readonly materialId: string }): Promise<MaterialRemovedEvent<'image'>> {
    assertOpen()
    if (!removeMaterial) throw codedError('IMAGE_REMOVE_OWNER_UNAVAILABLE', 'IMAGE_REMOVE_OWNER_UNAVAILABLE')
    if (!library.find(materialId)) throw codedError('IMAGE_MATERIAL_NOT_FOUND', 'IMAGE_MATERIAL_NOT_FOUND')
    return library.remove(materialId, removeMaterial)
  }

  /** Whoever puts a picture on Preview is to see its file as it is now, and its card with it. */
  async function followFile(materialId: string): Promise<void> {
    const image = library.loaded.get(materialId)
    const place = library.find(materialId)?.source.lastKnownPath
    if (!image || !place) return
    const look = image.isOutdated()
    if (!(await settlesWithin(look, LOOK_MS)) || !(await look)) return
    // It may be half copied: until it can be read there is only the former one.
    const next = await source.prepare(place).catch(() => undefined)
    const material = library.loaded.get(materialId) === image && library.find(materialId)
    if (next && material) library.adopt(material, next)
    await (material ? next && image : next)?.dispose()
  }

  async function resolveSceneSource(
    materialId: string,
    { surface = 'preview', sourceSurface = surface }: SceneSourceRequest = {},
  ): Promise<SceneSource | null> {
    if (surface === sourceSurface && !isLiveMaterialSurface(surface)) await followFile(materialId)
    const image = library.loaded.get(materialId)
    if (!image) return null
    await image.assertAvailable()
    const settings = library.find(materialId)?.settings ?? {}
    const { width, height } = image
    const presentation = Object.freeze({ kind: 'image', width, height, url: addressOf(materialId, image), settings })
    return Object.freeze({ materialId, kind: 'image', presentation })
  }

  return Object.freeze({
    importImage,
    removeImage,
    releaseMaterial: library.releaseMaterial,
    synchronizeProject: library.synchronizeProject,
    resolveSceneSource,
    whenPrepared: library.whenPrepared,
    currentEvents: library.currentEvents,
    /** The file that pages read. */
    getRuntimeLocation: (materialId: string) => library.loaded.get(materialId)?.runtimeLocation,
    subscribe: events.subscribe,
    dispose(): void {
      disposed = true
      library.dispose()
      events.dispose()
    },
  })
}

export type ImageMaterialService = ReturnType<typeof createImageMaterialService>

/** Pages keep a picture that they show by its address: one that was saved anew needs another. */
const addressOf = (materialId: string, { fingerprint }: PreparedImage) => `${imageUrl(materialId)}/${fingerprint}`

function cardFrame(materialId: string, image: PreparedImage): ImageCardFrame {
  const { width, height, thumbnailUrl, format } = image
  const moving = format === 'gif' && { motionThumbnailUrl: `${addressOf(materialId, image)}?variant=motion-thumbnail` }
  return { width, height, thumbnailUrl, ...moving }
}

function readyEvent(image: PreparedImage, material: Material): ImageReadyEvent {
  return { type: 'image.ready.v1', material, frame: cardFrame(material.id, image) }
}

function createMaterial(id: string, { fingerprint }: PreparedImage, location: string): Material {
  return {
    id,
    kind: 'image',
    name: location.slice(location.lastIndexOf('/') + 1),
    source: { uri: `external-file:${id}`, fingerprint, lastKnownPath: location },
    settings: { ...DEFAULT_PICTURE_SETTINGS },
  }
}
