import type { MaterialImportScope } from '#contracts/material/material-import.ts'
import { validateCaptureCommand } from '#contracts/material/capture-command.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { CaptureSourceService } from './capture-source-service.ts'

export interface CaptureCommandResult {
  readonly ok: true
  readonly commandId: string
  readonly materialId: string
}

type Payload = {
  readonly source?: unknown
  readonly catalogScope?: MaterialImportScope
  readonly materialId: string
  readonly patch: unknown
}

/** Runs each command of the operator once. */
export function createCaptureCommandHandler({
  service,
}: {
  readonly service: Pick<CaptureSourceService, 'add' | 'remove' | 'settings'>
}) {
  const executor = createCommandExecutor()
  const runs: Readonly<Record<string, (payload: Payload) => Promise<string>>> = {
    'capture.source.add.v1': async (payload) => (await service.add(payload)).material.id,
    'capture.source.remove.v1': async (payload) => (await service.remove(payload)).materialId,
    'capture.source.settings.v1': async (payload) => (await service.settings(payload)).material.id,
  }

  return Object.freeze({
    async handle(given: unknown): Promise<CaptureCommandResult> {
      const command = validateCaptureCommand(given)
      return executor.run(command, async ({ type, commandId, payload }) => {
        const materialId = (await runs[type]?.(payload as Payload)) ?? ''
        return { ok: true, commandId, materialId } as const
      })
    },
  })
}
