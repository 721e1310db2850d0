/*
 * Checks which sources are heard at which places, and how loud, by building a mixer state, sending
 * it the commands of the matrix and comparing the outcome as text. Each source becomes a row of
 * levels with one column per entry of PLACES. A command goes through changeAudioGraph, which hands
 * back the state that the next command starts from. Some states also pass through a saved profile
 * first, because what is heard has to survive that too.
 */
import { expect, test } from 'vitest'
import { AUDIO_COMMAND_TYPES as TYPES, type AudioCommand } from '#contracts/audio/audio-command.ts'
import { AUDIO_DESTINATIONS, SOURCE_AUDIO_BUSES, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState, AudioSource } from '#contracts/audio/audio-graph-state.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import { changeAudioGraph } from './audio-graph-change.ts'
import { audioProfileFromState, restoreAudioProfile } from './audio-profile.ts'
import { resolveAudioRouteLevel } from './audio-route-level.ts'
import { resolveAudioSendConfiguration, resolveAudioSendGain } from './audio-sends.ts'
import { hardwareInputRoutes, MICROPHONE_SOURCE } from './hardware-audio-inputs.ts'
import { initialAudioGraph } from './initial-audio-graph.ts'
import { materialAudioRouteMix, materialAudioRoutesForScene } from './surface-audio-routes.ts'

/**
 * The order is that of the columns in the expected rows, so moving an entry shifts them all.
 */
const PLACES = ['air', 'record', 'stream', 'conference', 'monitor', 'custom-1', 'custom-3'] as const

/**
 * The cast skips the type check of the fields: a misspelt one shows when the test runs, not when
 * it is compiled.
 */
const command = (fields: object) => ({ commandId: '1', createdAt: 'now', ...fields }) as AudioCommand
const change = (state: AudioGraphState, fields: object) => changeAudioGraph(state, command(fields))

/** A mixer with every place in use, where the stream carries the given program. */
function mixer(streamMode: StreamSceneMode): AudioGraphState {
  const onSurface = (surface: string, audioRoutes: object = {}): Partial<AudioSource> => ({
    routes: materialAudioRoutesForScene(audioRoutes, { surface, streamMode }),
    routeMix: materialAudioRouteMix(surface),
  })
  // Two of the keys matter in themselves. ownDirectionDestination reads the direction from the
  // start of "physical-audio:physical-1:1", and MICROPHONE_SOURCE differs from the desk by its id
  // alone, which makes a closed route something the matrix may open.
  const sources: Record<string, Partial<AudioSource>> = {
    film: onSurface('program'),
    shut: onSurface('program', { air: false }),
    scene: onSurface('stream-program'),
    'physical-audio:physical-1:1': onSurface('physical-1'),
    song: { bus: 'player' },
    [MICROPHONE_SOURCE]: { bus: 'microphone', routes: hardwareInputRoutes() },
    desk: { bus: 'microphone', routes: hardwareInputRoutes() },
    'open desk': { bus: 'microphone', routes: hardwareInputRoutes({ air: true }) },
  }
  const state = initialAudioGraph()
  const defaults = { sourceKind: 'video', bus: 'material', level: 1, muted: false } as const
  // Streamed output is set for physical-1 alone, where stream and recording take their program
  // from custom-1. The routes are switched on because resolveAudioSendGain gives 0 at a disabled
  // one, which would hide what the matrix decides.
  return {
    ...state,
    ...(streamMode === 'physical-1' && { streamedOutput: 'custom-1' }),
    sources: Object.fromEntries(Object.entries(sources).map(([id, source]) => [id, { ...defaults, ...source }])),
    routes: Object.fromEntries(
      Object.entries(state.routes).map(([id, route]) => [id, { ...route, enabled: true }]),
    ) as AudioGraphState['routes'],
  }
}

/** In whole decibels; a point is silence. */
function heard(state: AudioGraphState): Record<string, string> {
  const levelAt = (id: string) => (place: AudioDestinationId) => {
    // Both are factors, so their product adds up in decibels. Zero is caught before the logarithm,
    // which would turn it into -Infinity.
    const gain = resolveAudioSendGain(state, id, place) * resolveAudioRouteLevel(state, id, place)
    return gain === 0 ? '.' : String(Math.round(20 * Math.log10(gain)) + 0)
  }
  return Object.fromEntries(Object.keys(state.sources).map((id) => [id, PLACES.map(levelAt(id)).join(' ')]))
}

/** As the matrix does it: with the switch of the cell as it stands. */
function step(state: AudioGraphState, bus: string, destinationId: AudioDestinationId, decibels: number): AudioGraphState {
  // The command carries an absolute level, so the present one is read before the difference is
  // added.
  const { enabled, gainDb } = resolveAudioSendConfiguration(state, bus, destinationId)
  return change(state, { type: TYPES.send, sourceId: bus, destinationId, enabled, gainDb: gainDb + decibels })
}

/**
 * Threads the state through the cells bus by bus, so each turn sees what the turns before it
 * changed.
 */
const everyCell = (
  state: AudioGraphState,
  turn: (state: AudioGraphState, bus: string, id: AudioDestinationId) => AudioGraphState,
) => SOURCE_AUDIO_BUSES.reduce((rows, bus) => AUDIO_DESTINATIONS.reduce((cells, id) => turn(cells, bus, id), rows), state)

/**
 * Sources and the streamed output are no part of a profile and are carried over by hand. The clone
 * cuts any reference to the live state, as a stored file would.
 */
const restarted = (state: AudioGraphState) => ({
  ...restoreAudioProfile(initialAudioGraph(), structuredClone(audioProfileFromState(state))),
  sources: state.sources,
  streamedOutput: state.streamedOutput,
})

/**
 * The song has no routes and so counts as open everywhere; its points on the last two outputs come
 * from the matrix, which is off there.
 */
const ALWAYS = {
  // hall, recording, stream, video call, monitoring, further output, output of the operator's own
  song: '0 0 0 0 0 . .',
  'microphone:input': '. 0 0 0 . . .',
  desk: '. 0 0 0 . . .',
  'open desk': '0 0 0 0 . . .',
}

test.each<[StreamSceneMode, Record<string, string>]>([
  [
    'mirror',
    { film: '0 0 0 0 0 . .', shut: '. 0 0 0 0 . .', scene: '. 0 0 . . . .', 'physical-audio:physical-1:1': '. . . . . 0 .' },
  ],
  [
    'custom',
    { film: '0 . . 0 0 . .', shut: '. . . 0 0 . .', scene: '. 0 0 . . . .', 'physical-audio:physical-1:1': '. . . . . 0 .' },
  ],
  [
    'physical-1',
    { film: '0 . . 0 0 . .', shut: '. . . 0 0 . .', scene: '. 0 0 . . . .', 'physical-audio:physical-1:1': '. 0 0 . . 0 .' },
  ],
])(
  'while the stream carries "%s" everything is heard where its routes say, whatever levels the matrix was given',
  (mode, own) => {
    const state = mixer(mode)
    const expected = { ...ALWAYS, ...own }
    expect(heard(state)).toEqual(expected)
    // Changing a level must not count as switching. The hall cell of the microphones reads as on
    // because of the open desk; stored as a switch, it would open "microphone:input" in the hall
    // too.
    const there = everyCell(state, (cells, bus, id) => step(cells, bus, id, 1))
    const back = everyCell(there, (cells, bus, id) => step(cells, bus, id, -1))
    expect(heard(back)).toEqual(expected)
    expect(heard(restarted(back))).toEqual(expected)
    expect(heard(there)['open desk']).toBe('1 1 1 1 . . .')
  },
)

test('a switch in the matrix opens what no route names and the microphone, and shuts everything', () => {
  const switchAll = (state: AudioGraphState, enabled: boolean) =>
    everyCell(state, (cells, sourceId, destinationId) =>
      change(cells, { type: TYPES.send, sourceId, destinationId, enabled, gainDb: -6 }),
    )
  // Off comes first because isLevelOnly takes a command that repeats the state of an untouched
  // cell for a mere change of level. After being off, each cell is really switched on.
  const open = switchAll(switchAll(mixer('mirror'), false), true)
  // The direction's own sound stays at 0 on its output: the cell of its bus has a say only where
  // it is streamed or recorded.
  expect(heard(restarted(open))).toEqual({
    film: '-6 -6 -6 -6 -6 -6 -6',
    shut: '. -6 -6 -6 -6 -6 -6',
    scene: '. -6 -6 . . -6 -6',
    'physical-audio:physical-1:1': '. . . . . 0 .',
    song: '-6 -6 -6 -6 -6 -6 -6',
    'microphone:input': '-6 -6 -6 -6 -6 -6 -6',
    desk: '. -6 -6 -6 . -6 -6',
    'open desk': '-6 -6 -6 -6 . -6 -6',
  })
  const silent = Object.fromEntries(Object.keys(open.sources).map((id) => [id, '. . . . . . .']))
  expect(heard(restarted(switchAll(open, false)))).toEqual({ ...silent, 'physical-audio:physical-1:1': '. . . . . 0 .' })
})

test('the matrix says that microphones are heard in the hall as soon as one is', () => {
  const state = mixer('mirror')
  const { 'open desk': _, ...sources } = state.sources
  // No cell is switched here. The answer comes from the sources: without the open desk no
  // microphone reaches the hall, and the cell waits.
  const isOn = (shown: AudioGraphState) => resolveAudioSendConfiguration(shown, 'microphone', 'air').enabled
  expect([isOn({ ...state, sources }), isOn(state)]).toEqual([false, true])
})

test('a further output is streamed as loud as it plays', () => {
  const send = { type: TYPES.send, sourceId: 'direction-material', destinationId: 'custom-1', enabled: true, gainDb: -6 }
  const quieter = change(mixer('physical-1'), send)
  const withDevice = (deviceId: string) => ({
    ...quieter,
    routes: { ...quieter.routes, 'custom-1': { ...quieter.routes['custom-1'], deviceId } },
  })
  // Stream and recording take the -6 from the send of custom-1 and add the 0 of their own material
  // cell.
  expect(heard(withDevice('foyer'))['physical-audio:physical-1:1']).toBe('. -6 -6 . . -6 .')
  // Without a device nobody sees that level.
  expect(heard(withDevice(''))['physical-audio:physical-1:1']).toMatch(/^. 0 0 /)

  const inMatrix = (destinationId: string, enabled: boolean) => ({ ...send, sourceId: 'material', destinationId, enabled })
  const withoutStream = change(change(withDevice('foyer'), inMatrix('stream', false)), inMatrix('record', true))
  // The recording adds two levels, -6 from the output and -6 from its own cell, which makes -12.
  // The stream is shut by its cell, while the output itself plays on at -6.
  expect(heard(withoutStream)['physical-audio:physical-1:1']).toBe('. -12 . . . -6 .')
})
