import type { PageRoot, PageSection } from '../page-root.ts'
import { showFirstLaunchPermissions } from '../permissions/first-launch-permissions.ts'

declare module '../page-root.ts' {
  interface PageRegistries {
    /** Begins once the operator can work, and never when the studio closes already. */
    afterStartUp: () => unknown
  }
}

const show = ({ window, bridge }: PageRoot, force: boolean): Promise<void> =>
  showFirstLaunchPermissions({ window, permissions: bridge.permissions, force }).catch((error: unknown) =>
    console.error('[LYR2 PERMISSIONS]', error),
  )

export const permissionsSection: PageSection = {
  name: 'permissions',
  steps: {
    86(root) {
      root.document.addEventListener('click', (event) => {
        if ((event.target as Element | null)?.closest('[data-open-permissions]')) void show(root, true)
      })
    },
    async 87(root) {
      if (root.need('closing').requested) return
      for (const start of root.contributions('afterStartUp')) start()
      await show(root, false)
    },
  },
}
