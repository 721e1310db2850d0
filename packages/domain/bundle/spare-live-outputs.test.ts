import { expect, test } from 'vitest'
import { spareLiveOutputs } from './spare-live-outputs.ts'

test('who streams is heard as before, and so is whoever speaks', () => {
  const loud = { stream: { enabled: true }, monitor: { enabled: true } }
  const silent = { stream: { enabled: false }, monitor: { enabled: false } }
  const current = {
    audio: { routes: loud, streamMix: { air: 1 }, buses: { master: { level: 1 } } },
    externalAudio: { microphone: { enabled: true } },
  }
  const wanted = {
    audio: { routes: silent, streamMix: { air: 0 }, buses: { master: { level: 0 } } },
    externalAudio: { microphone: { enabled: false } },
    audioInputs: { inputs: [] },
  }
  expect(spareLiveOutputs(wanted, current, ['stream'])).toEqual({
    audio: { ...current.audio, routes: { ...silent, stream: loud.stream }, sourceControls: {} },
  })
  const { audio } = current
  expect(spareLiveOutputs(wanted, { audio }, ['stream'])).toMatchObject({ externalAudio: wanted.externalAudio })
  expect(spareLiveOutputs(wanted, current, [])).toEqual(wanted)
})
