import { codedError, failureOf } from '#contracts/core/coded-error.ts'
import type { ImageFolderCommand } from '#contracts/material/image-folder-command.ts'
import type {
  ImageFolderEvent,
  ImageFolderFrame,
  ImageFolderItemEvent,
  ImageFolderPlaybackEvent,
  ImageFolderReadyEvent,
  ImageFolderSettingsEvent,
} from '#contracts/material/image-folder-event.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { isMaterialSurface, MATERIAL_SURFACES, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { assertImageFolderSourcePort, assertImageSourcePort } from '#ports/core/port-checks.ts'
import type { ImageFolderListing, ImageFolderSource, ImageSource } from '#ports/image/image-sources.ts'
import { createPublisher } from '../core/publisher.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'
import { createPageSessions, shownPage, shownPages, turnSettings } from '../material/page-session.ts'
import { createPageShows, type PagedMaterial, type RefreshSurface } from '../material/page-shows.ts'
import { createFolderPictures, type FolderPictures } from './folder-pictures.ts'

export interface ImageFolderMaterialServiceOptions {
  readonly folders: ImageFolderSource
  readonly images: ImageSource
  readonly projectCoordinator: MaterialProject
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

function requireMaterial(materialId: string, { workspace }: ProjectDocument): Material {
  const material = workspace.materials.find(({ id, kind }) => id === materialId && kind === 'image-folder')
  if (!material) throw refuse('MISSING', 'Материал отсутствует.')
  return material
}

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

  const events = createPublisher<ImageFolderEvent>()
  const { publish } = events
  const library = createMaterialLibrary({
    kind: 'image-folder',
    domain: 'image-folder',
    projectCoordinator,
    idFactory,
    publish,
    load,
    relocate: ({ pictures, pageCount }, { source: { itemPaths } }) => {
      // With more or fewer it is another show, which begins when the project is opened again.
      if (itemPaths?.length === pageCount) pictures.relocate(itemPaths)
    },
    close,
    createMaterial,
    readyEvent,
    failureCode: 'IMAGE_FOLDER_IMPORT_FAILED',
  })
  const { loaded: folders, find: findMaterial } = library
  let disposed = false

  const shows = createPageShows({
    materials: folders,
    findMaterial,
    onMaterialChanged,
    presentation: { kind: 'image-folder', pageField: 'index' },
    superseded: ['IMAGE_FOLDER_SELECTION_SUPERSEDED', 'Выбор фотографии устарел.'],
    onTurned: publishTurned,
    onPlaybackChanged: publishPlayback,
    onPlaybackFailed: publishFailure,
    onPassedOver: publishFailure,
    random,
  })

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

  function publishFailure(materialId: string, surface: MaterialSurface, error: unknown): void {
    const failure = failureOf(error, 'IMAGE_FOLDER_PLAYBACK_FAILED')
    publish({ type: 'image-folder.failed.v1', materialId, surface, error: failure })
  }

  function publishPlayback(materialId: string, surface: MaterialSurface): ImageFolderPlaybackEvent | undefined {
    return publishSurface<ImageFolderPlaybackEvent>('image-folder.playback.changed.v1', materialId, surface)
  }

  /** What somebody has to hear who was not there before. */
  function currentEvents(): ImageFolderEvent[] {
    return library.currentEvents().flatMap((event): ImageFolderEvent[] => {
      const folder = event.type === 'image-folder.ready.v1' && folders.get(event.material.id)
      if (!folder) return [event]
      const { material } = event
      const playback = (surface: MaterialSurface) =>
        ({ type: 'image-folder.playback.changed.v1', material, ...surfaceOf(folder, surface) }) as const
      return [event, playback('program'), playback('preview')]
    })
  }

  /** Lists the folder and prepares its first picture and those that surfaces stand on, or the next ones that can be shown. */
  async function load({
    id,
    source: { lastKnownPath = '', itemPaths },
    positions = {},
  }: Pick<Material, 'id' | 'source' | 'positions'>): Promise<LoadedImageFolder> {
    // Projects of the previous generation hold an empty list where nothing was chosen.
    const listing = await folderSource.list(lastKnownPath, { itemPaths: itemPaths?.length ? itemPaths : null })
    const { items } = listing
    const sessions = createPageSessions((surface) => savedIndex(positions[surface], items.length))
    const pictures = createFolderPictures({ items, images, shown: () => shownPages(sessions) })
    try {
      const wanted = [...new Set([1, ...shownPages(sessions)])]
      const found = await Promise.all(wanted.map((index) => prepareFrom(pictures, index, items.length)))
      for (const session of Object.values(sessions)) session.page = found[wanted.indexOf(session.page)] ?? 1
    } catch (error) {
      pictures.close()
      throw error
    }
    const isPrepared = (index: number) => pictures.get(index) !== undefined
    return Object.freeze({ id, listing, pictures, sessions, pageCount: items.length, isPrepared, prepare: pictures.prepare })
  }

  async function prepareFrom(pictures: FolderPictures, wanted: number, count: number): Promise<number> {
    for (let step = 0; ; step++) {
      const index = ((wanted - 1 + step) % count) + 1
      try {
        await pictures.prepare(index)
        return index
      } catch (error) {
        if (isFileSilence(error) || step === count - 1) throw error
      }
    }
  }

  function close(folder: LoadedImageFolder): void {
    shows.end(folder)
    folder.pictures.close()
  }

  async function importFolder(payload: MaterialImportPayload): Promise<ImageFolderReadyEvent> {
    if (disposed) throw refuse('SERVICE_DISPOSED', 'Сервис папок закрыт.')
    return library.importMaterial(payload)
  }

  async function synchronizeProject(project: ProjectDocument, options: { readonly signal?: AbortSignal } = {}): Promise<void> {
    if (options.signal?.aborted) return
    shows.reset()
    await library.synchronizeProject(project, options)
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
    return purpose === 'scrub-preview'
      ? shows.turnTo(folder, surface, index, { isSearch: true })
      : shows.stepTo(folder, surface, index)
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

  async function removeFolder({ materialId }: { readonly materialId: string }): Promise<MaterialRemovedEvent<'image-folder'>> {
    if (!removeMaterial) throw refuse('REMOVE_OWNER_UNAVAILABLE', 'Удаление недоступно.')
    if (!findMaterial(materialId)) throw refuse('MISSING', 'Папка отсутствует в проекте.')
    return library.remove(materialId, removeMaterial)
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
      settings: turnSettings(session, settings),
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
    releaseMaterial: library.releaseMaterial,
    synchronizeProject,
    resolveSceneSource,
    whenPrepared: library.whenPrepared,
    currentEvents,
    getRuntimeLocation,
    getSurfaceState,
    snapshotPositions,
    commitScene: shows.commitScene,
    handleProgramChange: shows.handleProgramChange,
    commitStreamScene: shows.commitStreamScene,
    commitPhysicalSurface: shows.commitPhysicalSurface,
    releasePhysicalSurface: shows.releasePhysicalSurface,
    subscribe: events.subscribe,
    dispose(): void {
      disposed = true
      library.dispose()
      events.dispose()
    },
  })
}

export type ImageFolderMaterialService = ReturnType<typeof createImageFolderMaterialService>

const pictureUrl = (materialId: string, surface: MaterialSurface, index: number): string =>
  `lyr-image-folder://frame/${encodeURIComponent(materialId)}/${surface}/${index}`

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

function readyEvent(folder: LoadedImageFolder, material: Material): ImageFolderReadyEvent {
  return { type: 'image-folder.ready.v1', material, frame: frameOf(folder, 'preview'), playing: false }
}

function createMaterial(id: string, { listing: { location, name, items } }: LoadedImageFolder): Material {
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
