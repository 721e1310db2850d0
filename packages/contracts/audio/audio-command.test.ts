import { expect, test } from 'vitest'
import { AUDIO_COMMAND_TYPES, validateAudioCommand } from './audio-command.ts'

type Key = keyof typeof AUDIO_COMMAND_TYPES
const command = (key: Key, fields: object = {}) => ({
  type: AUDIO_COMMAND_TYPES[key],
  commandId: 'c',
  createdAt: 'now',
  ...fields,
})

const source = { sourceId: 'video:1' }
const routes = { air: true, record: false, stream: true, monitor: true }
const attach = { ...source, sourceKind: 'video', bus: 'material' }

test.each<[Key, object]>([
  ['restoreProfile', { profile: {} }],
  ['send', { destinationId: 'custom-2', sourceId: 'direction-material', enabled: true, gainDb: -90 }],
  ['sendReset', { destinationId: 'air', ...source }],
  ['sourceControl', { ...source, muted: false }],
  ['destinationConfigure', { destinationId: 'custom-3', configuration: { enabled: false, deviceId: '' } }],
  ['streamMix', {}],
  ['streamMix', { mix: { air: 0 } }],
  ['attach', { ...attach, name: 'a'.repeat(256), routeKey: undefined }],
  ['detach', source],
  ['routing', { ...source, bus: 'player' }],
  ['sourceRoutes', { ...source, routes: { ...routes, 'custom-8': true } }],
  ['level', { sourceId: 'master', level: '0.5', durationMs: 12_000 }],
  ['mute', { ...source, muted: true }],
  ['busEnabled', { sourceId: 'master', enabled: true }],
  ['device', { deviceId: 'default' }],
  ['device', { deviceId: 'default', destinationId: '' }],
  ['destinationEnabled', { destinationId: 'conference', enabled: false }],
  ['destinationBus', { destinationId: 'air', bus: 'capture', enabled: true }],
])('%s with %j passes as it is', (key, fields) => {
  const valid = command(key, fields)
  expect(validateAudioCommand(valid)).toBe(valid)
})

const FIELD = 'AUDIO_COMMAND_FIELD_INVALID'
const DESTINATION = 'AUDIO_DESTINATION_INVALID'
const CONTROL = ['AUDIO_SOURCE_CONTROL_INVALID', 'Некорректный уровень или выключение источника.'] as const
const SEND = ['AUDIO_SEND_INVALID', 'Неверный уровень или состояние связи.'] as const
const ROUTES = ['AUDIO_SOURCE_ROUTES_INVALID', 'Нужно указать назначения звукового источника.'] as const
const METADATA = ['AUDIO_SOURCE_METADATA_INVALID', 'Некорректное название аудиоисточника.'] as const
const OTHER_DIRECTION = 'Посыл звука направления доступен только для его физического выхода.'

test.each<[unknown, string, string]>([
  [[], 'AUDIO_COMMAND_INVALID', 'Аудиокоманда должна быть объектом.'],
  [{ ...command('mute'), commandId: '  ', createdAt: 1 }, FIELD, 'commandId обязано.'],
  [{ type: 'toString', commandId: 'c', createdAt: 'now' }, 'AUDIO_COMMAND_UNSUPPORTED', 'Неизвестная команда: toString.'],
  [command('sourceControl', { level: 2 }), FIELD, 'sourceId обязано.'],
  [command('sourceControl', source), ...CONTROL],
  [command('sourceControl', { ...source, level: 1.5 }), ...CONTROL],
  [command('sourceControl', { ...source, level: 1, muted: null }), ...CONTROL],
  [command('send', { destinationId: 'hall' }), DESTINATION, 'Неизвестное назначение звука: hall.'],
  [command('send', { destinationId: 'air', sourceId: 'direction-material' }), DESTINATION, OTHER_DIRECTION],
  [command('sendReset', { destinationId: 'air', sourceId: 'direction-capture' }), DESTINATION, OTHER_DIRECTION],
  [command('send', { destinationId: 'air', ...source, enabled: true, gainDb: 13 }), ...SEND],
  [command('send', { destinationId: 'air', ...source, enabled: 1, gainDb: 0 }), ...SEND],
  [
    command('destinationConfigure', { destinationId: 'monitor' }),
    'AUDIO_DESTINATION_PROTECTED',
    'Используйте настройки существующего выхода.',
  ],
  [command('destinationConfigure', { destinationId: 'custom-3' }), FIELD, 'deviceId обязано.'],
  [
    command('destinationConfigure', { destinationId: 'custom-3', configuration: { enabled: true, deviceId: '' } }),
    FIELD,
    'deviceId обязано.',
  ],
  [command('device', { destinationId: 'hall' }), FIELD, 'deviceId обязано.'],
  [command('device', { deviceId: 'd', destinationId: 'hall' }), DESTINATION, 'Неизвестное назначение звука: hall.'],
  [
    command('destinationEnabled', { destinationId: 'air' }),
    'AUDIO_DESTINATION_ENABLED_INVALID',
    'enabled должен быть логическим значением.',
  ],
  [command('destinationBus', { destinationId: 'air', bus: 'x' }), 'AUDIO_BUS_INVALID', 'Неизвестная аудиошина: x.'],
  [
    command('destinationBus', { destinationId: 'air', bus: 'master' }),
    'AUDIO_ROUTE_MASTER_INVALID',
    'Master не является отдельным источником маршрута.',
  ],
  [
    command('destinationBus', { destinationId: 'air', bus: 'player' }),
    'AUDIO_ROUTE_ENABLED_INVALID',
    'enabled должен быть логическим значением.',
  ],
  [command('busEnabled', source), 'AUDIO_BUS_INVALID', 'Неизвестная аудиошина: video:1.'],
  [command('busEnabled', { sourceId: 'player' }), 'AUDIO_BUS_ENABLED_INVALID', 'enabled должен быть логическим значением.'],
  [command('sourceRoutes', { ...source, routes: { ...routes, hall: true } }), ...ROUTES],
  [command('sourceRoutes', { ...source, routes: { air: true } }), ...ROUTES],
  [command('attach', { ...source, name: 1 }), FIELD, 'sourceKind обязано.'],
  [command('attach', { ...attach, name: 'a'.repeat(257), bus: 'x' }), ...METADATA],
  [command('attach', { ...attach, materialId: ' ' }), ...METADATA],
  [command('attach', { ...attach, bus: 'x' }), 'AUDIO_BUS_INVALID', 'Неизвестная аудиошина: x.'],
  [
    command('level', { ...source, durationMs: 12_000.1, level: 2 }),
    'AUDIO_DURATION_INVALID',
    'Длительность изменения уровня должна быть от 0 до 12000 мс.',
  ],
  [command('level', { ...source, level: 'loud' }), 'AUDIO_LEVEL_INVALID', 'level должен быть от 0 до 1.'],
  [command('mute', source), 'AUDIO_MUTE_INVALID', 'muted должен быть логическим значением.'],
])('%j is refused', (invalid, code, message) => {
  const refusal = { name: 'AudioCommandContractError', code, message }
  expect(() => validateAudioCommand(invalid)).toThrow(expect.objectContaining(refusal))
})

test.each<[Key, object, string]>([
  ['restoreProfile', { profile: [] }, 'AUDIO_PROFILE_INVALID'],
  ['destinationConfigure', { destinationId: 'custom-3', configuration: { channels: [3, 3] } }, 'AUDIO_CHANNELS_INVALID'],
  ['destinationConfigure', { destinationId: 'custom-3', configuration: { sends: { a: 1 } } }, 'AUDIO_SEND_INVALID'],
  ['streamMix', { mix: { hall: 1 } }, 'STREAM_AUDIO_MIX_INVALID'],
  ['streamMix', { mix: { air: 2 } }, 'STREAM_AUDIO_LEVEL_INVALID'],
  ['sourceRoutes', { routeMix: {} }, 'AUDIO_ROUTE_MIX_INVALID'],
])('%s with %j fails with nothing but %s', (key, fields, message) => {
  expect(() => validateAudioCommand(command(key, fields))).toThrow(new Error(message))
})
