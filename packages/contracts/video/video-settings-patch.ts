import { isKeyOf } from '../core/command-table.ts'
import { isRecord } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'

/** Any value will do for a switch: it is on unless the value is empty. */
const flag = (value: unknown): boolean => Boolean(value)

function volume(value: unknown): number {
  const percent = toNumber(value)
  if (percent >= 0 && percent <= 100) return percent
  throw new Error('Неверная громкость VIDEO.')
}

/** Seconds from the start of the file; null for no limit. */
function trimPoint(value: unknown): number | null {
  if (value === null) return null
  const seconds = toNumber(value)
  if (seconds >= 0 && seconds < Infinity) return seconds
  throw new Error('Неверная граница VIDEO.')
}

const SETTINGS = {
  loop: flag,
  pingPong: flag,
  muted: flag,
  autoplay: flag,
  restartOnShow: flag,
  pauseOnHide: flag,
  volume,
  trimStart: trimPoint,
  trimEnd: trimPoint,
}
const isSetting = isKeyOf(SETTINGS)

export type VideoSettingsPatch = { readonly [Key in keyof typeof SETTINGS]?: ReturnType<(typeof SETTINGS)[Key]> }

/** Reads the settings to change, in the order in which they stand there. */
export function readVideoSettingsPatch(patch: unknown): VideoSettingsPatch {
  const settings = Object.entries(isRecord(patch) ? patch : {}).map(([key, value]) => {
    if (!isSetting(key)) throw new Error(`Поле VIDEO не поддерживается: ${key}.`)
    return [key, SETTINGS[key](value)]
  })
  if (settings.length === 0) throw new Error('Нет VIDEO-настроек для изменения.')
  return Object.freeze(Object.fromEntries(settings) as VideoSettingsPatch)
}
