import { errorMessage } from '#contracts/core/coded-error.ts'
import type { PageSection } from '../page-root.ts'
import { createShowQueueWorkspace, type ShowQueueWorkspace } from '../queue/show-queue-workspace.ts'

declare module '../page-root.ts' {
  interface PageServices {
    showQueue: ShowQueueWorkspace
  }
}

export const queueSection: PageSection = {
  name: 'queue',
  steps: {
    62(root) {
      const { document, bridge, idFactory, now } = root
      const overlays = root.find('overlays')
      const workspace = createShowQueueWorkspace({
        document,
        bridge,
        navigation: root.need('workspaceNavigation'),
        preferences: root.need('preferences'),
        overlays: overlays && {
          slots: () => overlays.snapshot().slots,
          showSlots: overlays.showSlots,
          subscribe: bridge.overlayEvents.subscribe,
        },
        operatorIsAnswered: root.need('directionScope').whenAnswered,
        operatorHasTaken: root.need('directionScope').whenTaken,
        idFactory,
        now,
        onError: (error) =>
          root.need('journal').push({
            level: 'error',
            source: 'showQueue',
            type: 'show-queue.failed.v1',
            message: errorMessage(error),
          }),
      })
      root.provide('showQueue', workspace)
      root.contribute('projectEdits', 7, workspace.flush)
      root.atShutdown('interface', 46, workspace.dispose)
    },
  },
}
