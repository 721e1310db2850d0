import { validateMaterialAudioRoutes } from '../audio/material-audio-routes.ts'
import { isKeyOf } from '../core/command-table.ts'
import { namedErrors } from '../core/named-errors.ts'
import { accept, isBoolean, isFilledText, isNumberFrom, isRecord, isText, ownField, type Read } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'
import { isFitMode } from '../presentation/presentation-surface.ts'
import { PICTURE_LIMITS, type PictureNumber } from './picture-settings.ts'

const MATERIAL_SETTINGS_UPDATE = 'material.settings.update.v1'

const refuse = namedErrors('MaterialSettingsCommandError')

const notAText = (name: string) => () => refuse('MATERIAL_SETTINGS_INVALID', `${name} должен быть строкой.`, { name })

function number(name: PictureNumber): Read<number> {
  const isInRange = isNumberFrom(...PICTURE_LIMITS[name])
  return (value) => {
    const read = toNumber(value)
    if (isInRange(read)) return read
    throw refuse('MATERIAL_SETTINGS_INVALID', `${name} вне допустимого диапазона.`, { name, value })
  }
}

/** What every kind of material may be set to, with what it makes of the value. */
const SETTINGS = {
  name: accept(isText, notAText('name')),
  fit: accept(isFitMode, (value) => refuse('MATERIAL_SETTINGS_INVALID', 'Неизвестный режим показа.', { value })),
  /** The colour behind the picture. */
  background: accept(isFilledText, notAText('background')),
  /** The audio input whose sound the material carries; empty for none. */
  audioInputSourceId: (value) => accept(isText, notAText('Аудиовход'))(value).slice(0, 256),
  /** Whether that input is heard while the material is not on air, too. */
  audioInputIndependent: accept(isBoolean, () =>
    refuse('MATERIAL_SETTINGS_INVALID', 'Состояние аудиовхода должно быть логическим.'),
  ),
  audioRoutes: validateMaterialAudioRoutes,
  scale: number('scale'),
  stretchX: number('stretchX'),
  stretchY: number('stretchY'),
  offsetX: number('offsetX'),
  offsetY: number('offsetY'),
  rotate: number('rotate'),
  cropTop: number('cropTop'),
  cropRight: number('cropRight'),
  cropBottom: number('cropBottom'),
  cropLeft: number('cropLeft'),
} satisfies Record<string, Read<unknown>>
const isSetting = isKeyOf(SETTINGS)

export type MaterialSettingsPatch = { readonly [Key in keyof typeof SETTINGS]?: ReturnType<(typeof SETTINGS)[Key]> }

/** Reads the settings to change, in the order in which they stand there. */
export function normalizeMaterialSettingsPatch(patch: unknown): MaterialSettingsPatch {
  if (!isRecord(patch)) throw refuse('MATERIAL_SETTINGS_INVALID', 'patch должен быть объектом.')
  const settings = Object.entries(patch).map(([key, value]) => {
    if (isSetting(key)) return [key, SETTINGS[key](value)]
    throw refuse('MATERIAL_SETTINGS_FIELD_FORBIDDEN', `Поле ${key} не принадлежит общим настройкам материала.`, { key })
  })
  if (settings.length === 0) throw refuse('MATERIAL_SETTINGS_EMPTY', 'Нет настроек для изменения.')
  return Object.freeze(Object.fromEntries(settings) as MaterialSettingsPatch)
}

export interface MaterialSettingsCommand {
  readonly type: typeof MATERIAL_SETTINGS_UPDATE
  readonly version: 1
  readonly commandId: string
  readonly createdAt: string
  readonly correlationId: string | null
  readonly payload: { readonly materialId: string; readonly patch: MaterialSettingsPatch }
}

/** Answers a frozen copy that holds the settings as they will be stored, or refuses the command. */
export function validateMaterialSettingsCommand(command: unknown): MaterialSettingsCommand {
  if (!isRecord(command) || command['type'] !== MATERIAL_SETTINGS_UPDATE || command['version'] !== 1)
    throw refuse('MATERIAL_SETTINGS_COMMAND_UNSUPPORTED', 'Команда настроек материала не поддерживается.')
  const text = (holder: unknown, name: string) => accept(isFilledText, notAText(name))(ownField(holder, name))
  const { correlationId, payload } = command
  return Object.freeze({
    type: MATERIAL_SETTINGS_UPDATE,
    version: 1,
    commandId: text(command, 'commandId'),
    createdAt: text(command, 'createdAt'),
    correlationId: isText(correlationId) ? correlationId : null,
    payload: Object.freeze({
      materialId: text(payload, 'materialId'),
      patch: normalizeMaterialSettingsPatch(ownField(payload, 'patch')),
    }),
  })
}

export function createMaterialSettingsUpdateCommand({
  commandId,
  createdAt,
  correlationId = null,
  materialId,
  patch,
}: {
  readonly commandId: string
  readonly createdAt: string
  readonly correlationId?: string | null
  readonly materialId: string
  readonly patch: MaterialSettingsPatch
}): MaterialSettingsCommand {
  const payload = { materialId, patch }
  return validateMaterialSettingsCommand({
    type: MATERIAL_SETTINGS_UPDATE,
    version: 1,
    commandId,
    createdAt,
    correlationId,
    payload,
  })
}
