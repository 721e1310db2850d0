import { createPageTabsView } from './page-tabs-view.ts'
import { createProjectHeaderView } from './project-header-view.ts'
import type { ProjectShellActions } from './project-shell-controller.ts'
import type { ProjectShellSnapshot } from './project-shell-read-model.ts'

/** The project area of the operator page. It shows what controllers hand it and passes on what the operator does. */
export function createDomProjectShellView(document: Document) {
  const header = createProjectHeaderView(document)
  const tabs = createPageTabsView(document)

  return Object.freeze({
    render(snapshot: ProjectShellSnapshot): void {
      header.render(snapshot)
      tabs.render(snapshot.catalog.pages ?? [], snapshot.catalog.activePageId ?? 'page-1')
    },
    bind: (actions: ProjectShellActions) => header.bind(actions),
    reportSaveError: header.reportSaveError,
    dispose: () => header.dispose(),
  })
}

export type DomProjectShellView = ReturnType<typeof createDomProjectShellView>
