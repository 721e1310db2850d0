import { createCaptureSourcesController, type CaptureSourcesController } from '../capture/capture-sources-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    /** Cameras, screens and windows. */
    captures: CaptureSourcesController
  }
}

function buildCaptures(root: PageRoot): void {
  const { document, window, bridge, idFactory, now } = root
  const overlayController = root.find('overlays')
  const controller = createCaptureSourcesController({
    document,
    window: window as Window & typeof globalThis,
    bridge,
    videos: window.lyrVideos,
    audioContext: root.need('audioRuntime').getProcessingContext(),
    openReceiver: root.need('soundReceivers').openDevice,
    audioGraph: root.need('audioGraph'),
    ...(overlayController && { overlayController }),
    navigation: root.need('workspaceNavigation'),
    idFactory,
    now,
  })
  root.provide('captures', controller)
  if (overlayController) root.provide('overlaySourceChooser', controller.selectOverlaySource)
  root.atShutdown('interface', 3, controller.dispose)
}

export const capturesSection: PageSection = { name: 'captures', steps: { 65: buildCaptures } }
