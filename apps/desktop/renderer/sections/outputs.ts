import { createOutputController } from '../output/output-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

/** Where no picture can leave the operator's window the buttons stay off. */
function buildOutput(root: PageRoot): void {
  const { document, bridge } = root
  if (!bridge.finalComposition.enabled) return
  const controller = createOutputController({ document, bridge: bridge.output, displayId: () => 'current' })
  root.atShutdown('interface', 37, controller.dispose)
}

export const outputsSection: PageSection = { name: 'outputs', steps: { 37: buildOutput } }
