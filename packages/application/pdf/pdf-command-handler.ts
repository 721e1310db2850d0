import { ownField } from '#contracts/core/shape.ts'
import { validatePdfCommand, type PdfCommand } from '#contracts/pdf/pdf-command.ts'
import type { PdfEvent } from '#contracts/pdf/pdf-event.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { PdfMaterialService } from './pdf-material-service.ts'

export interface PdfCommandHandlerOptions {
  readonly service: Pick<PdfMaterialService, 'importPdf' | 'removePdf' | 'selectPage' | 'controlPlayback' | 'updateSettings'>
  readonly maxRemembered?: number
}

/** Runs each command for a document once, however often the page sends it, and answers with where the document stands. */
export function createPdfCommandHandler({ service, maxRemembered = 256 }: PdfCommandHandlerOptions) {
  const executor = createCommandExecutor({ maxRemembered })

  function execute({ type, payload }: PdfCommand): PdfEvent | undefined | Promise<PdfEvent | undefined> {
    switch (type) {
      case 'material.pdf.import.v1':
        return service.importPdf(payload)
      case 'material.pdf.remove.v1':
        return service.removePdf(payload)
      case 'pdf.page.select.v1':
        return service.selectPage(payload)
      case 'pdf.playback.control.v1':
        return service.controlPlayback(payload)
      case 'pdf.settings.update.v1':
        return service.updateSettings(payload)
    }
  }

  async function handle(command: unknown) {
    const valid = validatePdfCommand(command)
    const { commandId, correlationId, payload } = valid
    return executor.run(valid, async () => {
      const event = await execute(valid)
      const material = ownField(event, 'material')
      return {
        ok: true as const,
        commandId,
        correlationId,
        materialId: ownField(material, 'id') ?? ('materialId' in payload ? payload.materialId : null),
        page: ownField(ownField(event, 'frame'), 'page') ?? ownField(ownField(material, 'settings'), 'page') ?? null,
        surface: ownField(event, 'surface') ?? null,
        playing: ownField(event, 'playing') === true,
      }
    })
  }

  return Object.freeze({ handle })
}
