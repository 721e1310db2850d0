/*
 * Tests audio commands and builds them. The type of a command picks its payload reader from one
 * table, and the command types are derived from the same table, so an entry added there reaches
 * both. The validator refuses in the order type, version, stamp, payload, and answers a deep copy.
 * The creators test nothing themselves.
 */
import { isKeyOf, type CommandTable } from '../core/command-table.ts'
import { accept, isBoolean, isFilledText, isNumberFrom, isOneOf, isRecord, optional, ownField, shape } from '../core/shape.ts'
import type { Read, ShapeOf } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'
import { isMaterialSurface } from '../presentation/material-surfaces.ts'
import { IMPORT_TARGET } from './material-import.ts'

/** The refusals of this contract carry a sentence for the operator and no code. */
const refuse = (message: string) => () => new TypeError(message)

const materialId = accept(isFilledText, refuse('Не задан AUDIO-материал.'))
const surface = accept(isMaterialSurface, refuse('Неверная AUDIO-поверхность.'))
/** In seconds. */
const position = accept(isNumberFrom(0, Number.MAX_VALUE), refuse('Неверная AUDIO-позиция.'))

const flag = optional(accept(isBoolean, refuse('Неверное значение переключателя аудиоматериала.')))
const readSwitches = shape({ loop: flag, muted: flag, autoplay: flag })
/**
 * Has to name every field that `readSwitches` and `readVolume` read: a key missing here is refused
 * by `readPatch` as a stranger.
 */
const isSetting = isOneOf(['loop', 'muted', 'autoplay', 'volume'])

/** In percent; a text may hold the number. */
const volume = optional((value): number => accept(isNumberFrom(0, 100), refuse('Неверная громкость AUDIO.'))(toNumber(value)))
/**
 * '50' becomes 50, null and the empty text become 0, and 'loud' becomes NaN, which fails the range
 * test.
 */
const readVolume = shape({ volume })

/**
 * The order decides which refusal is heard: switches, then unknown keys, then volume. { loop: 1,
 * tempo: 2 } is refused for loop. A patch of { volume: undefined } has a key, so it passes and
 * reads as an empty record.
 */
function readPatch(patch: unknown) {
  if (!isRecord(patch) || Object.keys(patch).length === 0) throw new TypeError('Не заданы настройки аудиоматериала.')
  const switches = readSwitches(patch)
  const stranger = Object.keys(patch).find((key) => !isSetting(key))
  if (stranger !== undefined) throw new TypeError(`Поле AUDIO не поддерживается: ${stranger}.`)
  return { ...switches, ...readVolume(patch) }
}

/**
 * Passes the value on untested; `shape` leaves the field out when it is undefined.
 */
const asReported: Read<unknown> = (value) => value

const PAYLOADS = {
  'material.audio.import.v1': shape({
    ...IMPORT_TARGET,
    location: accept(isFilledText, refuse('Не задан AUDIO-файл.')),
  }),
  'material.audio.remove.v1': shape({ materialId }),
  'audio-material.playback.v1': shape({
    materialId,
    surface,
    action: accept(isOneOf(['restart', 'play', 'pause', 'stop']), refuse('Неверная AUDIO-команда транспорта.')),
  }),
  'audio-material.seek.v1': shape({ materialId, surface, position }),
  'audio-material.settings.v1': shape({ materialId, patch: readPatch }),
  /** What the page hears: where the sound is, and whether it has come to its end. */
  'audio-material.clock.v1': shape({
    materialId,
    surface,
    position,
    /** Of a file that is still loading there is none. */
    duration: asReported,
    playing: asReported,
    ended: optional(accept(isBoolean, refuse('Неверный признак завершения аудио.'))),
  }),
} satisfies CommandTable
const isCommandType = isKeyOf(PAYLOADS)

type Payloads = typeof PAYLOADS
type Stamp = ShapeOf<typeof readStamp>
interface CommandOf<Type extends keyof Payloads> extends Stamp {
  readonly type: Type
  readonly version: 1
  readonly payload: ShapeOf<Payloads[Type]>
}
/**
 * A union with one member for each table key, so a test of `type` also narrows `payload`.
 */
export type AudioMaterialCommand = { [Type in keyof Payloads]: CommandOf<Type> }[keyof Payloads]

const readStamp = shape({
  commandId: accept(isFilledText, refuse('Не задано commandId.')),
  createdAt: accept(isFilledText, refuse('Не задано createdAt.')),
})

/** Answers a copy of the whole command, with every tested number as one, or refuses it. */
export const validateAudioMaterialCommand: Read<AudioMaterialCommand> = (command) => {
  const type = ownField(command, 'type')
  if (!isCommandType(type)) throw new TypeError('Неизвестная команда AUDIO-материала.')
  if (ownField(command, 'version') !== 1) throw new TypeError(`Неверная команда ${type}.`)
  // Called for its refusals; the stamp in the answer comes from the command itself.
  readStamp(command)
  const payload = PAYLOADS[type](ownField(command, 'payload'))
  // `payload` stands after the spread so that the normalised one, with a volume of '50' turned
  // into 50, replaces the given one. Fields of the envelope that no reader knows are copied along.
  return structuredClone({ ...(command as AudioMaterialCommand), payload }) as AudioMaterialCommand
}

/** The receiver tests the command; whoever makes it only writes it down. */
function creator<const Type extends keyof Payloads>(type: Type) {
  // Whatever is not part of the stamp lands in the payload. Freezing is shallow: a settings
  // `patch` stays the caller's own object.
  return ({ commandId, createdAt, ...payload }: Stamp & ShapeOf<Payloads[Type]>) =>
    Object.freeze({ type, version: 1, commandId, createdAt, payload: Object.freeze(payload) })
}

export const createAudioMaterialImportCommand = creator('material.audio.import.v1')
export const createAudioMaterialRemoveCommand = creator('material.audio.remove.v1')
export const createAudioMaterialPlaybackCommand = creator('audio-material.playback.v1')
export const createAudioMaterialSeekCommand = creator('audio-material.seek.v1')
export const createAudioMaterialSettingsCommand = creator('audio-material.settings.v1')
export const createAudioMaterialClockCommand = creator('audio-material.clock.v1')
