import { codedError } from '../core/coded-error.ts'
import { isBoolean, isOneOf, isRecord, ownField } from '../core/shape.ts'
import { MATERIAL_AUDIO_DESTINATIONS, type MaterialAudioDestination } from './audio-destination.ts'

/** Which destinations a material's sound may reach. */
export type MaterialAudioRoutes = Readonly<Record<MaterialAudioDestination, boolean>>

const isMaterialDestination = isOneOf(MATERIAL_AUDIO_DESTINATIONS)

/** Every destination is on unless it was switched off. */
export function materialAudioRoutes(routes?: unknown): MaterialAudioRoutes {
  const isOn = (destination: MaterialAudioDestination) => ownField(routes, destination) !== false
  return {
    air: isOn('air'),
    record: isOn('record'),
    stream: isOn('stream'),
    monitor: isOn('monitor'),
    conference: isOn('conference'),
  }
}

/** Older settings do not know the conference. */
export function validateMaterialAudioRoutes(routes: unknown): MaterialAudioRoutes {
  const isComplete =
    isRecord(routes) &&
    Object.keys(routes).every(isMaterialDestination) &&
    ['air', 'record', 'stream', 'monitor'].every((destination) => isBoolean(ownField(routes, destination)))
  if (!isComplete) throw codedError('MATERIAL_AUDIO_ROUTES_INVALID', 'Укажите маршруты: эфир, запись, трансляция и мониторинг.')
  return Object.freeze(materialAudioRoutes(routes))
}
