import type { CommandTable } from '../core/command-table.ts'
import { namedErrors } from '../core/named-errors.ts'
import { commandMaker, payloadCommandValidator, type CommandStamp, type PayloadCommandsOf } from '../core/payload-commands.ts'
import { accept, isBoolean, isFilledText, isOneOf, isRecord, isWholeNumberFrom, optional, shape } from '../core/shape.ts'
import { IMPORT_TARGET, materialImportPayload, type MaterialImportPayload } from '../material/material-import.ts'
import { readPageSettings, readSelectPurpose } from '../pdf/pdf-command.ts'
import { isMaterialSurface } from './material-surfaces.ts'

const refuse = namedErrors('PresentationCommandError')

const PLAYBACK_ACTIONS = Object.freeze(['first', 'previous', 'play', 'pause', 'next', 'last'] as const)

export type PlaybackAction = (typeof PLAYBACK_ACTIONS)[number]

const refusePayload = () => refuse('PPTX_COMMAND_PAYLOAD_INVALID', 'Нужны параметры команды PPTX.')
const materialId = accept(isFilledText, () => refuse('PPTX_MATERIAL_REQUIRED', 'Для команды требуется materialId.'))
const surface = accept(isMaterialSurface, () => refuse('PPTX_SURFACE_INVALID', 'Нужно указать Preview или Program.'))
const readMaterial = shape({ materialId })

const PAYLOADS = {
  'material.pptx.import.v1': shape({
    location: accept(isFilledText, () => refuse('PPTX_LOCATION_REQUIRED', 'Для импорта PPTX требуется location.')),
    ...IMPORT_TARGET,
  }),
  'material.pptx.remove.v1': readMaterial,
  'pptx.open.v1': shape({
    materialId,
    /** Nobody waits for it yet: no other show has to end for it. */
    ahead: optional(accept(isBoolean, refusePayload)),
  }),
  'pptx.control.enter.v1': readMaterial,
  /** The operator's answer whether a protected slide show may be opened without the right to change it. */
  'pptx.readonly.confirm.v1': shape({
    materialId,
    accepted: accept(isBoolean, () => refuse('PPTX_READONLY_DECISION_REQUIRED', 'Нужно явное решение режима только для чтения.')),
  }),
  'pptx.slide.change.v1': shape({
    materialId,
    surface,
    slide: accept(isWholeNumberFrom(1), () => refuse('PPTX_SLIDE_INVALID', 'Номер слайда должен быть целым числом от 1.')),
    purpose: readSelectPurpose,
  }),
  /** With "next" and "previous" a live show goes one click on or back, animations included. */
  'pptx.playback.control.v1': shape({
    materialId,
    surface,
    action: accept(isOneOf(PLAYBACK_ACTIONS), () => refuse('PPTX_ACTION_INVALID', 'Действие PPTX не поддерживается.')),
  }),
  'pptx.close.v1': readMaterial,
  'pptx.settings.update.v1': (payload) => {
    readMaterial(payload)
    return readPageSettings(payload)
  },
} satisfies CommandTable

export type PresentationCommand = PayloadCommandsOf<typeof PAYLOADS>

/** Hands the command on as it is, or refuses it. */
export const validatePresentationCommand = payloadCommandValidator(PAYLOADS, {
  refuse,
  codePrefix: 'PPTX',
  subject: 'PPTX',
  readPayload: accept(isRecord, refusePayload),
})

export const createPresentationCommand = (command: PresentationCommand): PresentationCommand =>
  validatePresentationCommand(command)

const create = commandMaker(validatePresentationCommand)

export const createPresentationImportCommand = (command: CommandStamp & MaterialImportPayload): PresentationCommand =>
  create('material.pptx.import.v1', command, materialImportPayload(command))

export function createPresentationOpenCommand(
  command: CommandStamp & { readonly materialId: string; readonly ahead?: boolean },
): PresentationCommand {
  const { materialId, ahead = false } = command
  return create('pptx.open.v1', command, { materialId, ahead })
}

type Settings = Extract<PresentationCommand, { type: 'pptx.settings.update.v1' }>['payload']

export function createPresentationSettingsCommand(command: CommandStamp & Settings): PresentationCommand {
  const { materialId, patch } = command
  return create('pptx.settings.update.v1', command, { materialId, patch })
}
