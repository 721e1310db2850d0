/*
 * Defines the commands that import and remove an image, with one table as the source of both their
 * types and their checks. The validator reads a command's payload with the table entry for its
 * type, and the two create functions build commands through a maker that is given this same
 * validator.
 */
import type { CommandTable } from '../core/command-table.ts'
import { namedErrors } from '../core/named-errors.ts'
import { commandMaker, payloadCommandValidator, type CommandStamp, type PayloadCommandsOf } from '../core/payload-commands.ts'
import { accept, isFilledText, isRecord, shape } from '../core/shape.ts'
import { IMPORT_TARGET, materialImportPayload, type MaterialImportPayload } from './material-import.ts'

const refuse = namedErrors('ImageCommandError')

/**
 * Fields are checked in the order written: an import with neither a location nor a valid
 * catalogScope is refused for the location. The arrows put off refuse until a check fails.
 */
const PAYLOADS = {
  'material.image.import.v1': shape({
    location: accept(isFilledText, () => refuse('IMAGE_LOCATION_REQUIRED', 'Для импорта IMAGE требуется location.')),
    ...IMPORT_TARGET,
  }),
  'material.image.remove.v1': shape({
    materialId: accept(isFilledText, () => refuse('IMAGE_MATERIAL_REQUIRED', 'Для удаления IMAGE требуется materialId.')),
  }),
} satisfies CommandTable

export type ImageCommand = PayloadCommandsOf<typeof PAYLOADS>

/** Hands the command on as it is, or refuses it. */
export const validateImageCommand = payloadCommandValidator(PAYLOADS, {
  refuse,
  codePrefix: 'IMAGE',
  subject: 'IMAGE',
  readPayload: accept(isRecord, () => refuse('IMAGE_PAYLOAD_INVALID', 'payload IMAGE должен быть объектом.')),
})

const create = commandMaker(validateImageCommand)

export function createImageCommand(command: CommandStamp & MaterialImportPayload): ImageCommand {
  // The payload is built before create runs, so a refusal from materialImportPayload comes ahead
  // of the validator's own checks.
  return create('material.image.import.v1', command, materialImportPayload(command))
}

export function createImageRemoveCommand(command: CommandStamp & { readonly materialId: string }): ImageCommand {
  return create('material.image.remove.v1', command, { materialId: command.materialId })
}
