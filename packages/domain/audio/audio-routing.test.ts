/*
 * Checks how a source reaches a destination: whether its send is on and at what gain, how loud its
 * places make it there, and which destinations a material's routes lead to. The tables build small
 * states with one source and every destination in use, so that a case names only what differs.
 * Sends and levels are resolved apart from each other, and so they are tested apart. The fixture
 * weighs the group `custom` at 0.5, which halves its levels on the stream.
 */
import { expect, test } from 'vitest'
import {
  AUDIO_DESTINATIONS,
  SOURCE_AUDIO_BUSES,
  type AudioDestinationId,
  type AudioSends,
  type SourceAudioBus,
} from '#contracts/audio/audio-destination.ts'
import type { AudioDestination, AudioGraphState, AudioSource } from '#contracts/audio/audio-graph-state.ts'
import type { AudioRouteMix } from '#contracts/audio/audio-route-mix.ts'
import { audioRouteLevel, resolveAudioRouteLevel } from './audio-route-level.ts'
import { isApplicationSendEnabled, resolveAudioSendConfiguration, resolveAudioSendGain } from './audio-sends.ts'
import { dbToGain } from './db-to-gain.ts'
import { materialAudioRouteMix, materialAudioRoutesForScene } from './surface-audio-routes.ts'

/**
 * `sends` are stored sends by key, `on` the buses whose switch is on.
 */
type Destinations = Partial<Record<AudioDestinationId, { readonly sends?: AudioSends; readonly on?: readonly SourceAudioBus[] }>>

/** One source with the id `id`, and destinations that are in use but switched to no bus unless told so. */
function stateOf(id: string, source: Partial<AudioSource>, destinations: Destinations = {}) {
  const route = (destination: AudioDestinationId): [AudioDestinationId, AudioDestination] => {
    const { sends, on = [] } = destinations[destination] ?? {}
    const buses = Object.fromEntries(SOURCE_AUDIO_BUSES.map((bus) => [bus, on.includes(bus)])) as AudioDestination['buses']
    // `sends` is left out when a case gives none, so the code under test also meets routes without
    // that field.
    return [destination, { enabled: true, deviceId: 'default', buses, ...(sends && { sends }) }]
  }
  return {
    sources: { [id]: { sourceKind: 'video', bus: 'material', level: 1, muted: false, ...source } },
    routes: Object.fromEntries(AUDIO_DESTINATIONS.map(route)) as AudioGraphState['routes'],
    streamMix: { air: 1, custom: 0.5, master: 1 },
  } satisfies Partial<AudioGraphState>
}

const at = (gainDb: number, enabled = true) => ({ enabled, gainDb })
/**
 * The lists are empty, not missing, and that matters: an empty list gives level 0, a destination
 * that is absent from the mix gives 1.
 */
const nowhere: AudioRouteMix = { air: [], record: [], stream: [], monitor: [] }
const heard = [{ group: 'air', level: 1 }] as const
const application = { sourceKind: 'process-audio', bus: 'auxiliary' } as const

// A row holds the source's id and fields, the destination, the setup, and the expected switch,
// gain in dB and whether these are inherited. In the first row the own send at -6 wins over the
// bus's -3 although it is off. In the second the route key `m` picks -9, and the send under `v` is
// passed over. The id `constructor` must not find the property that every object inherits. For an
// application the bus's send at -6 counts, not its own at 0.
test.each<[string, Partial<AudioSource>, AudioDestinationId, Destinations, [boolean, number, boolean]]>([
  // Its own send, then that of its bus, then the switch of its bus.
  ['v', {}, 'monitor', { monitor: { sends: { v: at(-6, false), material: at(-3) }, on: ['material'] } }, [false, -6, false]],
  ['v', { routeKey: 'm' }, 'air', { air: { sends: { v: at(-6), m: at(-9) } } }, [true, -9, false]],
  ['v', {}, 'monitor', { monitor: { sends: { material: at(-3) } } }, [true, -3, true]],
  ['v', {}, 'monitor', { monitor: { on: ['material'] } }, [true, 0, true]],
  ['v', {}, 'monitor', {}, [false, 0, true]],
  ['constructor', {}, 'monitor', { monitor: { sends: {}, on: ['material'] } }, [true, 0, true]],
  // What the source itself says about the destination; it need not know the conference.
  ['v', { routes: { air: true } }, 'air', { air: { on: ['material'] } }, [true, 0, true]],
  ['v', { routes: { air: true } }, 'monitor', { monitor: { on: ['material'] } }, [false, 0, true]],
  ['v', { routes: { air: true } }, 'conference', { conference: { on: ['material'] } }, [true, 0, true]],
  ['v', { routes: { conference: false } }, 'conference', { conference: { on: ['material'] } }, [false, 0, true]],
  // A source made for one direction is heard there alone.
  ['physical-1:v', { routes: { 'custom-1': true } }, 'custom-1', {}, [true, 0, true]],
  ['physical-1:v', {}, 'custom-1', { 'custom-1': { on: ['material'] } }, [false, 0, true]],
  ['physical-1:v', { routes: { 'custom-2': true } }, 'custom-2', {}, [false, 0, true]],
  ['physical-1:v', { routes: { air: true } }, 'air', { air: { on: ['material'] } }, [false, 0, true]],
  [
    'audio:physical-audio:physical-2:v',
    { routes: { 'custom-2': true } },
    'custom-2',
    { 'custom-2': { sends: { 'direction-material': at(-6) } } },
    [true, -6, true],
  ],
  // An application follows the directions that show it, or the send of its bus.
  [
    'p',
    { ...application, routes: { 'custom-1': true }, routeMix: { ...nowhere, 'custom-1': heard } },
    'custom-1',
    {},
    [true, 0, true],
  ],
  [
    'p',
    { ...application, routes: { air: true }, routeMix: { ...nowhere, 'custom-1': [] } },
    'air',
    { air: { on: ['auxiliary'], sends: { p: at(-6) } } },
    [false, 0, true],
  ],
  ['p', { ...application, routes: { air: true } }, 'air', { air: { sends: { auxiliary: at(-6), p: at(0) } } }, [true, -6, true]],
  ['p', { ...application, routes: {} }, 'air', { air: { on: ['auxiliary'] } }, [false, 0, true]],
])('%s with %j to %s, where %j, resolves to %j', (id, source, destination, destinations, [enabled, gainDb, inherited]) => {
  const state = stateOf(id, source, destinations)
  // Strict equality also fails on an extra field, even an undefined one.
  expect(resolveAudioSendConfiguration(state, id, destination)).toStrictEqual({ enabled, gainDb, inherited })
})

test('what is no source has sends of its own', () => {
  // Neither id asked for below is an attached source. `direction-capture` is off on `air` and on
  // at `custom-2` without any send; only `custom-1` stores one, so only there is the result not
  // inherited.
  const state = stateOf(
    'v',
    {},
    { 'custom-2': { on: ['player'] }, 'custom-1': { sends: { 'direction-capture': at(-6, false) } } },
  )
  const resolve = (id: string, destination: AudioDestinationId) => resolveAudioSendConfiguration(state, id, destination)
  expect(resolve('direction-capture', 'air')).toEqual({ ...at(0, false), inherited: true })
  expect(resolve('direction-capture', 'custom-2')).toEqual({ ...at(0), inherited: true })
  expect(resolve('direction-capture', 'custom-1')).toEqual({ ...at(-6, false), inherited: false })
  expect(resolve('player', 'custom-2').enabled).toBe(true)
  expect(resolve('sampler', 'custom-2').enabled).toBe(false)
})

test('a gain is silent for what does not reach the destination', () => {
  const state = stateOf('v', {}, { air: { sends: { v: at(12) } }, monitor: { on: ['auxiliary'] } })
  // 12 dB is 10^(12/20), about 3.981: a send may amplify.
  expect(resolveAudioSendGain(state, 'v', 'air')).toBeCloseTo(3.981, 3)
  // `v` plays on the bus `material` while the monitor switches on only `auxiliary`, and `gone` is
  // not attached. Both give 0 instead of an error.
  expect([resolveAudioSendGain(state, 'v', 'monitor'), resolveAudioSendGain(state, 'gone', 'air')]).toEqual([0, 0])
  // The application check follows the bus `auxiliary`, so the send stored for `v` on `air` does
  // not count.
  expect([isApplicationSendEnabled(state, 'monitor'), isApplicationSendEnabled(state, 'air')]).toEqual([true, false])
  // A destination that is switched off silences even a source with a send of its own.
  const off = { ...state, routes: { ...state.routes, air: { ...state.routes.air, enabled: false } } }
  expect(resolveAudioSendGain(off, 'v', 'air')).toBe(0)
  // From -90 dB down the gain is exactly 0, not the 0.00003 that the formula would give.
  expect([-120, -90, 0].map(dbToGain)).toEqual([0, 0, 1])
})

// On the stream the `custom` entry weighs 0.8 × 0.5 = 0.4, so the 0.5 of `air` is loudest; on
// `air` no weights apply and 0.8 wins. `shared` is not weighed on the record either. Two layers of
// the composition `c` add up to 0.8, and -20 dB makes 0.1 of full level.
test.each<[AudioRouteMix['air'], AudioDestinationId, number]>([
  [[], 'air', 0],
  [
    [
      { group: 'air', level: 0.5 },
      { group: 'custom', level: 0.8 },
    ],
    'stream',
    0.5,
  ],
  [
    [
      { group: 'air', level: 0.5 },
      { group: 'custom', level: 0.8 },
    ],
    'air',
    0.8,
  ],
  [[{ group: 'shared', level: 0.8 }], 'record', 0.8],
  [[0.4, 0.4].map((level) => ({ group: 'air', level, compositionGroup: 'c' })), 'air', 0.8],
  [[{ group: 'air', level: 1, gainDb: -20 }], 'air', 0.1],
])('%j is heard on %s at %s', (entries, destination, expected) => {
  const streamMix = { air: 1, custom: 0.5 }
  expect(audioRouteLevel({ ...nowhere, [destination]: entries }, destination, streamMix)).toBeCloseTo(expected)
})

test('a source that the operator sends elsewhere is as loud as where it is heard', () => {
  const routeMix = { ...nowhere, air: [{ group: 'custom', level: 0.8 }] } as const
  const sent = stateOf('v', { routeMix }, { monitor: { sends: { v: at(0) } }, stream: { sends: { material: at(0) } } })
  const level = (destination: AudioDestinationId) => resolveAudioRouteLevel(sent, 'v', destination)
  // `air` has a place of its own at 0.8. The monitor has none but is sent to, so it borrows 0.8;
  // the stream borrows it through the bus's send and weighs it to 0.4. The record has neither
  // place nor send and gives 0, while `custom-1` is absent from the mix and gives 1.
  expect([level('air'), level('monitor'), level('stream'), level('record'), level('custom-1')]).toEqual([0.8, 0.8, 0.4, 0, 1])
  // Sent by hand but heard nowhere, a source has no level to borrow and plays in full.
  expect(resolveAudioRouteLevel(stateOf('v', { routeMix: nowhere }, { air: { sends: { v: at(0) } } }), 'v', 'air')).toBe(1)
  expect(resolveAudioRouteLevel(stateOf('v', {}), 'v', 'air')).toBe(1)
  // Heard at five destinations, and of a composition at two layers on each: never louder than on one of them.
  const toOutput = (routeMix: AudioRouteMix) => stateOf('v', { routeMix }, { 'custom-3': { sends: { v: at(0) } } })
  expect(resolveAudioRouteLevel(toOutput(materialAudioRouteMix('program')), 'v', 'custom-3')).toBe(1)
  const layers = [0.3, 0.4].map((level) => ({ group: 'air', level, compositionGroup: 'c' }) as const)
  const composed = { air: layers, record: layers, stream: layers, monitor: [] }
  // The layers add up to 0.3 + 0.4 = 0.7 on each destination, and the loudest destination counts.
  // Adding the three destinations as well would give 2.1.
  expect(resolveAudioRouteLevel(toOutput(composed), 'v', 'custom-3')).toBeCloseTo(0.7)
})

// A row holds the material's routes, the scene and the destinations reached. A route that is left
// out counts as on. The surface `physical-2` leads to `custom-2` and follows the switch of `air`,
// so `air: false` leaves nothing; the stream joins in only when its mode names the same direction.
// `physical-3` behaves like the plain scene.
test.each<[object, Parameters<typeof materialAudioRoutesForScene>[1], readonly string[]]>([
  [{}, {}, ['air', 'record', 'stream', 'monitor', 'conference']],
  [{ record: false }, { surface: 'physical-3' }, ['air', 'stream', 'monitor', 'conference']],
  [{}, { streamMode: 'custom' }, ['air', 'monitor', 'conference']],
  [{}, { surface: 'preview' }, ['monitor']],
  [{ monitor: false }, { surface: 'stream-preview' }, []],
  [{}, { surface: 'stream-program', streamMode: 'custom' }, ['record', 'stream']],
  [{ record: false }, { surface: 'physical-2' }, ['custom-2']],
  [{ record: false }, { surface: 'physical-2', streamMode: 'physical-2' }, ['stream', 'custom-2']],
  [{}, { surface: 'physical-2', streamMode: 'physical-1' }, ['custom-2']],
  [{}, { streamMode: 'physical-1' }, ['air', 'monitor', 'conference']],
  [{}, { surface: 'physical-audio:physical-1' }, ['custom-1']],
  [{}, { surface: 'physical-audio:physical-1:1' }, ['custom-1']],
  [{ air: false }, { surface: 'physical-2' }, []],
  [{}, { surface: 'physical-2-preview' }, []],
])('a material with the routes %j reaches, with %j, %j', (routes, scene, expected) => {
  const reached = Object.entries(materialAudioRoutesForScene(routes, scene)).filter(([, isOn]) => isOn)
  // The arrays are compared in order, so the order of the keys in the result counts too.
  expect(reached.map(([destination]) => destination)).toEqual(expected)
})

test('a material is heard at one place for each destination', () => {
  const entry = { group: 'custom', level: 1, gainDb: -6 }
  // Exactly these five keys may be there: a direction's output gets no entry from this surface.
  expect(materialAudioRouteMix('stream-program', -6)).toStrictEqual({
    air: [entry],
    record: [entry],
    stream: [entry],
    monitor: [entry],
    conference: [entry],
  })
  // A preview is `shared`, which the stream mix does not weigh, and without a gain the entry must
  // not carry a `gainDb` key at all.
  expect(materialAudioRouteMix('preview').air).toStrictEqual([{ group: 'shared', level: 1 }])
})
