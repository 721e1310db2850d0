import type { PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import { reportMissingPage } from '../material/report-missing-page.ts'
import type { PageSection } from '../page-root.ts'
import { createPresentationLibraryController } from '../presentation/presentation-library-controller.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'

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
      // Of all outputs and of the stream.
      const notice = createTroubleNotice({ document, title: 'Презентации', shownForMs: 20_000 })
      const endNotices = root.bridge.presentationEvents.subscribe((event: PresentationEvent) => {
        if (event.type === 'pptx.outdated.v1')
          notice.show(
            `Файл «${event.material.name}» изменился, но зрители видят прежние слайды. Чтобы показать новые, добавьте файл ещё раз.`,
          )
      })
      root.atShutdown('interface', 46, () => {
        controller.dispose()
        endNotices()
        notice.dispose()
      })
    },
  },
}
