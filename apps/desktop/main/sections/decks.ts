import { lookAt } from '#adapters/files/media-files.ts'
import { savedFile } from '#adapters/files/saved-file.ts'
import { removeAbandonedWorkFolders } from '#adapters/files/work-folder.ts'
import { createOfficePrinter } from '#adapters/presentation/office-printer.ts'
import { OFFICE_WORK_FOLDERS } from '#adapters/presentation/office-process.ts'
import { createPrintedDecks } from '#adapters/presentation/printed-decks.ts'
import { readPresentation } from '#adapters/presentation/read-presentation.ts'
import { createPresentationController } from '#application/presentation/presentation-controller.ts'
import type { DeckPrinter } from '#ports/presentation/deck-printer.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    deckPrinter: DeckPrinter
    presentationController: PresentationControllerPort
  }
}

function buildPrinter(root: Root): void {
  const office = createOfficePrinter()
  root.provide('deckPrinter', createPrintedDecks({ office, documents: root.need('pdfDocuments') }))
  // Before the decks are closed: nobody waits for one that is still being printed.
  root.atShutdown('presentations', 0, office.dispose)
  removeAbandonedWorkFolders(OFFICE_WORK_FOLDERS).catch((error: unknown) => console.error('[LYR2 OFFICE CLEANUP FAILED]', error))
}

function buildController(root: Root): void {
  const controller = createPresentationController({
    analyze: readPresentation,
    printer: root.need('deckPrinter'),
    documents: root.need('pdfDocuments'),
    lookAt: async (location) => savedFile(location, await lookAt(location)),
    liveShows: () => root.find('liveShows'),
  })
  root.provide('presentationController', controller)
}

export const decksSection: MainSection = {
  name: 'decks',
  steps: { 22: buildPrinter, 24: buildController },
}
