import { accept, isFilledText, isNumberFrom, isOneOf, isRecord, optional, shape, type Read, type ShapeOf } from '../core/shape.ts'
import { isAudioGainDb, isDirectionAudioDestination, MATERIAL_AUDIO_DESTINATIONS } from './audio-destination.ts'

const MAX_ENTRIES = 64

const refuse = () => new Error('AUDIO_ROUTE_MIX_INVALID')

const readEntry = shape({
  /** Whose sound it is: the studio program's, the stream's own program's, or that of both. */
  group: accept(isOneOf(['air', 'custom', 'shared']), refuse),
  level: accept(isNumberFrom(0, 1), refuse),
  gainDb: optional(accept(isAudioGainDb, refuse)),
  /** Layers of one composition are heard together, so their levels add up. */
  compositionGroup: optional(accept(isFilledText, refuse)),
})

/** One place where a source is heard. */
export type AudioRouteMixEntry = ShapeOf<typeof readEntry>

const entries: Read<readonly AudioRouteMixEntry[]> = (value) => {
  if (!Array.isArray(value) || value.length > MAX_ENTRIES) throw refuse()
  return Array.from(value, (entry: unknown) => readEntry(entry))
}

/** Older senders leave the conference out. */
const conference: Read<readonly AudioRouteMixEntry[] | undefined> = (value = []) => entries(value)

const readRouteMix = shape({
  air: entries,
  record: entries,
  stream: entries,
  monitor: entries,
  conference,
  'custom-1': optional(entries),
  'custom-2': optional(entries),
})

/** Where a source is heard, by destination. */
export type AudioRouteMix = ShapeOf<typeof readRouteMix>

const isMaterialDestination = isOneOf(MATERIAL_AUDIO_DESTINATIONS)

export function validateAudioRouteMix(routeMix: unknown): AudioRouteMix {
  const isKey = (key: string) => isMaterialDestination(key) || isDirectionAudioDestination(key)
  if (!isRecord(routeMix) || !Object.keys(routeMix).every(isKey)) throw refuse()
  return readRouteMix(routeMix)
}
