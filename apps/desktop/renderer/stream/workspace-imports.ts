import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { createMaterialImportController, type MaterialImportControllerOptions } from '../material/material-import-controller.ts'
import { bindFileDrops } from '../project/file-drops.ts'
import { createMaterialImportProgress } from '../project/material-import-progress.ts'

type Passed = 'importSelection' | 'catalogScope' | 'receivingPage' | 'getSession' | 'underWay' | 'onResult'

export interface WorkspaceImportsOptions extends Pick<MaterialImportControllerOptions, Passed> {
  readonly document: Document
  readonly bridge: Pick<StudioBridge, 'materialDialogs' | 'localFiles'>
  /** Opens the dialog, and says what is on its way. */
  readonly button: HTMLElement
  /** Takes what is dropped among the cards. */
  readonly grid: HTMLElement
  /** Whatever the operator adds begins here. */
  readonly begin: (add: () => unknown) => void
}

/** Brings files into a workspace that the operator chooses, or drops among its cards. */
export function createWorkspaceImports({ document, bridge, button, grid, begin, ...options }: WorkspaceImportsOptions) {
  const progress = createMaterialImportProgress(document, button)
  const imports = createMaterialImportController({
    ...options,
    view: {
      bindMaterialImportAction(open) {
        const press = () => begin(open)
        button.addEventListener('click', press)
        return () => button.removeEventListener('click', press)
      },
      bindMaterialDropAction: (receive) => bindFileDrops(grid, (files) => begin(() => receive(files))),
      // The page that gets it is the one that the operator sees.
      showMaterialImport: (location) => progress.show(location),
    },
    dialogs: bridge.materialDialogs,
    filePath: bridge.localFiles.pathFromFile,
  })
  return {
    dispose(): void {
      imports.dispose()
      progress.dispose()
    },
  }
}
