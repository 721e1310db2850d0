import {
  createImageFolderPlaybackCommand,
  createImageFolderRemoveCommand,
  createImageFolderSelectCommand,
  isImageFolderAction,
} from '#contracts/material/image-folder-command.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import { createPagedLibraryController, type PagedActions, type PagedLibraryPorts } from '../material/paged-library-controller.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import type { PictureTransport } from '../scene/stage-transport-state.ts'

export type ImageFolderActions = PagedActions

export interface ImageFolderLibraryView {
  renderImageFolders(entries: readonly MaterialCardEntry[]): void
  renderImageFolderTransport?(stages: Readonly<Record<DirectionStage, PictureTransport | null>>): void
  bindImageFolderActions(actions: ImageFolderActions): void
}

export interface ImageFolderLibraryOptions extends PagedLibraryPorts {
  readonly view: ImageFolderLibraryView
}

/** The cards of the project's image folders, and the transport of those on Preview and Program. */
export function createImageFolderLibraryController({ view, ...ports }: ImageFolderLibraryOptions) {
  const controller = createPagedLibraryController({
    ...ports,
    domain: 'image-folder',
    turnedEvent: 'image-folder.item.changed.v1',
    fields: ['index', 'count'],
    preparing: 'Подготовка папки…',
    unavailable: 'Папка недоступна',
    commands: {
      remove: (stamp, materialId) => createImageFolderRemoveCommand({ ...stamp, materialId }),
      select: (stamp, { materialId, surface, page: index }, purpose) =>
        createImageFolderSelectCommand({ ...stamp, materialId, index, surface, purpose }),
      control: (stamp, { id: materialId }, surface, action) =>
        isImageFolderAction(action) ? createImageFolderPlaybackCommand({ ...stamp, materialId, surface, action }) : undefined,
    },
    renderCards: view.renderImageFolders,
    renderTransport({ preview, program }) {
      const counted = (place: typeof preview) =>
        place && { materialId: place.materialId, index: place.page, count: place.pageCount, playing: place.playing }
      view.renderImageFolderTransport?.({ preview: counted(preview), program: counted(program) })
    },
  })
  view.bindImageFolderActions(controller.actions)
  controller.draw()
  return Object.freeze({ transport: controller.transport, dispose: controller.dispose })
}
