import { ownField } from '#contracts/core/shape.ts'
import { validatePresentationCommand, type PresentationCommand } from '#contracts/presentation/presentation-command.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { PresentationMaterialService } from './presentation-material-service.ts'

export interface PresentationCommandHandlerOptions {
  readonly service: PresentationMaterialService
}

/** Runs each command for a slide show once, however often the page sends it, and answers with where the show stands. */
export function createPresentationCommandHandler({ service }: PresentationCommandHandlerOptions) {
  const executor = createCommandExecutor()

  function execute({ type, payload }: PresentationCommand): unknown {
    switch (type) {
      case 'material.pptx.import.v1':
        return service.importPresentation(payload)
      case 'material.pptx.remove.v1':
        return service.removePresentation(payload)
      case 'pptx.open.v1':
        return service.openPresentation(payload)
      case 'pptx.control.enter.v1':
        return service.enterControl(payload)
      case 'pptx.readonly.confirm.v1':
        return service.confirmReadOnly(payload)
      case 'pptx.slide.change.v1':
        return service.changeSlide(payload)
      case 'pptx.playback.control.v1':
        return service.controlPlayback(payload)
      case 'pptx.settings.update.v1':
        return service.updateSettings(payload)
      case 'pptx.close.v1':
        return service.closePresentation(payload)
    }
  }

  async function handle(command: unknown) {
    const valid = validatePresentationCommand(command)
    const { payload } = valid
    return executor.run(valid, async () => {
      const event = await execute(valid)
      return {
        ok: true as const,
        materialId: ownField(ownField(event, 'material'), 'id') ?? ('materialId' in payload ? payload.materialId : null),
        surface: ownField(event, 'surface') ?? null,
        slide: ownField(ownField(event, 'frame'), 'slide') ?? null,
        state: ownField(event, 'type') ?? null,
      }
    })
  }

  return Object.freeze({ handle })
}
