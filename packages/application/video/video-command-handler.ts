import { ownField } from '#contracts/core/shape.ts'
import {
  validateVideoDuplicateCommand,
  validateVideoImportCommand,
  validateVideoPlaybackCommand,
  validateVideoPrepareCommand,
  validateVideoRemoveCommand,
  validateVideoSeekCommand,
  validateVideoSettingsCommand,
} from '#contracts/video/video-command.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { VideoMaterialService } from './video-material-service.ts'

export interface VideoCommandHandlerOptions {
  readonly service: Pick<
    VideoMaterialService,
    'importMaterial' | 'duplicateVideo' | 'removeVideo' | 'prepareMaterial' | 'playback' | 'seek' | 'updateSettings'
  >
  readonly maxRemembered?: number
}

/** Runs each command for a film once, however often the page sends it. */
export function createVideoCommandHandler({ service, maxRemembered = 256 }: VideoCommandHandlerOptions) {
  const executor = createCommandExecutor({ maxRemembered })

  function read(command: unknown): { readonly valid: { readonly commandId: string }; readonly run: () => Promise<unknown> } {
    switch (ownField(command, 'type')) {
      case 'material.video.import.v1': {
        const valid = validateVideoImportCommand(command)
        return { valid, run: () => service.importMaterial(valid.payload) }
      }
      case 'material.video.duplicate.v1': {
        const valid = validateVideoDuplicateCommand(command)
        return { valid, run: () => service.duplicateVideo(valid.payload) }
      }
      case 'material.video.remove.v1': {
        const valid = validateVideoRemoveCommand(command)
        return { valid, run: () => service.removeVideo(valid.payload) }
      }
      case 'video.prepare.v1': {
        const valid = validateVideoPrepareCommand(command)
        return { valid, run: () => service.prepareMaterial(valid.payload) }
      }
      case 'video.playback.control.v1': {
        const valid = validateVideoPlaybackCommand(command)
        return { valid, run: () => service.playback(valid.payload) }
      }
      case 'video.seek.v1': {
        const valid = validateVideoSeekCommand(command)
        return { valid, run: () => service.seek(valid.payload) }
      }
      case 'video.settings.update.v1': {
        const valid = validateVideoSettingsCommand(command)
        return { valid, run: () => service.updateSettings(valid.payload) }
      }
      default:
        throw new TypeError('Неизвестная VIDEO-команда.')
    }
  }

  async function handle(command: unknown): Promise<unknown> {
    const { valid, run } = read(command)
    return executor.run(valid, run)
  }

  return Object.freeze({ handle })
}
