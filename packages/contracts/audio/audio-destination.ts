import { isKeyOf } from '../core/command-table.ts'
import {
  accept,
  areDistinct,
  isBoolean,
  isFilledText,
  isListOf,
  isNumberFrom,
  isOneOf,
  isRecord,
  isWholeNumberFrom,
  optional,
  shape,
} from '../core/shape.ts'
import type { PlainRecord, ShapeOf } from '../core/shape.ts'
import { ADDITIONAL_DIRECTION_IDS, outputAudioDestination } from '../output/directions.ts'

/** Every source sits on one of these; "master" stands over all destinations. */
export const SOURCE_AUDIO_BUSES = Object.freeze([
  'preview',
  'material',
  'player',
  'sampler',
  'capture',
  'microphone',
  'auxiliary',
] as const)
export const AUDIO_BUSES = Object.freeze([...SOURCE_AUDIO_BUSES, 'master'] as const)

/** The destinations that the routes of a material name. */
export const MATERIAL_AUDIO_DESTINATIONS = Object.freeze(['air', 'record', 'stream', 'monitor', 'conference'] as const)
/** Outputs that the operator configures. */
export const CUSTOM_AUDIO_DESTINATIONS = Object.freeze([
  'custom-1',
  'custom-2',
  'custom-3',
  'custom-4',
  'custom-5',
  'custom-6',
  'custom-7',
  'custom-8',
] as const)
export const AUDIO_DESTINATIONS = Object.freeze([...MATERIAL_AUDIO_DESTINATIONS, ...CUSTOM_AUDIO_DESTINATIONS] as const)
/** Played on a device; recording and stream are tapped instead. */
export const PHYSICAL_AUDIO_DESTINATIONS = Object.freeze(['air', 'monitor', 'conference', ...CUSTOM_AUDIO_DESTINATIONS] as const)
/** The sound of the additional directions, in their order. */
export const DIRECTION_AUDIO_DESTINATIONS = Object.freeze(ADDITIONAL_DIRECTION_IDS.map((id) => outputAudioDestination(id)))

export type SourceAudioBus = (typeof SOURCE_AUDIO_BUSES)[number]
export type AudioBus = (typeof AUDIO_BUSES)[number]
export type MaterialAudioDestination = (typeof MATERIAL_AUDIO_DESTINATIONS)[number]
export type AudioDestinationId = (typeof AUDIO_DESTINATIONS)[number]

export const AUDIO_DESTINATION_LABELS: Readonly<Record<AudioDestinationId, string>> = Object.freeze({
  air: 'Эфир / зал',
  record: 'Запись',
  stream: 'Трансляция',
  monitor: 'Мониторинг',
  conference: 'Виртуальный вход / выход',
  'custom-1': 'Аудиовыход 1',
  'custom-2': 'Аудиовыход 2',
  'custom-3': 'Аудиовыход 3',
  'custom-4': 'Аудиовыход 4',
  'custom-5': 'Аудиовыход 5',
  'custom-6': 'Аудиовыход 6',
  'custom-7': 'Аудиовыход 7',
  'custom-8': 'Аудиовыход 8',
})

/** Sends that exist on the direction destinations only and carry what a direction itself shows, by bus. */
export const DIRECTION_AUDIO_SENDS = Object.freeze({ material: 'direction-material', capture: 'direction-capture' } as const)

export const isSourceAudioBus = isOneOf(SOURCE_AUDIO_BUSES)
export const isAudioBus = isOneOf(AUDIO_BUSES)
export const isAudioDestination = isOneOf(AUDIO_DESTINATIONS)
export const isCustomAudioDestination = isOneOf(CUSTOM_AUDIO_DESTINATIONS)
export const isDirectionAudioDestination = isOneOf(DIRECTION_AUDIO_DESTINATIONS)
export const isDirectionAudioSend = isOneOf(Object.values(DIRECTION_AUDIO_SENDS))

/** In decibels; the lowest is silence. */
export const AUDIO_GAIN_DB = Object.freeze({ min: -90, max: 12 })
export const isAudioGainDb = isNumberFrom(AUDIO_GAIN_DB.min, AUDIO_GAIN_DB.max)

const refuseSend = () => new Error('AUDIO_SEND_INVALID')
const readSend = shape({
  enabled: accept(isBoolean, refuseSend),
  gainDb: accept(isAudioGainDb, refuseSend),
  /** The bus was made louder or quieter there, but never switched. */
  isLevelOnly: optional(accept(isBoolean, refuseSend)),
})

/** Whether and how loud something reaches a destination. */
export type AudioSend = ShapeOf<typeof readSend>
/** By the control key of a source, by a source bus, or by a direction send. */
export type AudioSends = Readonly<Record<string, AudioSend>>

const MAX_CHANNEL = 128
const hasLabel = isKeyOf(AUDIO_DESTINATION_LABELS)

function readSends(sends: unknown): AudioSends {
  if (sends === undefined) return {}
  if (!isRecord(sends)) throw refuseSend()
  return Object.fromEntries(Object.entries(sends).map(([key, send]) => [key, readSend(send)]))
}

/** One channel of a device for mono or two different ones for stereo, counted from 1. */
export function isChannelList(channels: unknown, maxChannel: number): channels is readonly number[] {
  const isList = isListOf(isWholeNumberFrom(1, maxChannel))(channels)
  return isList && [1, 2].includes(channels.length) && areDistinct(channels)
}

function readChannels(channels: unknown = [1, 2]): readonly number[] {
  if (!isChannelList(channels, MAX_CHANNEL)) throw new Error('AUDIO_CHANNELS_INVALID')
  return [...channels]
}

/** Puts name, channels and sends of a stored or configured destination right. Its other fields stay as they are. */
export function normalizeDestination(
  destination: unknown,
  destinationId: string,
): PlainRecord & { readonly name: string; readonly channels: readonly number[]; readonly sends: AudioSends } {
  const given = isRecord(destination) ? destination : {}
  const { name } = given
  const channels = readChannels(given['channels'])
  const sends = readSends(given['sends'])
  const label = hasLabel(destinationId) ? AUDIO_DESTINATION_LABELS[destinationId] : destinationId
  const isNamed = isFilledText(name) && name !== destinationId
  return { ...given, name: (isNamed ? name : label).slice(0, 128), channels, sends }
}
