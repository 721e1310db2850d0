/*
 * Checks how stored audio settings come back: profiles written from a state and laid over one,
 * profiles fitted to the devices at hand, and saved hardware inputs. Stored data may be old or
 * damaged, and the tests fix which faults give way to a default, which drop an entry and which
 * throw. The mixer function builds a new state at each call, so a test can compare a state it has
 * used with an untouched one.
 */
import { expect, test } from 'vitest'
import { AUDIO_BUSES, AUDIO_DESTINATIONS, SOURCE_AUDIO_BUSES } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { audioProfileFromState, restoreAudioProfile } from './audio-profile.ts'
import { hardwareInputRoutes, inputChannels, inputGain, inputGainDb, restoreHardwareInputs } from './hardware-audio-inputs.ts'
import { availableOutputProfile, isStudioConferenceDevice, ownDeviceProfile } from './output-devices.ts'

const send = (gainDb: number) => ({ enabled: true, gainDb })

function mixer(): AudioGraphState {
  // One send of each kind: for a single source, for a bus and for a direction. They differ in
  // level, so a mix-up shows.
  const sends = { 'video:1': send(0), material: send(-6), 'direction-material': send(-9) }
  // All destinations share this one route object, as the buses share theirs below. Writing into
  // one in place would change the others as well.
  const route = {
    enabled: true,
    deviceId: 'card',
    buses: Object.fromEntries(SOURCE_AUDIO_BUSES.map((bus) => [bus, true])),
    sends,
  }
  const bus = { level: 1, muted: false, enabled: true }
  return {
    revision: 3,
    status: 'running',
    deviceId: 'card',
    buses: Object.fromEntries(AUDIO_BUSES.map((id) => [id, bus])) as AudioGraphState['buses'],
    routes: Object.fromEntries(AUDIO_DESTINATIONS.map((id) => [id, route])) as unknown as AudioGraphState['routes'],
    sources: {
      'video:1': { sourceKind: 'video', bus: 'material', level: 1, muted: false, routeKey: 'm' },
      'video:2': { sourceKind: 'video', bus: 'material', level: 1, muted: false },
    },
    sourceControls: {},
    streamMix: { air: 0.1, custom: 0.2, master: 0.3 },
  }
}

test('a saved profile leaves out what lasts no longer than its source, and restores to itself', () => {
  const profile = audioProfileFromState(mixer())
  // The send of "video:1" goes because it is tied to a source, and the one of the direction is
  // kept on custom-1 but not in the hall.
  expect(profile.routes.air.sends).toEqual({ material: send(-6) })
  expect(profile.routes['custom-1'].sends).toEqual({ material: send(-6), 'direction-material': send(-9) })
  // Compared as a list, so the order counts too. Sources, revision, status and the device of the
  // state stay out.
  expect(Object.keys(profile)).toEqual(['version', 'sourceControls', 'streamMix', 'buses', 'routes'])
  const restored = restoreAudioProfile(mixer(), profile)
  // Profiles are compared, not states, after a first restore has filled in what the mixer left
  // out.
  expect(audioProfileFromState(restoreAudioProfile(restored, audioProfileFromState(restored)))).toEqual(
    audioProfileFromState(restored),
  )
})

test('a profile is laid over the state, which itself stays as it is', () => {
  const state = mixer()
  // Mixes usable values with damaged ones. The broken send of "video:1" is tolerated, whereas the
  // same damage in a send of the material bus is refused further down.
  const restored = restoreAudioProfile(state, {
    version: 2,
    sourceControls: { m: { level: 0.5 }, 'video:2': { muted: true } },
    buses: { player: { level: 7, muted: true, enabled: 'no' }, master: null },
    routes: {
      air: { deviceId: 'hall', enabled: false, buses: { player: false, capture: 0 } },
      monitor: 5,
      record: { sends: { 'video:1': 1 } },
    },
    streamMix: { air: 0.5 },
  })
  // The controls of "video:1" are found under its routeKey "m", those of "video:2" under its id,
  // as it has no key. The half that was not saved becomes level 1 or not muted.
  expect(restored.sources).toMatchObject({
    'video:1': { userLevel: 0.5, userMuted: false },
    'video:2': { userLevel: 1, userMuted: true },
  })
  // Fields are judged one by one: level 7 ends as 1 and "no" as true, yet the valid mute beside
  // them is taken.
  expect(restored.buses).toMatchObject({ player: { level: 1, muted: true, enabled: true }, master: { level: 1, muted: false } })
  expect(restored.routes.air).toMatchObject({ name: 'Эфир / зал', channels: [1, 2], sends: {}, enabled: false, deviceId: 'hall' })
  // A 0 is not read as false; the switch stays as the state had it.
  expect(restored.routes.air.buses).toMatchObject({ player: false, capture: true })
  expect(restored.routes.monitor).toMatchObject({ deviceId: 'card', sends: { material: send(-6) } })
  // Missing parts of a saved mix become 1 and do not keep the 0.2 and 0.3 of the state.
  expect(restored.streamMix).toEqual({ air: 0.5, custom: 1, master: 1 })
  // The device of the whole state follows that of the hall route.
  expect(restored.deviceId).toBe('hall')
  expect(state).toStrictEqual(mixer())
  expect(restoreAudioProfile(state, null)).toStrictEqual(state)
})

// Without a version, the direction takes over the send of the material, here -6. Version 1 keeps
// both as saved, and version 2 adds nothing. The mixer's own -9 does not come through: saved sends
// replace those of the state.
test.each([
  [undefined, { material: send(-6) }, { material: send(-6), 'direction-material': send(-6) }],
  [1, { material: send(-6), 'direction-material': send(-9) }, { material: send(-6), 'direction-material': send(-9) }],
  [2, { material: send(-6) }, { material: send(-6) }],
])('the sends of a direction in version %s, %j, become %j', (version, sends, expected) => {
  const restored = restoreAudioProfile(mixer(), { version, routes: { 'custom-1': { sends } } })
  expect(restored.routes['custom-1'].sends).toEqual(expected)
})

// Unlike the level of a bus, a source level out of range is refused. In the second case that fault
// is reported although the stream mix is damaged too.
test.each([
  [{ sourceControls: { m: null } }, 'Некорректные сохранённые уровни источников.'],
  [{ sourceControls: { m: { level: 2 } }, streamMix: 1 }, 'Некорректные сохранённые уровни источников.'],
  [{ routes: { air: { channels: [] } } }, 'AUDIO_CHANNELS_INVALID'],
  [{ routes: { air: { sends: { material: 1 } } } }, 'AUDIO_SEND_INVALID'],
])('the profile %j is refused: %s', (profile, message) => {
  expect(() => restoreAudioProfile(mixer(), profile)).toThrow(message)
})

const own = { id: 'conference', label: 'ЛИР Darave (2 канала)' }
const system = { id: 'default', label: 'Динамики' }
const saved = {
  routes: { air: { deviceId: 'gone' }, monitor: { deviceId: '' }, conference: { deviceId: 'conference', enabled: true } },
}

// A lost device gives way to "default" only if that is in the list. The conference route is
// switched off when its id is there under another label, and the empty device id of the monitor is
// left alone.
test.each([
  [[system, own], { ...saved.routes, air: { deviceId: 'default' } }],
  [[own], saved.routes],
  [[{ ...own, label: 'Другое' }], { ...saved.routes, conference: { deviceId: 'conference', enabled: false } }],
])('with the devices %j the routes become %j', (devices, routes) => {
  expect(availableOutputProfile(saved, devices)).toEqual({ routes })
})

// The hall route looks for "USB", which two devices bear. "phones" is taken by the monitor, whose
// id fits as it stands, so "hall" is left. Nothing is called "Radio", and that route keeps its id.
test('the devices of a profile from another studio are found by their names, each where it is free', () => {
  const routes = { air: { deviceId: 'theirs' }, monitor: { deviceId: 'phones' }, 'custom-1': { deviceId: 'lost' } }
  const profile = { routes, deviceNames: { theirs: 'USB', phones: 'USB', lost: 'Radio' } }
  const devices = ['phones', 'hall'].map((id) => ({ id, label: 'USB' }))
  expect(ownDeviceProfile(profile, devices)).toEqual({ ...profile, routes: { ...routes, air: { deviceId: 'hall' } } })
})

test('a profile that needs no change stays the same one', () => {
  // Identity is checked, not equality: an unchanged profile must not be copied.
  for (const profile of [undefined, null, {}, { routes: { air: { deviceId: 'default' } } }])
    expect(availableOutputProfile(profile, [system])).toBe(profile)
})

// The name has to stand as whole words, and it may come from either field. In JavaScript \b knows
// ASCII word characters alone and finds no edge between a space and a Cyrillic letter.
test.each([
  [own, true],
  [{ label: '', name: 'Вход ЛИР Darave' }, true],
  [{ label: 'ВЛИР Darave' }, false],
  [{ label: 'ЛИР Darave2' }, false],
  [undefined, false],
])('%j is the conference device of the studio: %s', (device, expected) => {
  expect(isStudioConferenceDevice(device)).toBe(expected)
})

test('inputs have gains, channels and routes of their own', () => {
  // Null and the empty string would both convert to 0, so they have to be caught earlier to give
  // 3. A real 0 stays 0, and 20 is held at 12.
  expect([null, '', 'a', 20, -20, '-5', 0].map(inputGainDb)).toEqual([3, 3, 3, 12, -12, -5, 0])
  expect(inputGain(0)).toBe(1)
  // The order is kept, not sorted, and the highest channel is still allowed.
  expect(inputChannels([32, 1], 32)).toEqual([32, 1])
  for (const bad of [[], [1, 1], [1, 2, 3], [33], ['1'], null])
    expect(() => inputChannels(bad, 32)).toThrow('Выберите один канал для моно или два разных канала для стерео.')
  expect(hardwareInputRoutes()).toEqual({ air: false, record: true, stream: true, monitor: false, conference: true })
})

test('saved inputs are completed, damaged ones dropped', () => {
  const input = { id: 'a', deviceId: 'card', channels: [1] }
  const complete = { name: 'Аудиовход', enabled: false, gainDb: 3, level: 1, muted: false, routes: hardwareInputRoutes() }
  // The last one has the same channel twice, for which inputChannels throws; here it costs that
  // input alone.
  const damaged = [null, { ...input, id: 'a b' }, { ...input, deviceId: '' }, { ...input, channels: [3, 3] }]
  expect(restoreHardwareInputs({ inputs: [...damaged, input] })).toEqual([{ ...input, ...complete }])
  // The limit is 64, and equal ids are not merged.
  expect(restoreHardwareInputs({ inputs: Array(70).fill(input) })).toHaveLength(64)
  expect(restoreHardwareInputs(undefined)).toEqual([])
})
