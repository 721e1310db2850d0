import { createUpdateNotificationController } from '../commercial/update-notification-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    /** Called once the operator can work: what is only nice to know begins then. */
    operatorReady: () => void
  }
}

function buildNotification({ document, bridge, provide, atShutdown }: PageRoot): void {
  const startAfter = new Promise<void>((resolve) => provide('operatorReady', resolve))
  const controller = createUpdateNotificationController({ document, commercial: bridge.commercial, startAfter })
  atShutdown('interface', 45, controller.dispose)
}

export const commercialSection: PageSection = {
  name: 'commercial',
  steps: {
    47: buildNotification,
    50: (root) => root.need('appSettings').attachDiagnostics(root.need('journal')),
    87: (root) => root.need('operatorReady')(),
  },
}
