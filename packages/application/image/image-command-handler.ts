import { validateImageCommand, type ImageCommand } from '#contracts/material/image-command.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { ImageMaterialService } from './image-material-service.ts'

export interface ImageCommandHandlerOptions {
  readonly service: Pick<ImageMaterialService, 'importImage' | 'removeImage'>
  readonly maxRemembered?: number
}

/** Runs each image command once, however often the page sends it, and answers with the id of the image. */
export function createImageCommandHandler({ service, maxRemembered = 256 }: ImageCommandHandlerOptions) {
  const executor = createCommandExecutor({ maxRemembered })

  async function execute({ type, payload }: ImageCommand): Promise<string> {
    switch (type) {
      case 'material.image.import.v1':
        return (await service.importImage(payload)).material.id
      case 'material.image.remove.v1':
        return (await service.removeImage(payload)).materialId
    }
  }

  async function handle(command: unknown) {
    const valid = validateImageCommand(command)
    const { commandId, correlationId } = valid
    return executor.run(valid, async () => ({ ok: true as const, commandId, correlationId, materialId: await execute(valid) }))
  }

  return Object.freeze({ handle })
}

export type ImageCommandHandler = ReturnType<typeof createImageCommandHandler>
