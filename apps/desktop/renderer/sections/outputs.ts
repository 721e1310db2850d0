import { createNativeProgramPresentationClient } from '../program-view/native-program-presentation-client.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { createOutputController } from '../output/output-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

/** The operator's Program is the program itself, not a second drawing of it. */
function showProgram(root: PageRoot): void {
  const { document, window, bridge } = root
  const { nativePresentation, finalComposition } = bridge
  if (!nativePresentation.enabled) return
  const client = createNativeProgramPresentationClient({
    window,
    frame: pageElement(document, '#programFrame'),
    bridge: nativePresentation,
    synchronizedOperatorLayout: bridge.windowControls.nativeTitleBarHidden,
    onError: (error) => console.error('[LYR2 NATIVE PROGRAM FAILED]', error),
  })
  const forward = (event: Event) => finalComposition.previewMaterial((event as CustomEvent<unknown>).detail)
  document.addEventListener('lyr-material-presentation-preview', forward)
  root.atShutdown('interface', 13, () => {
    document.removeEventListener('lyr-material-presentation-preview', forward)
    client.dispose()
  })
}

/** Where no picture can leave the operator's window the buttons stay off. */
function buildOutput(root: PageRoot): void {
  const { document, bridge } = root
  if (!bridge.finalComposition.enabled) return
  const controller = createOutputController({ document, bridge: bridge.output, displayId: () => 'current' })
  root.atShutdown('interface', 37, controller.dispose)
}

export const outputsSection: PageSection = { name: 'outputs', steps: { 13: showProgram, 37: buildOutput } }
