import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type {
  ImageCardFrame,
  ImageEvent,
  ImageReadyEvent,
  ImageRemovedEvent,
  MaterialFailure,
} from '#contracts/material/image-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSource } from '#contracts/scene/scene-source.ts'
import { assertImageSourcePort } from '#ports/core/port-checks.ts'
import type { ImageSource, PreparedImage } from '#ports/image/image-sources.ts'
import { createMaterialOperationScope } from '../core/material-operation-scope.ts'
import { publishEvent } from '../core/publish-event.ts'
import { appendMaterialToCatalogue, captureMaterialImportTarget } from '../material/material-import-target.ts'
import { restoreMaterials } from '../material/restore-materials.ts'
import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'

export interface ImageMaterialServiceOptions {
  readonly source: ImageSource
  readonly projectCoordinator: Pick<ProjectStateCoordinator, 'snapshot' | 'updateActive' | 'sessionToken'>
  readonly idFactory: () => string
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial?: (materialId: string) => Promise<unknown>
}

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

  const images = new Map<string, PreparedImage>()
  const failures = new Map<string, MaterialFailure>()
  const subscribers = new Set<(event: ImageEvent) => unknown>()
  const scope = createMaterialOperationScope(projectCoordinator)
  let disposed = false

  const publish = (event: ImageEvent): void => publishEvent(subscribers, event)

  function findMaterial(project: ProjectDocument | null, materialId: string): Material | undefined {
    return project?.workspace.materials.find(({ id, kind }) => id === materialId && kind === 'image')
  }

  function assertOpen(): void {
    if (disposed) throw codedError('IMAGE_SERVICE_DISPOSED', 'IMAGE_SERVICE_DISPOSED')
  }

  function publishFailure(materialId: string, error: unknown): void {
    const failure = { code: errorCode(error) ?? 'IMAGE_IMPORT_FAILED', message: errorMessage(error) }
    failures.set(materialId, failure)
    publish({ type: 'image.failed.v1', materialId, error: failure })
  }

  function publishReady(image: PreparedImage, material: Material): ImageReadyEvent {
    images.set(material.id, image)
    const event = readyEvent(image, material)
    publish(event)
    return event
  }

  /** What somebody has to hear who was not there before. */
  function currentEvents(): ImageEvent[] {
    const { materials = [] } = projectCoordinator.snapshot()?.workspace ?? {}
    const own = materials.filter(({ kind }) => kind === 'image')
    return own.map((material) => {
      const image = images.get(material.id)
      const error = failures.get(material.id)
      if (image) return readyEvent(image, material)
      return error ? { type: 'image.failed.v1', materialId: material.id, error } : preparingEvent(material)
    })
  }

  async function importImage({ location, catalogScope = 'studio' }: MaterialImportPayload): Promise<ImageReadyEvent> {
    assertOpen()
    const token = scope.begin()
    const target = captureMaterialImportTarget(projectCoordinator.snapshot(), catalogScope)
    const id = idFactory()
    publish({ type: 'image.preparing.v1', materialId: id, location })
    let image: PreparedImage | undefined
    try {
      image = await source.prepare(location)
      scope.assertCurrent(token)
      const material = newMaterial(id, location, image)
      projectCoordinator.updateActive((document) => appendMaterialToCatalogue(document, material, target))
      return publishReady(image, material)
    } catch (error) {
      await image?.dispose()
      if (scope.current(token)) publishFailure(id, error)
      throw error
    }
  }

  async function synchronizeProject(project: ProjectDocument, { signal }: { readonly signal?: AbortSignal } = {}): Promise<void> {
    if (signal?.aborted) return
    scope.invalidate()
    const token = scope.begin()
    const isCurrent = () => scope.current(token)
    publish({ type: 'image.library.reset.v1' })
    disposeImages()

    async function restore({ id, source: { lastKnownPath = '' } }: Material): Promise<void> {
      try {
        const image = await source.prepare(lastKnownPath)
        // The operator may have removed the picture or edited it since the project was opened.
        const material = isCurrent() ? findMaterial(projectCoordinator.snapshot(), id) : undefined
        if (material) publishReady(image, material)
        else await image.dispose()
      } catch (error) {
        if (isCurrent() && findMaterial(projectCoordinator.snapshot(), id)) publishFailure(id, error)
      }
    }

    const announce = (material: Material) => publish(preparingEvent(material))
    await restoreMaterials(project, { kind: 'image', isCurrent, announce, restore })
  }

  async function removeImage({ materialId }: { readonly materialId: string }): Promise<ImageRemovedEvent> {
    assertOpen()
    if (!removeMaterial) throw codedError('IMAGE_REMOVE_OWNER_UNAVAILABLE', 'IMAGE_REMOVE_OWNER_UNAVAILABLE')
    if (!findMaterial(projectCoordinator.snapshot(), materialId))
      throw codedError('IMAGE_MATERIAL_NOT_FOUND', 'IMAGE_MATERIAL_NOT_FOUND')
    await removeMaterial(materialId)
    const event: ImageRemovedEvent = { type: 'image.removed.v1', materialId }
    if (images.has(materialId)) releaseMaterial(materialId)
    else publish(event)
    return event
  }

  /** Lets go of a picture that left the project by other ways. */
  function releaseMaterial(materialId: string): void {
    const image = images.get(materialId)
    if (!image) return
    images.delete(materialId)
    void image.dispose()
    publish({ type: 'image.removed.v1', materialId })
  }

  async function resolveSceneSource(materialId: string): Promise<SceneSource | null> {
    const image = images.get(materialId)
    if (!image) return null
    await image.assertAvailable()
    const settings = findMaterial(projectCoordinator.snapshot(), materialId)?.settings ?? {}
    const { width, height } = image
    const presentation = Object.freeze({ kind: 'image', width, height, url: frameUrl(materialId), settings })
    return Object.freeze({ materialId, kind: 'image', presentation })
  }

  function disposeImages(): void {
    for (const image of images.values()) void image.dispose()
    images.clear()
    failures.clear()
  }

  return Object.freeze({
    importImage,
    removeImage,
    releaseMaterial,
    synchronizeProject,
    resolveSceneSource,
    currentEvents,
    /** The file that pages read. */
    getRuntimeLocation: (materialId: string) => images.get(materialId)?.runtimeLocation,
    subscribe(listener: (event: ImageEvent) => unknown) {
      subscribers.add(listener)
      return () => void subscribers.delete(listener)
    },
    dispose(): void {
      if (disposed) return
      disposed = true
      scope.dispose()
      disposeImages()
      subscribers.clear()
    },
  })
}

export type ImageMaterialService = ReturnType<typeof createImageMaterialService>

const frameUrl = (materialId: string): string => `lyr-image://frame/${encodeURIComponent(materialId)}`

function cardFrame(materialId: string, { width, height, thumbnailUrl, format }: PreparedImage): ImageCardFrame {
  const moving = format === 'gif' && { motionThumbnailUrl: `${frameUrl(materialId)}?variant=motion-thumbnail` }
  return { width, height, thumbnailUrl, ...moving }
}

const readyEvent = (image: PreparedImage, material: Material): ImageReadyEvent => ({
  type: 'image.ready.v1',
  material,
  frame: cardFrame(material.id, image),
})

const preparingEvent = ({ id, source }: Material): ImageEvent => ({
  type: 'image.preparing.v1',
  materialId: id,
  location: source.lastKnownPath ?? '',
})

function newMaterial(id: string, location: string, { fingerprint }: PreparedImage): Material {
  return {
    id,
    kind: 'image',
    name: location.slice(location.lastIndexOf('/') + 1),
    source: { uri: `external-file:${id}`, fingerprint, lastKnownPath: location },
    settings: { ...DEFAULT_PICTURE_SETTINGS },
  }
}
