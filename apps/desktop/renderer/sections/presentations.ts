import { reportMissingPage } from '../material/report-missing-page.ts'
import type { PageSection } from '../page-root.ts'
import { createPresentationLibraryController } from '../presentation/presentation-library-controller.ts'

export const presentationsSection: PageSection = {
  name: 'presentations',
  steps: {
    23(root) {
      const { document, idFactory, now } = root
      const { bridge } = root.need('directionScope')
      const controller = createPresentationLibraryController({
        document,
        view: root.need('projectView'),
        commandPort: bridge.presentationCommands,
        events: bridge.presentationEvents,
        sceneEvents: bridge.sceneEvents,
        report: reportMissingPage(root),
        sceneCommands: bridge.sceneCommands,
        exportPdf: bridge.presentationFiles.exportPdf,
        idFactory,
        now,
      })
      root.atShutdown('interface', 46, controller.dispose)
    },
  },
}
