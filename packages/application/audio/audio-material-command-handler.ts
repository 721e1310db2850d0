import { validateAudioMaterialCommand } from '#contracts/material/audio-material-command.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { AudioMaterialService } from './audio-material-service.ts'

/** Runs each command for a sound file once, however often the page sends it. */
export function createAudioMaterialCommandHandler({ service }: { readonly service: AudioMaterialService }) {
  const executor = createCommandExecutor()

  async function handle(given: unknown): Promise<unknown> {
    const command = validateAudioMaterialCommand(given)
    return executor.run(command, (): unknown => {
      switch (command.type) {
        case 'material.audio.import.v1':
          return service.importMaterial(command.payload)
        case 'material.audio.remove.v1':
          return service.removeAudio(command.payload)
        case 'audio-material.playback.v1':
          return service.playback(command.payload)
        case 'audio-material.seek.v1':
          return service.seek(command.payload)
        case 'audio-material.settings.v1':
          return service.settings(command.payload)
        case 'audio-material.clock.v1':
          return service.clock(command.payload)
      }
    })
  }

  return Object.freeze({ handle })
}
