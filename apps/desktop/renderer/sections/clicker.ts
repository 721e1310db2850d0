import { createClickerController } from '../clicker/clicker-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

function buildClicker(root: PageRoot): void {
  const { document, window, bridge } = root
  const { clicker, sceneEvents } = bridge
  const controller = createClickerController({ document, storage: window.localStorage, clicker, sceneEvents })
  root.atShutdown('midi', 5, controller.dispose)
}

export const clickerSection: PageSection = { name: 'clicker', steps: { 69: buildClicker } }
