import { createImageFolderLibraryController } from '../image/image-folder-library-controller.ts'
import { createImageLibraryController } from '../image/image-library-controller.ts'
import { reportMissingPage } from '../material/report-missing-page.ts'
import type { PageSection } from '../page-root.ts'

export const imagesSection: PageSection = {
  name: 'images',
  steps: {
    18(root) {
      const { bridge, idFactory, now } = root
      const controller = createImageLibraryController({
        view: root.need('projectView'),
        commandPort: bridge.imageCommands,
        events: bridge.imageEvents,
        idFactory,
        now,
      })
      root.atShutdown('interface', 40, controller.dispose)
    },
    24(root) {
      const { idFactory, now } = root
      const { bridge } = root.need('directionScope')
      const controller = createImageFolderLibraryController({
        view: root.need('projectView'),
        commandPort: bridge.imageFolderCommands,
        events: bridge.imageFolderEvents,
        sceneEvents: bridge.sceneEvents,
        report: reportMissingPage(root),
        idFactory,
        now,
      })
      root.atShutdown('interface', 41, controller.dispose)
    },
  },
}
