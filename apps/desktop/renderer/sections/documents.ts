import { createPdfLibraryController } from '../document/pdf-library-controller.ts'
import { reportMissingPage } from '../material/report-missing-page.ts'
import type { PageSection } from '../page-root.ts'

export const documentsSection: PageSection = {
  name: 'documents',
  steps: {
    19(root) {
      const { idFactory, now } = root
      const { bridge } = root.need('directionScope')
      const controller = createPdfLibraryController({
        view: root.need('projectView'),
        commandPort: bridge.pdfCommands,
        events: bridge.pdfEvents,
        sceneEvents: bridge.sceneEvents,
        report: reportMissingPage(root),
        idFactory,
        now,
      })
      root.atShutdown('interface', 45, controller.dispose)
    },
  },
}
