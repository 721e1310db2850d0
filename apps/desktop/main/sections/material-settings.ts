import { createMaterialSettingsCommandHandler } from '#application/material/material-settings-command-handler.ts'
import { createMaterialSettingsService, type MaterialSettingsService } from '#application/material/material-settings-service.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    materialSettings: MaterialSettingsService
  }
}

function buildMaterialSettings(root: Root): void {
  const service = createMaterialSettingsService({
    projectCoordinator: root.need('projectCoordinator'),
    onMaterialChanged: root.need('materialRefresh').refreshMaterial,
  })
  root.provide('materialSettings', service)
  root.contribute('idleBeforeSave', 1, service.whenIdle)
  root.atShutdown('media', 1, service.dispose, { together: true })

  const { handle } = createMaterialSettingsCommandHandler({ service })
  root.contribute('shellRequests', 6, { channel: CHANNEL.materialSettingsCommand, run: handle })
  root.contribute('shellEvents', 6, { channel: CHANNEL.materialSettingsEvent, source: service })
}

export const materialSettingsSection: MainSection = { name: 'material settings', steps: { 42: buildMaterialSettings } }
