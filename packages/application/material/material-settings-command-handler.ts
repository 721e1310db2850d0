import { validateMaterialSettingsCommand } from '#contracts/material/material-settings-command.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { MaterialSettingsService } from './material-settings-service.ts'

export interface MaterialSettingsCommandHandlerOptions {
  readonly service: Pick<MaterialSettingsService, 'update'>
  readonly maxRemembered?: number
}

export function createMaterialSettingsCommandHandler({ service, maxRemembered = 256 }: MaterialSettingsCommandHandlerOptions) {
  const executor = createCommandExecutor({ maxRemembered })

  async function handle(command: unknown) {
    const valid = validateMaterialSettingsCommand(command)
    const { commandId, correlationId } = valid
    return executor.run(valid, async () => {
      const { material } = await service.update(valid.payload)
      return { ok: true as const, commandId, correlationId, material }
    })
  }

  return Object.freeze({ handle })
}
