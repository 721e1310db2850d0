import { createOverlayController, type OverlayController } from '../overlay/overlay-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    overlays: OverlayController
    /** Lets the operator choose a live source for an overlay. */
    overlaySourceChooser: (slot: number) => unknown
  }
}

function buildOverlays(root: PageRoot): void {
  const { document, bridge, idFactory, now } = root
  const controller = createOverlayController({
    document,
    bridge,
    idFactory,
    now,
    translate: root.need('interfaceLanguage').text,
    // Live sources join later than the editor.
    chooseCaptureSource: (slot) => root.need('overlaySourceChooser')(slot),
  })
  root.provide('overlays', controller)
  root.contribute('projectEdits', 3, controller.flush)
  root.atShutdown('interface', 6, controller.dispose)
}

export const overlaysSection: PageSection = { name: 'overlays', steps: { 61: buildOverlays } }
