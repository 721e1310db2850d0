import type { PageRoot, PageSection } from '../page-root.ts'
import { createAppSettingsController, type AppSettingsController } from '../settings/app-settings-controller.ts'

declare module '../page-root.ts' {
  interface PageServices {
    appSettings: AppSettingsController
  }
}

function buildPanel(root: PageRoot): void {
  const { document, bridge } = root
  const settings = createAppSettingsController({
    document,
    hasPermissions: async () => (await bridge.permissions.status()) !== null,
    audioGraph: root.need('audioGraph'),
    materialSolo: root.find('materialSolo'),
    outputSettings: root.find('outputSettings'),
    outputEvents: bridge.output,
  })
  root.provide('appSettings', settings)
  root.atShutdown('interface', 44, settings.dispose)
}

export const settingsSection: PageSection = { name: 'settings', steps: { 41: buildPanel } }
