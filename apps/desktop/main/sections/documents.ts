import { removeAbandonedWorkFolders } from '#adapters/files/work-folder.ts'
import { createPdfCommandHandler } from '#application/pdf/pdf-command-handler.ts'
import { createPdfMaterialService, type PdfMaterialService } from '#application/pdf/pdf-material-service.ts'
import { followPhysicalSurfaces } from '#application/scene/follow-physical-surfaces.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { CommandEnvelope } from '#contracts/core/envelopes.ts'
import { failureOf } from '#contracts/core/coded-error.ts'
import { pdfScheme } from '../../adapters/media-schemes/frame-file-scheme.ts'
import { documentScheme } from '../../adapters/media-schemes/media-file-scheme.ts'
import { createPdfDocumentAdapter, PDF_WORK_FOLDERS, type PdfDocumentAdapter } from '../../adapters/pdf/pdf-document-adapter.ts'
import { createPdfJobPage } from '../../adapters/pdf/pdf-job-page.ts'
import { createSpareJobPages } from '../../adapters/pdf/spare-job-pages.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    pdfDocuments: PdfDocumentAdapter
    pdfs: PdfMaterialService
  }
}

/** The slides of a whole conference may be open at once: only what was looked at of them is in memory. */
const MAX_DOCUMENT_BYTES = 1024 ** 3

function buildDocuments(root: Root): void {
  const { shell } = root
  const report = (failure: { readonly code: string; readonly message: string; readonly location?: string }) => {
    console.error('[LYR2 DOCUMENT PROCESS]', JSON.stringify(failure))
    const { location, ...error } = failure
    const window = root.find('operatorWindow')
    if (window && !window.isDestroyed())
      window.page.send(CHANNEL.pdfEvent, { type: 'pdf.runtime.failed.v1', error, ...(location && { location }) })
  }
  const createJobPage = (onFailure: (error: Error) => void) =>
    createPdfJobPage({
      channels: shell.channels,
      createWindow: shell.createWindow,
      serveDocuments: (partition) =>
        shell.schemes.handle(
          'lyr-pdf',
          documentScheme((id) => root.need('pdfDocuments').locationOf(id)),
          partition,
        ),
      onFailure,
    })
  const jobs = createJobPage((error) => report(failureOf(error, 'PDF_PROCESS_FAILED')))
  // Nobody has asked for what fails there.
  const spares = createSpareJobPages(() => createJobPage(() => {}))
  const documents = root.provide(
    'pdfDocuments',
    createPdfDocumentAdapter({ jobs, spares, maxDocumentBytes: MAX_DOCUMENT_BYTES, onDiagnostic: report }),
  )
  root.atShutdown('media', 1, documents.dispose, { together: true })
  removeAbandonedWorkFolders(PDF_WORK_FOLDERS).catch((error: unknown) => console.error('[LYR2 PDF CLEANUP FAILED]', error))
}

function buildPdfs(root: Root): void {
  const pdfs = createPdfMaterialService({
    documents: root.need('pdfDocuments'),
    projectCoordinator: root.need('projectCoordinator'),
    idFactory: root.idFactory,
    onMaterialChanged: root.need('surfaceRefresh'),
    removeMaterial: root.need('materialRemoval').removeMaterial,
  })
  root.provide('pdfs', pdfs)
  root.atShutdown('media', 1, pdfs.dispose, { together: true })
  pdfs.subscribe((event) => event.type === 'pdf.ready.v1' && root.need('lateMaterials').bringBack(event.material.id))
  root.contribute('sceneSourceOwners', 3, pdfs)
  root.contribute('restoreOwners', 4, { name: 'PDF', restore: pdfs.synchronizeProject })
  root.contribute('positionTables', 1, pdfs.snapshotPositions)
  root.contribute('materialReleases', 3, { kind: 'pdf', release: async (id) => pdfs.releaseMaterial(id) })
  root.contribute('sceneFollowers', 1, (event) => {
    pdfs.commitScene(event)
    if (event.type === 'scene.program.committed.v1') pdfs.handleProgramChange(event.scene.programMaterialId)
  })
  root.contribute('directionFollowers', 3, followPhysicalSurfaces(pdfs))
  root.contribute('turningPages', 1, (materialId, surface) => pdfs.getSurfaceState(materialId, surface)?.playing)
  root.contribute('streamSceneFollowers', 1, pdfs.commitStreamScene)

  const { handle } = createPdfCommandHandler({ service: pdfs })
  const run = (command: CommandEnvelope) => handle(root.need('mapSurfaceCommand')(command))
  root.contribute('shellRequests', 7, { channel: CHANNEL.pdfCommand, run })
  root.contribute('shellRequests', 7, { channel: CHANNEL.pdfDialog, run: () => root.need('fileDialogs').openPdf() })
  root.contribute('shellEvents', 7, { channel: CHANNEL.pdfEvent, source: pdfs })
  root.contribute('missedEvents', 4, { channel: CHANNEL.pdfEvent, list: pdfs.currentEvents })
  const { fetchFile } = root.shell.schemes
  root.contribute('mediaAddresses', 3, { scheme: 'lyr-pdf', handler: pdfScheme({ getFrame: pdfs.getFrame, fetchFile }) })
}

export const documentsSection: MainSection = {
  name: 'documents',
  steps: { 20: buildDocuments, 21: buildPdfs },
}
