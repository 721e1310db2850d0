import { isOneOf } from '#contracts/core/shape.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import {
  createPdfImportCommand,
  createPdfPageSelectCommand,
  createPdfPlaybackControlCommand,
  createPdfRemoveCommand,
} from '#contracts/pdf/create-pdf-command.ts'
import { createPagedLibraryController, type PagedActions, type PagedLibraryPorts } from '../material/paged-library-controller.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import type { PageTransport } from '../scene/stage-transport-state.ts'

export interface PdfLibraryOptions extends PagedLibraryPorts {
  readonly view: {
    renderPdfs(entries: readonly MaterialCardEntry[]): void
    renderPdfTransport(stages: Readonly<Record<DirectionStage, PageTransport | null>>): void
    bindPdfActions(actions: PagedActions): void
  }
}

const isAction = isOneOf(['play', 'pause', 'stop', 'restart', 'toggle-loop'] as const)

/** The cards of the project's documents, and the transport of those on Preview and Program. */
export function createPdfLibraryController({ view, ...ports }: PdfLibraryOptions) {
  const { commandPort, idFactory, now } = ports
  const controller = createPagedLibraryController({
    ...ports,
    domain: 'pdf',
    turnedEvent: 'pdf.page.changed.v1',
    fields: ['page', 'pageCount'],
    preparing: 'Подготовка PDF…',
    unavailable: 'PDF недоступен',
    commands: {
      remove: (stamp, materialId) => createPdfRemoveCommand({ ...stamp, materialId }),
      select: (stamp, target, purpose) => createPdfPageSelectCommand({ ...stamp, ...target, purpose }),
      control: (stamp, { id: materialId }, surface, action) =>
        isAction(action) ? createPdfPlaybackControlCommand({ ...stamp, materialId, surface, action }) : undefined,
    },
    renderCards: view.renderPdfs,
    renderTransport: view.renderPdfTransport,
  })
  view.bindPdfActions(controller.actions)
  controller.draw()
  return Object.freeze({
    transport: controller.transport,
    importFrom: (location: string) =>
      commandPort.handle(createPdfImportCommand({ commandId: idFactory(), createdAt: now(), location, catalogScope: 'studio' })),
    dispose: controller.dispose,
  })
}
