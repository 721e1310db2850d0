/*
 * Checks that taking over settings leaves a running stream and an open microphone untouched, while
 * outputs that are not live do change.
 */
import { expect, test } from 'vitest'
import { initialAudioGraph } from '../audio/initial-audio-graph.ts'
import { restoreAudioProfile } from '../audio/audio-profile.ts'
import { spareLiveOutputs } from './spare-live-outputs.ts'

test('whoever streams is heard as before, and so is whoever speaks', () => {
  const current = { externalAudio: { microphone: { enabled: true } } }
  const silent = { enabled: false, sends: {} }
  const wanted = {
    audio: { routes: { stream: silent, monitor: silent }, streamMix: { air: 0 }, buses: { master: { level: 0 } } },
    externalAudio: { microphone: { enabled: false } },
    audioInputs: { inputs: [] },
  }
  const { audio, ...others } = spareLiveOutputs(wanted, current, ['stream'])
  // The microphone is on in the current settings, so both input sections are withheld, not just
  // the microphone's.
  expect(others).toEqual({})
  const initial = initialAudioGraph()
  // A film that the stream does not get.
  const stream = { ...initial.routes.stream, sends: { 'video:1': { enabled: false, gainDb: 0 } } }
  const before = { ...initial, routes: { ...initial.routes, stream } }
  const monitor = { ...initial.routes.monitor, enabled: false }
  // Only the monitor, which is not live, follows the wanted profile; the stream keeps its route
  // with the film's send, and the master level stays.
  expect(restoreAudioProfile(before, audio)).toMatchObject({ ...before, routes: { ...before.routes, monitor } })

  // With nobody heard at present, the wanted microphone setting goes through even while streaming.
  expect(spareLiveOutputs(wanted, {}, ['stream'])).toMatchObject({ externalAudio: wanted.externalAudio })
  expect(spareLiveOutputs(wanted, current, [])).toEqual(wanted)
})
