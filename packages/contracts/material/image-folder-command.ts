/*
 * Defines the commands for image folders: import, choice of a picture, playback, settings and
 * removal. Small readers for single fields are combined into payload readers, and PAYLOADS assigns
 * these to command types. Both the ImageFolderCommand union and the validator come from that
 * table, so a new command starts there. The create functions pick the payload fields out of a flat
 * argument and pass them to a maker that holds the validator.
 */
import type { CommandTable } from '../core/command-table.ts'
import { namedErrors } from '../core/named-errors.ts'
import { patchOf } from '../core/patch.ts'
import { commandMaker, payloadCommandValidator, type CommandStamp, type PayloadCommandsOf } from '../core/payload-commands.ts'
import { accept, isBoolean, isFilledText, isOneOf, isRecord, isWholeNumberFrom, ownField, shape } from '../core/shape.ts'
import { isMaterialSurface } from '../presentation/material-surfaces.ts'
import { PAGE_INTERVAL_MAX_MS, PAGE_INTERVAL_MIN_MS } from '../presentation/page-interval.ts'
import { isPageTransitionSetting, PAGE_TRANSITION_MAX_MS } from '../presentation/page-transition.ts'
import { IMPORT_TARGET, materialImportPayload, type MaterialImportPayload } from './material-import.ts'

const imageFolderError = namedErrors('ImageFolderCommandError')
/**
 * Returns a function rather than an error, so it can be handed to accept and runs only on failure.
 * It also adds the prefix: 'INDEX_INVALID' becomes IMAGE_FOLDER_INDEX_INVALID.
 */
const refuse = (code: string, message: string) => () => imageFolderError(`IMAGE_FOLDER_${code}`, message)

const materialId = accept(isFilledText, refuse('MATERIAL_REQUIRED', 'Требуется materialId.'))
const surface = accept(isMaterialSurface, refuse('SURFACE_INVALID', 'Нужно указать Preview или Program.'))

export const isImageFolderAction = isOneOf(['play', 'pause', 'stop', 'restart', 'toggle-loop'])

const readTransport = shape({
  materialId,
  action: accept(isImageFolderAction, refuse('ACTION_INVALID', 'Действие не поддерживается.')),
})

/** Looping belongs to the folder, everything else to the place where it is shown. */
function readPlayback(payload: unknown) {
  // Comes first because the action decides whether a surface is needed. An unknown action is
  // therefore refused as such even when the surface is missing too.
  const transport = readTransport(payload)
  // For 'toggle-loop' the payload's surface is not looked at, so the command is valid without one.
  // The other four actions are refused without a known surface.
  return { ...transport, surface: transport.action === 'toggle-loop' ? undefined : surface(ownField(payload, 'surface')) }
}

/**
 * An empty patch is valid. Unknown keys are refused before values are tested, and values are
 * tested in the order of this table, not of the patch: { loop: 1, autoplay: 1 } is refused for
 * autoplay. The messages state the limits in words, so they have to change together with the
 * imported constants.
 */
const readPatch = patchOf(
  {
    autoplay: accept(isBoolean, refuse('AUTOPLAY_INVALID', 'Автопоказ должен быть логическим значением.')),
    loop: accept(isBoolean, refuse('LOOP_INVALID', 'Цикл должен быть логическим значением.')),
    shuffle: accept(isBoolean, refuse('SHUFFLE_INVALID', 'Случайный порядок должен быть логическим значением.')),
    intervalMs: accept(
      isWholeNumberFrom(PAGE_INTERVAL_MIN_MS, PAGE_INTERVAL_MAX_MS),
      refuse('INTERVAL_INVALID', 'Интервал должен быть от 250 мс до 1 часа.'),
    ),
    transitionType: accept(isPageTransitionSetting, refuse('TRANSITION_INVALID', 'Переход не поддерживается.')),
    transitionDurationMs: accept(
      isWholeNumberFrom(0, PAGE_TRANSITION_MAX_MS),
      refuse('TRANSITION_DURATION_INVALID', 'Длительность перехода должна быть от 0 до 10 секунд.'),
    ),
  },
  {
    notARecord: refuse('SETTINGS_INVALID', 'Нужны настройки папки.'),
    // Calls imageFolderError directly because refuse has no parameter for details, and the caller
    // should learn which key was unknown.
    unknownKey: (key) => imageFolderError('IMAGE_FOLDER_SETTING_UNSUPPORTED', 'Настройка не поддерживается.', { key }),
  },
)

/**
 * The order of fields is the order of refusals: a selection with purpose 'fun' and index 0 is
 * refused for its purpose. The purpose may also be null or left out.
 */
const PAYLOADS = {
  'material.image-folder.import.v1': shape({
    location: accept(isFilledText, refuse('LOCATION_REQUIRED', 'Для импорта требуется папка.')),
    ...IMPORT_TARGET,
  }),
  'image-folder.item.select.v1': shape({
    materialId,
    /** Whether the picture is really turned to, or only looked at while the operator searches. */
    purpose: accept(
      isOneOf(['navigation', 'scrub-preview', null, undefined]),
      refuse('SELECT_PURPOSE_INVALID', 'Неизвестный режим выбора фотографии.'),
    ),
    index: accept(isWholeNumberFrom(1), refuse('INDEX_INVALID', 'Номер изображения должен быть целым числом от 1.')),
    surface,
  }),
  'image-folder.playback.control.v1': readPlayback,
  'image-folder.settings.update.v1': shape({ materialId, patch: readPatch }),
  'material.image-folder.remove.v1': shape({ materialId }),
} satisfies CommandTable

export type ImageFolderCommand = PayloadCommandsOf<typeof PAYLOADS>
/**
 * Picks the payload of one command type out of the union, so the create functions below follow the
 * table when a field changes.
 */
type Payload<Type extends ImageFolderCommand['type']> = Extract<ImageFolderCommand, { type: Type }>['payload']

/** Hands the command on as it is, or refuses it. */
export const validateImageFolderCommand = payloadCommandValidator(PAYLOADS, {
  refuse: imageFolderError,
  codePrefix: 'IMAGE_FOLDER',
  subject: 'папки изображений',
  readPayload: accept(isRecord, refuse('PAYLOAD_INVALID', 'Нужны параметры команды папки изображений.')),
})

const create = commandMaker(validateImageFolderCommand)

export function createImageFolderImportCommand(command: CommandStamp & MaterialImportPayload) {
  // materialImportPayload runs first as an argument, so a wrong catalogScope is reported even if
  // the location is empty as well.
  return create('material.image-folder.import.v1', command, materialImportPayload(command))
}

export function createImageFolderSelectCommand(command: CommandStamp & Payload<'image-folder.item.select.v1'>) {
  // The default replaces only undefined. A purpose of null is passed on as null, which the
  // validator accepts.
  const { materialId, index, surface, purpose = 'navigation' } = command
  return create('image-folder.item.select.v1', command, { materialId, index, surface, purpose })
}

export function createImageFolderPlaybackCommand(command: CommandStamp & Payload<'image-folder.playback.control.v1'>) {
  // With 'toggle-loop' the surface may be undefined here; the key is then still handed to create.
  const { materialId, action, surface } = command
  return create('image-folder.playback.control.v1', command, { materialId, action, surface })
}

export function createImageFolderSettingsCommand(command: CommandStamp & Payload<'image-folder.settings.update.v1'>) {
  const { materialId, patch } = command
  return create('image-folder.settings.update.v1', command, { materialId, patch })
}

export function createImageFolderRemoveCommand(command: CommandStamp & Payload<'material.image-folder.remove.v1'>) {
  return create('material.image-folder.remove.v1', command, { materialId: command.materialId })
}
