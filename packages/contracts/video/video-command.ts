import { accept, isFilledText, isNumberFrom, isOneOf, ownField, shape, type Read } from '../core/shape.ts'
import { IMPORT_TARGET } from '../material/material-import.ts'
import { isMaterialSurface } from '../presentation/material-surfaces.ts'
import { readVideoSettingsPatch } from './video-settings-patch.ts'

/** The refusals of this contract carry a sentence for the operator and no code. */
const refuse = (message: string) => () => new Error(message)

const materialId = accept(isFilledText, refuse('Не задан VIDEO-материал.'))
const surface = accept(isMaterialSurface, refuse('Неверная VIDEO-поверхность.'))

const readImport = shape({
  ...IMPORT_TARGET,
  location: accept(isFilledText, refuse('Не задан VIDEO-файл.')),
})

const readMaterial = shape({ materialId })

const readPlayback = shape({
  materialId,
  surface,
  action: accept(isOneOf(['restart', 'previous', 'play', 'pause', 'next']), refuse('Неверная VIDEO-команда.')),
})

const readSeekTarget = shape({
  materialId,
  surface,
  positionSeconds: accept(isNumberFrom(0, Number.MAX_VALUE), refuse('Неверная VIDEO-позиция.')),
  purpose: accept(
    isOneOf(['playback', 'trim-preview', 'trim-preview-end', 'clock-observation']),
    refuse('Неверное назначение VIDEO seek.'),
  ),
})

function readSeek(payload: unknown) {
  const seek = readSeekTarget(payload)
  if (seek.purpose.startsWith('trim-preview') && seek.surface !== 'preview')
    throw new Error('Просмотр trim разрешён только в Preview.')
  return seek
}

export interface VideoCommandOf<Type extends string, Payload> {
  readonly type: Type
  readonly version: 1
  readonly commandId: string
  readonly createdAt: string
  readonly payload: Payload
}

/** Answers a copy of a command of this type, so that the sender's record may change afterwards. */
function open<Type extends string>(type: Type, command: unknown): VideoCommandOf<Type, unknown> {
  if (ownField(command, 'type') !== type || ownField(command, 'version') !== 1) throw new Error(`Неверная команда ${type}.`)
  for (const field of ['commandId', 'createdAt'])
    if (!isFilledText(ownField(command, field))) throw new Error(`Не задано ${field}.`)
  return structuredClone(command) as VideoCommandOf<Type, unknown>
}

function validator<const Type extends string, Payload>(type: Type, readPayload: Read<Payload>) {
  return (command: unknown): VideoCommandOf<Type, Payload> => {
    const copy = open(type, command)
    readPayload(copy.payload)
    return copy as VideoCommandOf<Type, Payload>
  }
}

export const validateVideoImportCommand = validator('material.video.import.v1', readImport)
export const validateVideoRemoveCommand = validator('material.video.remove.v1', readMaterial)
export const validateVideoDuplicateCommand = validator(
  'material.video.duplicate.v1',
  shape({ materialId: accept(isFilledText, refuse('Не задано исходное видео.')) }),
)
export const validateVideoPrepareCommand = validator('video.prepare.v1', readMaterial)
export const validateVideoPlaybackCommand = validator('video.playback.control.v1', readPlayback)
export const validateVideoSeekCommand = validator('video.seek.v1', readSeek)

const readSettings = shape({ materialId, patch: readVideoSettingsPatch })

/** Answers a frozen copy that holds the settings as they will be stored, and nothing else. */
export function validateVideoSettingsCommand(command: unknown) {
  const copy = open('video.settings.update.v1', command)
  return Object.freeze({ ...copy, payload: Object.freeze(readSettings(copy.payload)) })
}

export type VideoCommand = ReturnType<
  | typeof validateVideoImportCommand
  | typeof validateVideoRemoveCommand
  | typeof validateVideoDuplicateCommand
  | typeof validateVideoPrepareCommand
  | typeof validateVideoPlaybackCommand
  | typeof validateVideoSeekCommand
  | typeof validateVideoSettingsCommand
>
