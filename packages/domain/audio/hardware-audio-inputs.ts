import { isChannelList } from '#contracts/audio/audio-destination.ts'
import { isFilledText, isText, ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { dbToGain } from './db-to-gain.ts'

/** The one microphone that has neither a card of its own nor routes that the operator could see. */
export const MICROPHONE_SOURCE = 'microphone:input'

const MAX_INPUTS = 64
const MAX_CHANNEL = 32
const GAIN_DB = { min: -12, max: 12, initial: 3 }

const isInputId = (value: unknown): value is string => isText(value) && /^[a-z\d-]{1,80}$/i.test(value)
const isDeviceId = (value: unknown): value is string => isFilledText(value) && value.length <= 1024

/** How much an input is raised, in decibels. What is no number takes the initial gain. */
export function inputGainDb(value: unknown): number {
  const isEmpty = value === null || (isText(value) && value.trim() === '')
  const gainDb = isEmpty ? NaN : toNumber(value)
  return Number.isFinite(gainDb) ? Math.min(GAIN_DB.max, Math.max(GAIN_DB.min, gainDb)) : GAIN_DB.initial
}

export function inputGain(value: unknown): number {
  return dbToGain(inputGainDb(value))
}

/** One channel for mono or two for stereo, as a copy. */
export function inputChannels(channels: unknown, maxChannel: number): number[] {
  if (!isChannelList(channels, maxChannel)) throw new Error('Выберите один канал для моно или два разных канала для стерео.')
  return [...channels]
}

/** An input is recorded and sent out, but not heard in the room unless the operator wants it. */
export function hardwareInputRoutes(routes?: unknown) {
  return {
    air: ownField(routes, 'air') === true,
    record: ownField(routes, 'record') !== false,
    stream: ownField(routes, 'stream') !== false,
    monitor: ownField(routes, 'monitor') === true,
    conference: ownField(routes, 'conference') !== false,
  }
}

function restoreInput(stored: unknown) {
  const id = ownField(stored, 'id')
  const name = ownField(stored, 'name')
  const deviceId = ownField(stored, 'deviceId')
  const channels = ownField(stored, 'channels')
  const level = ownField(stored, 'level')
  if (!isInputId(id) || !isDeviceId(deviceId) || !isChannelList(channels, MAX_CHANNEL)) return null
  return {
    id,
    name: (isFilledText(name) ? name : 'Аудиовход').slice(0, 80),
    deviceId,
    channels: [...channels],
    enabled: ownField(stored, 'enabled') === true,
    gainDb: inputGainDb(ownField(stored, 'gainDb')),
    level: typeof level === 'number' && Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : 1,
    muted: ownField(stored, 'muted') === true,
    routes: hardwareInputRoutes(ownField(stored, 'routes')),
  }
}

/** A microphone or a line of a sound card that the operator has added. */
export type HardwareAudioInput = NonNullable<ReturnType<typeof restoreInput>>

/** Reads the saved inputs. Damaged ones are dropped, never fatal. */
export function restoreHardwareInputs(document: unknown): HardwareAudioInput[] {
  const inputs = ownField(document, 'inputs')
  if (!Array.isArray(inputs)) return []
  return inputs.slice(0, MAX_INPUTS).flatMap((stored: unknown) => restoreInput(stored) ?? [])
}
