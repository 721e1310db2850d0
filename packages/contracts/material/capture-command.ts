/*
 * Tests the envelope of capture commands and builds them. Each creator passes its result through
 * the validator, so an empty commandId throws where the command is made. Refusals come in the
 * order type, stamp, payload, and last the import scope of an add command.
 */
import { codedError } from '../core/coded-error.ts'
import type { CommandEnvelope } from '../core/envelopes.ts'
import { isFilledText, isOneOf, isRecord } from '../core/shape.ts'
import { validateMaterialImportScope, type MaterialImportScope } from './material-import.ts'

const CAPTURE_ADD = 'capture.source.add.v1'
const CAPTURE_REMOVE = 'capture.source.remove.v1'
const CAPTURE_SETTINGS = 'capture.source.settings.v1'

const isCaptureCommandType = isOneOf([CAPTURE_ADD, CAPTURE_REMOVE, CAPTURE_SETTINGS])

/** Source and patch are tested by the service that knows what can be captured. */
export type CaptureCommand =
  | CommandEnvelope<typeof CAPTURE_ADD, { readonly source?: unknown; readonly catalogScope?: MaterialImportScope }>
  | CommandEnvelope<typeof CAPTURE_REMOVE, { readonly materialId?: unknown }>
  | CommandEnvelope<typeof CAPTURE_SETTINGS, { readonly materialId?: unknown; readonly patch?: unknown }>

/** Hands the command on as it is, or refuses it. */
export function validateCaptureCommand(command: unknown): CaptureCommand {
  if (!isRecord(command) || !isCaptureCommandType(command['type']))
    throw codedError('CAPTURE_COMMAND_INVALID', 'Команда источника не поддерживается.')
  // A command that lacks both fields is refused for commandId, the first in the list.
  for (const field of ['commandId', 'createdAt'])
    if (!isFilledText(command[field])) throw codedError('CAPTURE_COMMAND_FIELD_INVALID', `Поле ${field} обязательно.`)
  if (!isRecord(command['payload'])) throw codedError('CAPTURE_PAYLOAD_INVALID', 'payload обязателен.')
  // Needs the record test above it. The scope sits beside `source` in the payload, so the whole
  // payload is handed over, and the call matters here for what it throws.
  if (command['type'] === CAPTURE_ADD) validateMaterialImportScope(command['payload'])
  // The same object, not a copy: a later change by the caller shows in the accepted command too.
  return command as unknown as CaptureCommand
}

interface Stamp {
  readonly commandId: string
  readonly createdAt: string
}

export function createCaptureAddCommand({
  commandId,
  createdAt,
  source,
  catalogScope,
}: Stamp & { readonly source: object; readonly catalogScope?: MaterialImportScope | undefined }): CaptureCommand {
  // Without a scope the key is left out altogether instead of being present with the value
  // undefined.
  const payload = { source, ...(catalogScope !== undefined && { catalogScope }) }
  return validateCaptureCommand({ type: CAPTURE_ADD, commandId, createdAt, payload })
}

export function createCaptureRemoveCommand(command: Stamp & { readonly materialId: string }): CaptureCommand {
  const { commandId, createdAt, materialId } = command
  return validateCaptureCommand({ type: CAPTURE_REMOVE, commandId, createdAt, payload: { materialId } })
}

export function createCaptureSettingsCommand(
  command: Stamp & { readonly materialId: string; readonly patch: object },
): CaptureCommand {
  const { commandId, createdAt, materialId, patch } = command
  return validateCaptureCommand({ type: CAPTURE_SETTINGS, commandId, createdAt, payload: { materialId, patch } })
}
