import { toError } from '#contracts/core/coded-error.ts'
import { createDirectionSelectorController } from '../direction/direction-selector-controller.ts'
import { createDirectionUiScope, type DirectionUiScope } from '../direction/direction-ui-scope.ts'
import {
  createDirectionWorkspaceController,
  type DirectionWorkspaceController,
} from '../direction/direction-workspace-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import type { OpenMaterialMenu } from '../stream/stream-material-cards.ts'

declare module '../page-root.ts' {
  interface PageServices {
    /** The bridge as the main desk uses it. */
    directionScope: DirectionUiScope
    directionWorkspace: DirectionWorkspaceController
    /** Opens all settings of a material beside its card. */
    openMaterialMenu: OpenMaterialMenu
  }
}

function buildSelector(root: PageRoot): void {
  const selector = createDirectionSelectorController({
    document: root.document,
    async onOpen(directionId) {
      await root.find('streamWorkspace')?.close()
      await root.need('directionWorkspace').open(directionId)
    },
  })
  root.atShutdown('interface', 1, selector.dispose)
}

function buildWorkspace(root: PageRoot): void {
  const { document, bridge, idFactory, now } = root
  const workspace = createDirectionWorkspaceController({
    document,
    bridge,
    captures: () => root.find('captures'),
    outputSettings: root.need('outputSettings'),
    materialMenu: () => root.find('openMaterialMenu'),
    importSelection: root.need('importSelection'),
    reportImportFailure: root.need('reportImportFailure'),
    underWay: root.need('materialsUnderWay'),
    getSession: root.need('projectReadModel').session,
    idFactory,
    now,
    onError: (error) =>
      root.need('journal').push({
        level: 'error',
        source: 'physicalWorkspace',
        type: 'output.workspace.failed.v1',
        message: toError(error).message,
      }),
  })
  root.provide('directionWorkspace', workspace)
  root.atShutdown('interface', 3, workspace.dispose)
}

/** Further outputs need pictures that can leave the operator's window. */
const withPictures = (step: (root: PageRoot) => void) => (root: PageRoot) =>
  root.bridge.finalComposition.enabled ? step(root) : undefined

export const directionsSection: PageSection = {
  name: 'directions',
  steps: {
    14: (root) => root.provide('directionScope', createDirectionUiScope(root)),
    35: withPictures(buildSelector),
    75: withPictures(buildWorkspace),
  },
}
