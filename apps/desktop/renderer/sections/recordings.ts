import type { PageSection } from '../page-root.ts'
import { createRecordRecoveryController, type RecordRecoveryController } from '../record/record-recovery-controller.ts'

declare module '../page-root.ts' {
  interface PageServices {
    recordRecovery: RecordRecoveryController
  }
}

export const recordingsSection: PageSection = {
  name: 'recordings',
  steps: {
    41({ document, bridge, provide, atShutdown }) {
      const recovery = provide('recordRecovery', createRecordRecoveryController({ document, recovery: bridge.recordRecovery }))
      atShutdown('dialogs', 2, recovery.dispose)
    },
    /** Whatever broke the last recording off, the operator hears of it before he begins the next one. */
    87(root) {
      if (!root.need('closing').requested) void root.need('recordRecovery').open({ automatic: true })
    },
  },
}
