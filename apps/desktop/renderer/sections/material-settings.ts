import {
  createMaterialSettingsController,
  type MaterialSettingsController,
} from '../material/settings/material-settings-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    materialSettings: MaterialSettingsController
  }
}

function buildSettings(root: PageRoot): void {
  const { document, bridge, idFactory, now } = root
  const controller = createMaterialSettingsController({
    document,
    commandPort: bridge.materialSettingsCommands,
    pdfCommandPort: bridge.pdfCommands,
    presentationCommandPort: bridge.presentationCommands,
    imageFolderCommandPort: bridge.imageFolderCommands,
    videoCommandPort: bridge.videoCommands,
    audioMaterialCommandPort: bridge.audioMaterialCommands,
    captureCommandPort: bridge.captureCommands,
    settingsEvents: bridge.materialSettingsEvents,
    imageEvents: bridge.imageEvents,
    pdfEvents: bridge.pdfEvents,
    presentationEvents: bridge.presentationEvents,
    imageFolderEvents: bridge.imageFolderEvents,
    videoEvents: bridge.videoEvents,
    audioMaterialEvents: bridge.audioMaterialEvents,
    captureEvents: bridge.captureEvents,
    sceneEvents: bridge.sceneEvents,
    audioGraph: root.need('audioGraph'),
    subscribeCaptureStats: root.find('captures')?.subscribeCaptureStats,
    listDeckLink: bridge.deckLink?.list,
    overlayController: root.find('overlays'),
    independentAudio: root.find('independentAudio'),
    idFactory,
    now,
  })
  root.provide('materialSettings', controller)
  root.provide('openMaterialMenu', controller.openMenu)
  root.contribute('projectEdits', 1, controller.flush)
  root.atShutdown('interface', 40, controller.dispose)
}

export const materialSettingsSection: PageSection = { name: 'material settings', steps: { 73: buildSettings } }
