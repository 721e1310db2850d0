import { createCompositionWorkspace } from '../composition/composition-workspace.ts'
import type { PageSection } from '../page-root.ts'

export const compositionsSection: PageSection = {
  name: 'compositions',
  steps: {
    66(root) {
      const { document, bridge, idFactory, now } = root
      const navigation = root.need('workspaceNavigation')
      const captures = root.find('captures')
      const workspace = createCompositionWorkspace({ document, bridge, navigation, captures, idFactory, now })
      root.contribute('projectEdits', 6, workspace.flush)
      root.atShutdown('interface', 4, workspace.dispose)
    },
  },
}
