import { ownField } from '#contracts/core/shape.ts'
import { validateImageFolderCommand, type ImageFolderCommand } from '#contracts/material/image-folder-command.ts'
import type { ImageFolderEvent } from '#contracts/material/image-folder-event.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { ImageFolderMaterialService } from './image-folder-material-service.ts'

export interface ImageFolderCommandHandlerOptions {
  readonly service: Pick<
    ImageFolderMaterialService,
    'importFolder' | 'selectItem' | 'controlPlayback' | 'updateSettings' | 'removeFolder'
  >
  readonly maxRemembered?: number
}

/** Runs each image-folder command once, however often the page sends it, and answers with where the folder stands. */
export function createImageFolderCommandHandler({ service, maxRemembered = 256 }: ImageFolderCommandHandlerOptions) {
  const executor = createCommandExecutor({ maxRemembered })

  function execute({ type, payload }: ImageFolderCommand): ImageFolderEvent | undefined | Promise<ImageFolderEvent | undefined> {
    switch (type) {
      case 'material.image-folder.import.v1':
        return service.importFolder(payload)
      case 'image-folder.item.select.v1':
        return service.selectItem(payload)
      case 'image-folder.playback.control.v1':
        return service.controlPlayback(payload)
      case 'image-folder.settings.update.v1':
        return service.updateSettings(payload)
      case 'material.image-folder.remove.v1':
        return service.removeFolder(payload)
    }
  }

  async function handle(command: unknown) {
    const valid = validateImageFolderCommand(command)
    const { commandId, correlationId, payload } = valid
    return executor.run(valid, async () => {
      const event = await execute(valid)
      return {
        ok: true as const,
        commandId,
        correlationId,
        materialId: 'materialId' in payload ? payload.materialId : ownField(ownField(event, 'material'), 'id'),
        surface: ownField(event, 'surface') ?? null,
        index: ownField(ownField(event, 'frame'), 'index') ?? null,
        playing: ownField(event, 'playing') === true,
      }
    })
  }

  return Object.freeze({ handle })
}

export type ImageFolderCommandHandler = ReturnType<typeof createImageFolderCommandHandler>
