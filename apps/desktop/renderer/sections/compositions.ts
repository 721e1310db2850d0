import type { UnsavedDraft } from '../composition/composition-draft.ts'
import { createCompositionWorkspace } from '../composition/composition-workspace.ts'
import type { PageSection } from '../page-root.ts'

export const compositionsSection: PageSection = {
  name: 'compositions',
  steps: {
    66(root) {
      const { document, bridge, idFactory, now } = root
      const navigation = root.need('workspaceNavigation')
      const captures = root.find('captures')
      const keepDrafts = (value: unknown) => bridge.lifecycle.keepUnfinished({ part: 'compositions', value })
      const workspace = createCompositionWorkspace({ document, bridge, navigation, captures, keepDrafts, idFactory, now })
      root.contribute('unfinishedWork', 1, {
        part: 'compositions',
        resume: (drafts) => workspace.resumeDrafts(drafts as readonly UnsavedDraft[]),
      })
      root.contribute('projectEdits', 6, workspace.flush)
      root.atShutdown('interface', 4, workspace.dispose)
    },
  },
}
