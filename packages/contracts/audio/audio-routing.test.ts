import { expect, test } from 'vitest'
import { normalizeDestination } from './audio-destination.ts'
import { validateAudioRouteMix } from './audio-route-mix.ts'
import { materialAudioRoutes, validateMaterialAudioRoutes } from './material-audio-routes.ts'
import { normalizeStreamAudioMix } from './stream-audio-mix.ts'

const send = { enabled: true, gainDb: -90 }

test.each([
  ['air', undefined, { name: 'Эфир / зал', channels: [1, 2], sends: {} }],
  ['custom-3', { name: 'custom-3', enabled: 5 }, { name: 'Аудиовыход 3', channels: [1, 2], sends: {}, enabled: 5 }],
  ['constructor', { name: '' }, { name: 'constructor', channels: [1, 2], sends: {} }],
  ['air', { name: 'a'.repeat(200), channels: [128] }, { name: 'a'.repeat(128), channels: [128], sends: {} }],
  ['air', { sends: { 'video:1': { ...send, more: 1 } } }, { name: 'Эфир / зал', channels: [1, 2], sends: { 'video:1': send } }],
])('the destination %s with %j becomes %j', (id, given, expected) => {
  const before = structuredClone(given)
  expect(normalizeDestination(given, id)).toStrictEqual(expected)
  expect(given).toStrictEqual(before)
})

const entry = { group: 'air', level: 1 }
const lists = { air: [entry], record: [], stream: [], monitor: [] }

test('what is heard where comes out complete and as a copy', () => {
  const given = { ...lists, 'custom-2': [{ ...entry, gainDb: -90, compositionGroup: 'c', more: 1 }] }
  const mix = validateAudioRouteMix(given)
  expect(mix).toStrictEqual({ ...lists, conference: [], 'custom-2': [{ ...entry, gainDb: -90, compositionGroup: 'c' }] })
  expect(mix.air[0]).not.toBe(entry)
})

test.each([
  [{}, undefined, { air: 1, custom: 1, master: 1 }],
  [undefined, { air: 0.1, custom: 0.2, master: 0.3 }, { air: 0.1, custom: 0.2, master: 0.3 }],
  [{ air: 0 }, { air: 0.1, custom: 0.2, master: 0.3 }, { air: 0, custom: 0.2, master: 0.3 }],
])('the stream mix %j over %j is %j', (mix, base, expected) => {
  expect(normalizeStreamAudioMix(mix, base)).toStrictEqual(expected)
})

const destination = (value: unknown) => normalizeDestination(value, 'air')
const mixOf = (more: object) => ({ ...lists, air: [{ ...entry, ...more }] })

test.each([
  [destination, { channels: [], sends: 1 }, 'AUDIO_CHANNELS_INVALID'],
  [destination, { channels: [1, 1] }, 'AUDIO_CHANNELS_INVALID'],
  [destination, { channels: [1, 2, 3] }, 'AUDIO_CHANNELS_INVALID'],
  [destination, { channels: [0] }, 'AUDIO_CHANNELS_INVALID'],
  [destination, { channels: ['1'] }, 'AUDIO_CHANNELS_INVALID'],
  [destination, { channels: Array(2 ** 31) }, 'AUDIO_CHANNELS_INVALID'],
  [destination, { sends: [] }, 'AUDIO_SEND_INVALID'],
  [destination, { sends: { a: null } }, 'AUDIO_SEND_INVALID'],
  [destination, { sends: { a: { ...send, gainDb: 13 } } }, 'AUDIO_SEND_INVALID'],
  [destination, { sends: { a: { ...send, enabled: 1 } } }, 'AUDIO_SEND_INVALID'],
  [normalizeStreamAudioMix, null, 'STREAM_AUDIO_MIX_INVALID'],
  [normalizeStreamAudioMix, [], 'STREAM_AUDIO_MIX_INVALID'],
  [normalizeStreamAudioMix, { air: 2, toString: 1 }, 'STREAM_AUDIO_MIX_INVALID'],
  [normalizeStreamAudioMix, { air: 1, custom: 1.1 }, 'STREAM_AUDIO_LEVEL_INVALID'],
  [normalizeStreamAudioMix, { air: NaN }, 'STREAM_AUDIO_LEVEL_INVALID'],
  [validateAudioRouteMix, null, 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, {}, 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, { ...lists, 'custom-3': [] }, 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, { ...lists, conference: null }, 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, { ...lists, air: Array(65).fill(entry) }, 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, mixOf({ group: 'toString' }), 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, mixOf({ level: '1' }), 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, mixOf({ gainDb: -91 }), 'AUDIO_ROUTE_MIX_INVALID'],
  [validateAudioRouteMix, mixOf({ compositionGroup: '' }), 'AUDIO_ROUTE_MIX_INVALID'],
])('%o refuses bad value %#', (validate: (value: unknown) => unknown, value: unknown, message: string) => {
  expect(() => validate(value)).toThrow(new Error(message))
})

test('a material is heard everywhere unless it was switched off', () => {
  const everywhere = { air: true, record: true, stream: true, monitor: true, conference: true }
  expect(materialAudioRoutes()).toStrictEqual(everywhere)
  expect(materialAudioRoutes({ air: false, record: 0, more: 1 })).toStrictEqual({ ...everywhere, air: false })
  const { conference, ...older } = everywhere
  expect(validateMaterialAudioRoutes({ ...older, stream: false })).toStrictEqual({ ...everywhere, stream: false, conference })
  const refusal = {
    code: 'MATERIAL_AUDIO_ROUTES_INVALID',
    message: 'Укажите маршруты: эфир, запись, трансляция и мониторинг.',
  }
  for (const bad of [null, [], {}, { ...older, air: 1 }, { ...older, 'custom-1': true }])
    expect(() => validateMaterialAudioRoutes(bad)).toThrow(expect.objectContaining(refusal))
})
