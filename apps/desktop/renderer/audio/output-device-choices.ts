import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'
import type { Choice } from '../toolkit/setting-row.ts'

export const SYSTEM_DEVICE = 'default'

/** The outputs to choose from, after the system's own choice. One that was chosen and is gone stays in the list, and says so. */
export function outputDeviceChoices(devices: readonly AudioOutputDevice[], chosen: string): readonly Choice[] {
  const own = devices
    .filter(({ id }) => id !== SYSTEM_DEVICE)
    .map(({ id, label = id }) => ({ value: id, text: label, isOwnName: true }))
  const isMissing = chosen !== '' && chosen !== SYSTEM_DEVICE && !own.some(({ value }) => value === chosen)
  return [
    { value: SYSTEM_DEVICE, text: 'Системный выход — автоматически' },
    ...own,
    ...(isMissing ? [{ value: chosen, text: 'Выбранное устройство недоступно', disabled: true }] : []),
  ]
}

/** Browsers that don't know which device the system chose give it one of these names. */
const NAMELESS = ['', 'Default', 'Системный выход']

/** Where the sound goes now. */
export function currentOutputText(devices: readonly AudioOutputDevice[], chosen: string, whenMissing: string): string {
  const label = devices.find(({ id }) => id === chosen)?.label ?? ''
  if (!NAMELESS.includes(label)) return `Сейчас: ${label}`
  return chosen === SYSTEM_DEVICE ? 'Используется выход, выбранный в настройках компьютера.' : whenMissing
}
