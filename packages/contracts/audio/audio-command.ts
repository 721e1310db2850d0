import { flatCommands } from '../core/flat-commands.ts'
import {
  accept,
  isBoolean,
  isNumberFrom,
  isRecord,
  isWritten,
  optional,
  ownField,
  shape,
  type PlainRecord,
  type Read,
} from '../core/shape.ts'
import { toNumber, type Numeric } from '../core/to-number.ts'
import { toText } from '../core/to-text.ts'
import {
  isAudioBus,
  isAudioDestination,
  isAudioGainDb,
  isCustomAudioDestination,
  isDirectionAudioDestination,
  isDirectionAudioSend,
  isSourceAudioBus,
  normalizeDestination,
  type AudioDestinationId,
} from './audio-destination.ts'
import { validateAudioRouteMix, type AudioRouteMix } from './audio-route-mix.ts'
import { normalizeStreamAudioMix, type StreamAudioMix } from './stream-audio-mix.ts'

export const AUDIO_COMMAND_TYPES = Object.freeze({
  restoreProfile: 'audio.profile.restore.v1',
  send: 'audio.send.set.v1',
  sendReset: 'audio.send.reset.v1',
  sourceControl: 'audio.source.control.v1',
  destinationConfigure: 'audio.destination.configure.v1',
  streamMix: 'audio.stream.mix.set.v1',
  streamOutput: 'audio.stream.output.set.v1',
  attach: 'audio.source.attach.v1',
  detach: 'audio.source.detach.v1',
  routing: 'audio.routing.update.v1',
  sourceRoutes: 'audio.source.routes.set.v1',
  level: 'audio.level.set.v1',
  mute: 'audio.mute.set.v1',
  busEnabled: 'audio.bus.enabled.set.v1',
  device: 'audio.device.select.v1',
  destinationEnabled: 'audio.destination.enabled.set.v1',
  destinationBus: 'audio.destination.bus.set.v1',
} as const)

const TYPES = AUDIO_COMMAND_TYPES

const { refuse, text, validator } = flatCommands({
  errorName: 'AudioCommandContractError',
  codePrefix: 'AUDIO',
  notARecord: 'Аудиокоманда должна быть объектом.',
  missing: ' обязано.',
})

/** For a field that the command keeps as it was sent once its contract has read it. */
const asSent =
  <T>(read: Read<unknown>): Read<T> =>
  (value) => {
    read(value)
    return value as T
  }

const flag = (code: string, message: string) => accept(isBoolean, () => refuse(code, message))
const isLevel = isNumberFrom(0, 1)

const sourceId = text('sourceId')
const deviceId = text('deviceId')
const refuseDestination = (value: unknown) =>
  refuse('AUDIO_DESTINATION_INVALID', `Неизвестное назначение звука: ${toText(value)}.`)
const destinationId = accept(isAudioDestination, refuseDestination)
const refuseBus = (value: unknown) => refuse('AUDIO_BUS_INVALID', `Неизвестная аудиошина: ${toText(value)}.`)
const bus = accept(isAudioBus, refuseBus)

const refuseControl = () => refuse('AUDIO_SOURCE_CONTROL_INVALID', 'Некорректный уровень или выключение источника.')
const readControl = shape({
  sourceId,
  level: optional(accept(isLevel, refuseControl)),
  muted: optional(accept(isBoolean, refuseControl)),
})

function readSourceControl(command: unknown) {
  const control = readControl(command)
  if (control.level === undefined && control.muted === undefined) throw refuseControl()
  return control
}

const readSendEnds = shape({ destinationId, sourceId })

/** The sound that a direction itself shows goes to its own destination only. */
function readSendTarget(command: unknown) {
  const ends = readSendEnds(command)
  if (isDirectionAudioSend(ends.sourceId) && !isDirectionAudioDestination(ends.destinationId))
    throw refuse('AUDIO_DESTINATION_INVALID', 'Посыл звука направления доступен только для его физического выхода.')
  return ends
}

const refuseSend = () => refuse('AUDIO_SEND_INVALID', 'Неверный уровень или состояние связи.')
const readSend = shape({ enabled: accept(isBoolean, refuseSend), gainDb: accept(isAudioGainDb, refuseSend) })

const customDestinationId: Read<AudioDestinationId> = (value) =>
  accept(isCustomAudioDestination, () => refuse('AUDIO_DESTINATION_PROTECTED', 'Используйте настройки существующего выхода.'))(
    destinationId(value),
  )

/** An output that is switched off may be without a device. */
function readConfiguration(configuration: unknown): void {
  normalizeDestination(configuration, '')
  const device = ownField(configuration, 'deviceId')
  if (device !== '' || ownField(configuration, 'enabled') !== false) deviceId(device)
}

const refuseRoutes = () => refuse('AUDIO_SOURCE_ROUTES_INVALID', 'Нужно указать назначения звукового источника.')
type SourceRoutes = Readonly<Partial<Record<AudioDestinationId, boolean>>>
const isSourceRoutes = (value: unknown): value is SourceRoutes =>
  isRecord(value) &&
  Object.keys(value).every(isAudioDestination) &&
  ['air', 'record', 'stream', 'monitor'].every((id) => isBoolean(ownField(value, id)))

const metadata = optional(
  accept(
    (value): value is string => isWritten(value) && value.length <= 256,
    () => refuse('AUDIO_SOURCE_METADATA_INVALID', 'Некорректное название аудиоисточника.'),
  ),
)

const isNumericLevel = (value: unknown): value is Numeric => isLevel(toNumber(value))

const COMMANDS = {
  [TYPES.restoreProfile]: shape({ profile: accept(isRecord, () => new Error('AUDIO_PROFILE_INVALID')) }),
  [TYPES.send]: (command) => ({ ...readSendTarget(command), ...readSend(command) }),
  [TYPES.sendReset]: readSendTarget,
  [TYPES.sourceControl]: readSourceControl,
  [TYPES.destinationConfigure]: shape({
    destinationId: customDestinationId,
    configuration: asSent<PlainRecord | undefined>(readConfiguration),
  }),
  [TYPES.streamMix]: shape({ mix: asSent<Partial<StreamAudioMix> | undefined>((mix) => normalizeStreamAudioMix(mix)) }),
  /** Absent when stream and recording carry another program. */
  [TYPES.streamOutput]: shape({ outputId: optional(accept(isDirectionAudioDestination, refuseDestination)) }),
  [TYPES.attach]: shape({
    sourceId,
    sourceKind: text('sourceKind'),
    name: metadata,
    routeKey: metadata,
    materialId: metadata,
    bus,
  }),
  [TYPES.detach]: shape({ sourceId }),
  [TYPES.routing]: shape({ sourceId, bus }),
  [TYPES.sourceRoutes]: shape({
    routeMix: optional(asSent<AudioRouteMix>(validateAudioRouteMix)),
    sourceId,
    routes: accept(isSourceRoutes, refuseRoutes),
  }),
  [TYPES.level]: shape({
    /** A source or a bus, here as in the two commands below. */
    sourceId,
    durationMs: optional(
      accept(isNumberFrom(0, 12_000), () =>
        refuse('AUDIO_DURATION_INVALID', 'Длительность изменения уровня должна быть от 0 до 12000 мс.'),
      ),
    ),
    level: accept(isNumericLevel, () => refuse('AUDIO_LEVEL_INVALID', 'level должен быть от 0 до 1.')),
  }),
  [TYPES.mute]: shape({ sourceId, muted: flag('AUDIO_MUTE_INVALID', 'muted должен быть логическим значением.') }),
  [TYPES.busEnabled]: shape({
    sourceId: (value) => bus(sourceId(value)),
    enabled: flag('AUDIO_BUS_ENABLED_INVALID', 'enabled должен быть логическим значением.'),
  }),
  [TYPES.device]: shape({
    deviceId,
    /** The air destination when there is none. */
    destinationId: (value) => (value === '' ? undefined : optional(destinationId)(value)),
  }),
  [TYPES.destinationEnabled]: shape({
    destinationId,
    enabled: flag('AUDIO_DESTINATION_ENABLED_INVALID', 'enabled должен быть логическим значением.'),
  }),
  [TYPES.destinationBus]: shape({
    destinationId,
    bus: (value) =>
      accept(isSourceAudioBus, () => refuse('AUDIO_ROUTE_MASTER_INVALID', 'Master не является отдельным источником маршрута.'))(
        bus(value),
      ),
    enabled: flag('AUDIO_ROUTE_ENABLED_INVALID', 'enabled должен быть логическим значением.'),
  }),
} satisfies Record<(typeof TYPES)[keyof typeof TYPES], Read<unknown>>

export type AudioCommand = ReturnType<typeof validateAudioCommand>

/** Hands the command on as it is, or refuses it. */
export const validateAudioCommand = validator(COMMANDS)
