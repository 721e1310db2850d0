import { commandMaker, type CommandStamp } from '../core/payload-commands.ts'
import { materialImportPayload, type MaterialImportPayload } from '../material/material-import.ts'
import { validatePdfCommand, type PdfCommand } from './pdf-command.ts'

const create = commandMaker(validatePdfCommand)

type Payload<Type extends PdfCommand['type']> = Extract<PdfCommand, { type: Type }>['payload']

export function createPdfImportCommand(command: CommandStamp & MaterialImportPayload) {
  return create('material.pdf.import.v1', command, materialImportPayload(command))
}

export function createPdfRemoveCommand({ materialId, ...stamp }: CommandStamp & Payload<'material.pdf.remove.v1'>) {
  return create('material.pdf.remove.v1', stamp, { materialId })
}

export function createPdfPageSelectCommand(command: CommandStamp & Payload<'pdf.page.select.v1'>) {
  const { materialId, page, surface, purpose = 'navigation', ...stamp } = command
  return create('pdf.page.select.v1', stamp, { materialId, page, surface, purpose })
}

export function createPdfPlaybackControlCommand(command: CommandStamp & Payload<'pdf.playback.control.v1'>) {
  const { materialId, action, surface, ...stamp } = command
  return create('pdf.playback.control.v1', stamp, { materialId, action, surface })
}

export function createPdfSettingsUpdateCommand({
  materialId,
  patch,
  ...stamp
}: CommandStamp & Payload<'pdf.settings.update.v1'>) {
  return create('pdf.settings.update.v1', stamp, { materialId, patch })
}
