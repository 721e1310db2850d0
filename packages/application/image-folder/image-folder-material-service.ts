import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { ImageFolderCommand } from '#contracts/material/image-folder-command.ts'
import type {
  ImageFolderEvent,
  ImageFolderFrame,
  ImageFolderItemEvent,
  ImageFolderPlaybackEvent,
  ImageFolderReadyEvent,
  ImageFolderRemovedEvent,
  ImageFolderSettingsEvent,
} from '#contracts/material/image-folder-event.ts'
import type { MaterialFailure } from '#contracts/material/image-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { isMaterialSurface, MATERIAL_SURFACES, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { assertImageFolderSourcePort, assertImageSourcePort } from '#ports/core/port-checks.ts'
import type { ImageFolderListing, ImageFolderSource, ImageSource } from '#ports/image/image-sources.ts'
import { createMaterialOperationScope, type MaterialOperationToken } from '../core/material-operation-scope.ts'
import { publishEvent } from '../core/publish-event.ts'
import { appendMaterialToCatalogue, captureMaterialImportTarget } from '../material/material-import-target.ts'
import { createPageSessions, shownPage, type PageSessions } from '../material/page-session.ts'
import { createPageShows, type PagedMaterial, type RefreshSurface } from '../material/page-shows.ts'
import { restoreMaterials } from '../material/restore-materials.ts'
import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { createFolderPictures, type FolderPictures } from './folder-pictures.ts'

export interface ImageFolderMaterialServiceOptions {
  readonly folders: ImageFolderSource
  readonly images: ImageSource
  readonly projectCoordinator: Pick<ProjectStateCoordinator, 'snapshot' | 'updateActive' | 'sessionToken'>
  readonly idFactory: () => string
  readonly onMaterialChanged?: RefreshSurface
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial?: (materialId: string) => Promise<unknown>
  readonly random?: () => number
}

type Payload<Type extends ImageFolderCommand['type']> = Extract<ImageFolderCommand, { type: Type }>['payload']

interface LoadedImageFolder extends PagedMaterial {
  readonly listing: ImageFolderListing
  readonly pictures: FolderPictures
}

const refuse = (code: string, message: string) => codedError(`IMAGE_FOLDER_${code}`, message)
const notReady = () => refuse('NOT_READY', 'Папка изображений не готова.')

/** The image folders of the open project: slide shows that stand on a picture of their own on every surface. */
export function createImageFolderMaterialService({
  folders: folderSource,
  images,
  projectCoordinator,
  idFactory,
  onMaterialChanged = () => {},
  removeMaterial,
  random,
}: ImageFolderMaterialServiceOptions) {
  assertImageFolderSourcePort(folderSource)
  assertImageSourcePort(images)

  const folders = new Map<string, LoadedImageFolder>()
  /** Of folders that could not be loaded. */
  const failures = new Map<string, MaterialFailure>()
  const subscribers = new Set<(event: ImageFolderEvent) => unknown>()
  const scope = createMaterialOperationScope(projectCoordinator)
  let disposed = false

  const publish = (event: ImageFolderEvent): void => publishEvent(subscribers, event)

  function findMaterial(materialId: string, project = projectCoordinator.snapshot()): Material | undefined {
    return project?.workspace.materials.find(({ id, kind }) => id === materialId && kind === 'image-folder')
  }

  function requireMaterial(materialId: string, project: ProjectDocument): Material {
    const material = findMaterial(materialId, project)
    if (!material) throw refuse('MISSING', 'Материал отсутствует.')
    return material
  }

  const shows = createPageShows({
    materials: folders,
    findMaterial: (materialId) => findMaterial(materialId),
    onMaterialChanged,
    presentation: { kind: 'image-folder', pageField: 'index' },
    superseded: ['IMAGE_FOLDER_SELECTION_SUPERSEDED', 'Выбор фотографии устарел.'],
    onTurned: publishTurned,
    onPlaybackChanged: publishPlayback,
    onPlaybackFailed: (materialId, surface, error) => publishFailure(materialId, error, 'IMAGE_FOLDER_PLAYBACK_FAILED', surface),
    random,
  })

  function publishFailure(
    materialId: string,
    error: unknown,
    code = 'IMAGE_FOLDER_IMPORT_FAILED',
    surface?: MaterialSurface,
  ): void {
    const failure = { code: errorCode(error) ?? code, message: errorMessage(error) }
    if (!surface) failures.set(materialId, failure)
    publish({ type: 'image-folder.failed.v1', materialId, ...(surface && { surface }), error: failure })
  }

  /** What the surface shows now. Nothing is told of a folder that has left the project. */
  function publishSurface<Event extends ImageFolderItemEvent | ImageFolderPlaybackEvent>(
    type: Event['type'],
    materialId: string,
    surface: MaterialSurface,
  ): Event | undefined {
    const folder = folders.get(materialId)
    const material = findMaterial(materialId)
    if (!folder || !material) return undefined
    const event = { type, material, ...surfaceOf(folder, surface) } as Event
    publish(event)
    return event
  }

  function publishTurned(folder: LoadedImageFolder, surface: MaterialSurface, isSearch: boolean) {
    // Shows mostly go on to the next picture: it is ready by then.
    const { page } = folder.sessions[surface]
    if (!isSearch && page < folder.pageCount) folder.prepare(page + 1).catch(() => {})
    const type = isSearch ? 'image-folder.scrub.preview.v1' : 'image-folder.item.changed.v1'
    return publishSurface<ImageFolderItemEvent>(type, folder.id, surface)
  }

  function publishPlayback(materialId: string, surface: MaterialSurface): ImageFolderPlaybackEvent | undefined {
    return publishSurface<ImageFolderPlaybackEvent>('image-folder.playback.changed.v1', materialId, surface)
  }

  function publishReady(folder: LoadedImageFolder, material: Material): ImageFolderReadyEvent {
    folders.set(folder.id, folder)
    const event = readyEvent(folder, material)
    publish(event)
    return event
  }

  /** What somebody has to hear who was not there before. */
  function currentEvents(): ImageFolderEvent[] {
    const { materials = [] } = projectCoordinator.snapshot()?.workspace ?? {}
    const own = materials.filter(({ kind }) => kind === 'image-folder')
    return own.flatMap((material): ImageFolderEvent[] => {
      const folder = folders.get(material.id)
      const error = failures.get(material.id)
      if (!folder) return [error ? { type: 'image-folder.failed.v1', materialId: material.id, error } : preparingEvent(material)]
      const stages = (['program', 'preview'] as const).map((surface) => surfaceOf(folder, surface))
      return [
        readyEvent(folder, material),
        ...stages.map((stage) => ({ type: 'image-folder.playback.changed.v1' as const, material, ...stage })),
      ]
    })
  }

  /** Lists the folder and prepares its first picture and those that surfaces stand on. */
  async function load(
    id: string,
    token: MaterialOperationToken,
    { lastKnownPath = '', itemPaths }: Partial<Material['source']>,
    positions: Readonly<Record<string, unknown>> = {},
  ): Promise<LoadedImageFolder> {
    const listing = await folderSource.list(lastKnownPath, { itemPaths: itemPaths ?? null })
    const { items } = listing
    const sessions = createPageSessions((surface) => savedIndex(positions[surface], items.length))
    const pictures = createFolderPictures({ items, images, shown: () => shownPages(sessions) })
    try {
      await Promise.all([...new Set([1, ...shownPages(sessions)])].map(pictures.prepare))
      scope.assertCurrent(token)
    } catch (error) {
      pictures.close()
      throw error
    }
    return Object.freeze({ id, listing, pictures, sessions, pageCount: items.length, prepare: pictures.prepare })
  }

  async function importFolder({ location, catalogScope = 'studio' }: MaterialImportPayload): Promise<ImageFolderReadyEvent> {
    if (disposed) throw refuse('SERVICE_DISPOSED', 'Сервис папок закрыт.')
    const token = scope.begin()
    const target = captureMaterialImportTarget(projectCoordinator.snapshot(), catalogScope)
    const id = idFactory()
    publish({ type: 'image-folder.preparing.v1', materialId: id, location })
    let folder: LoadedImageFolder | undefined
    try {
      folder = await load(id, token, { lastKnownPath: location })
      const material = newMaterial(id, folder.listing)
      projectCoordinator.updateActive((document) => appendMaterialToCatalogue(document, material, target))
      return publishReady(folder, material)
    } catch (error) {
      folder?.pictures.close()
      if (scope.current(token)) publishFailure(id, error)
      throw error
    }
  }

  async function synchronizeProject(project: ProjectDocument, { signal }: { readonly signal?: AbortSignal } = {}): Promise<void> {
    if (signal?.aborted) return
    scope.invalidate()
    const token = scope.begin()
    const isCurrent = () => scope.current(token)
    shows.reset()
    closeFolders()
    publish({ type: 'image-folder.library.reset.v1' })

    async function restore({ id, source, positions }: Material): Promise<void> {
      try {
        const folder = await load(id, token, source, positions)
        // The operator may have removed the folder or edited it since the project was opened.
        const material = findMaterial(id)
        if (material) publishReady(folder, material)
        else folder.pictures.close()
      } catch (error) {
        if (isCurrent() && findMaterial(id)) publishFailure(id, error)
      }
    }

    const announce = (material: Material) => publish(preparingEvent(material))
    await restoreMaterials(project, { kind: 'image-folder', isCurrent, announce, restore })
  }

  async function selectItem({
    materialId,
    index,
    surface,
    purpose,
  }: Payload<'image-folder.item.select.v1'>): Promise<ImageFolderItemEvent | undefined> {
    const folder = folders.get(materialId)
    if (!folder || !isMaterialSurface(surface)) throw notReady()
    if (!(index >= 1 && index <= folder.pageCount))
      throw codedError('IMAGE_FOLDER_INDEX_OUT_OF_RANGE', 'Изображение отсутствует.', { details: { index } })
    return shows.turnTo(folder, surface, index, { isSearch: purpose === 'scrub-preview' })
  }

  async function controlPlayback({
    materialId,
    action,
    surface,
  }: Payload<'image-folder.playback.control.v1'>): Promise<ImageFolderPlaybackEvent | ImageFolderSettingsEvent | undefined> {
    const folder = folders.get(materialId)
    if (!folder) throw notReady()
    if (action === 'toggle-loop')
      return updateSettings({ materialId, patch: { loop: findMaterial(materialId)?.settings.loop !== true } })
    if (!isMaterialSurface(surface)) throw refuse('SURFACE_INVALID', 'Неизвестная поверхность.')
    await shows.control(folder, surface, action)
    return publishPlayback(materialId, surface)
  }

  function updateSettings({ materialId, patch }: Payload<'image-folder.settings.update.v1'>): ImageFolderSettingsEvent {
    const folder = folders.get(materialId)
    if (!folder) throw notReady()
    const project = projectCoordinator.updateActive((document) => {
      Object.assign(requireMaterial(materialId, document).settings, patch)
    })
    shows.settingsChanged(folder, patch)
    const material = requireMaterial(materialId, project)
    const event: ImageFolderSettingsEvent = { type: 'image-folder.settings.changed.v1', material }
    publish(event)
    return event
  }

  async function removeFolder({ materialId }: { readonly materialId: string }): Promise<ImageFolderRemovedEvent> {
    if (!removeMaterial) throw refuse('REMOVE_OWNER_UNAVAILABLE', 'Удаление недоступно.')
    if (!findMaterial(materialId)) throw refuse('MISSING', 'Папка отсутствует в проекте.')
    await removeMaterial(materialId)
    const event: ImageFolderRemovedEvent = { type: 'image-folder.removed.v1', materialId }
    if (folders.has(materialId)) releaseMaterial(materialId)
    else publish(event)
    return event
  }

  /** Lets go of a folder that left the project by other ways. */
  function releaseMaterial(materialId: string): void {
    const folder = folders.get(materialId)
    if (!folder) return
    closeFolder(folder)
    publish({ type: 'image-folder.removed.v1', materialId })
  }

  function closeFolder(folder: LoadedImageFolder): void {
    folders.delete(folder.id)
    shows.end(folder)
    folder.pictures.close()
  }

  function closeFolders(): void {
    for (const folder of folders.values()) closeFolder(folder)
    failures.clear()
  }

  async function resolveSceneSource(
    materialId: string,
    { surface = 'preview', sourceSurface = surface }: SceneSourceRequest = {},
  ): Promise<SceneSource | null> {
    const folder = folders.get(materialId)
    const session = folder?.sessions[sourceSurface]
    const settings = findMaterial(materialId)?.settings
    if (!folder || !session || !settings) return null
    const index = shownPage(session)
    const picture = folder.pictures.get(index)
    if (!picture) return null
    await picture.assertAvailable()
    const presentation = Object.freeze({
      kind: 'image-folder',
      index,
      count: folder.pageCount,
      width: picture.width,
      height: picture.height,
      url: pictureUrl(materialId, surface, index),
      settings: session.scrubPage === undefined ? settings : { ...settings, transitionType: 'cut', transitionDurationMs: 0 },
    })
    return Object.freeze({ materialId, kind: 'image-folder', presentation })
  }

  /** The file of a prepared picture. */
  function getRuntimeLocation(materialId: string, surface: string, index: number): string | undefined {
    return isMaterialSurface(surface) ? folders.get(materialId)?.pictures.get(index)?.runtimeLocation : undefined
  }

  function getSurfaceState(materialId: string, surface: string) {
    const folder = folders.get(materialId)
    if (!folder || !isMaterialSurface(surface)) return undefined
    const { page, playing } = folder.sessions[surface]
    return { index: page, count: folder.pageCount, playing }
  }

  /** Where every folder stands, as it is saved with the project. */
  function snapshotPositions(): Record<string, Record<string, number>> {
    return Object.fromEntries(
      [...folders.values()].map(({ id, sessions }) => [
        id,
        Object.fromEntries(MATERIAL_SURFACES.map((surface) => [surface, sessions[surface].page])),
      ]),
    )
  }

  return Object.freeze({
    importFolder,
    selectItem,
    controlPlayback,
    updateSettings,
    removeFolder,
    releaseMaterial,
    synchronizeProject,
    resolveSceneSource,
    currentEvents,
    getRuntimeLocation,
    getSurfaceState,
    snapshotPositions,
    commitScene: shows.commitScene,
    handleProgramChange: shows.handleProgramChange,
    commitStreamScene: shows.commitStreamScene,
    commitPhysicalSurface: shows.commitPhysicalSurface,
    releasePhysicalSurface: shows.releasePhysicalSurface,
    subscribe(listener: (event: ImageFolderEvent) => unknown) {
      subscribers.add(listener)
      return () => void subscribers.delete(listener)
    },
    dispose(): void {
      if (disposed) return
      disposed = true
      scope.dispose()
      closeFolders()
      subscribers.clear()
    },
  })
}

export type ImageFolderMaterialService = ReturnType<typeof createImageFolderMaterialService>

const pictureUrl = (materialId: string, surface: MaterialSurface, index: number): string =>
  `lyr-image-folder://frame/${encodeURIComponent(materialId)}/${surface}/${index}`

const shownPages = (sessions: PageSessions): ReadonlySet<number> =>
  new Set(Object.values(sessions).flatMap(({ page, scrubPage = page }) => [page, scrubPage]))

/** A project may have been saved with more pictures than the folder holds now. */
const savedIndex = (position: unknown, count: number): number => Math.min(count, Math.max(1, Math.trunc(toNumber(position)) || 1))

function frameOf({ id, listing, pictures, sessions, pageCount }: LoadedImageFolder, surface: MaterialSurface) {
  const index = shownPage(sessions[surface])
  const picture = pictures.get(index)
  if (!picture) return undefined
  const { width, height, thumbnailUrl, format } = picture
  const url = pictureUrl(id, surface, index)
  const frame: ImageFolderFrame = {
    index,
    count: pageCount,
    name: listing.items[index - 1]?.name ?? '',
    width,
    height,
    thumbnailUrl,
    url,
    ...(format === 'gif' && { motionThumbnailUrl: `${url}?variant=motion-thumbnail` }),
  }
  return frame
}

const surfaceOf = (folder: LoadedImageFolder, surface: MaterialSurface) => ({
  surface,
  playing: folder.sessions[surface].playing,
  frame: frameOf(folder, surface),
})

const preparingEvent = ({ id, source }: Material): ImageFolderEvent => ({
  type: 'image-folder.preparing.v1',
  materialId: id,
  location: source.lastKnownPath ?? '',
})

const readyEvent = (folder: LoadedImageFolder, material: Material): ImageFolderReadyEvent => ({
  type: 'image-folder.ready.v1',
  material,
  frame: frameOf(folder, 'preview'),
  playing: false,
})

function newMaterial(id: string, { location, name, items }: ImageFolderListing): Material {
  return {
    id,
    kind: 'image-folder',
    name: `${name} · ${items.length} фото`,
    source: { uri: `external-folder:${id}`, lastKnownPath: location },
    settings: {
      ...DEFAULT_PICTURE_SETTINGS,
      autoplay: false,
      intervalMs: 5000,
      loop: false,
      shuffle: false,
      transitionType: 'cut',
      transitionDurationMs: 500,
      itemCount: items.length,
    },
  }
}
