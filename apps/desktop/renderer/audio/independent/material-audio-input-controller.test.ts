import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { resolveAudioSendGain } from '#domain/audio/audio-sends.ts'
import { createMixerSources } from '../graph/mixer-sources.ts'
import { createMixes } from '../graph/mixes.ts'
import { createGraphSources } from '../graph-sources.ts'
import { createMaterialAudioInputController } from './material-audio-input-controller.ts'

/** As in a browser, only what is connected can be cut. */
function createPlayedMixer(): AudioContext {
  function createGain() {
    const listeners = new Set<unknown>()
    return {
      context: mixer,
      gain: { value: 1 },
      connect(next: unknown) {
        listeners.add(next)
        return next
      },
      disconnect(next?: unknown) {
        if (next === undefined) listeners.clear()
        else if (!listeners.delete(next)) throw new DOMException('Not connected.', 'InvalidAccessError')
      },
    }
  }
  const mixer = { createGain, createMediaStreamDestination: createGain } as unknown as AudioContext
  return mixer
}

test('an input that belongs to a material is heard with it, and not streamed with a program that lacks it', async () => {
  const done = async () => undefined
  const graph = createAudioGraphCoordinator({ runtime: { prepare: done, commit: done, rollback: done, dispose: done } as never })
  const sources = createGraphSources({ graph, idFactory: () => crypto.randomUUID(), now: () => 'now' })
  const tell: Record<string, (event: unknown) => void> = {}
  const listenTo = (name: string) => (listener: (event: never) => void) => {
    tell[name] = listener as (event: unknown) => void
    return () => undefined
  }
  const mixer = createPlayedMixer()
  const runtime = createMixerSources({ mixer, mixes: createMixes(mixer), state: () => undefined } as never)
  const controller = createMaterialAudioInputController({
    graph,
    sources,
    runtime,
    bridge: {
      projectEvents: { subscribe: listenTo('project') },
      sceneEvents: { subscribe: listenTo('scene') },
      output: { subscribeAudio: listenTo('output') },
    } as never,
    onError: (error) => expect.fail(String(error)),
  })
  onTestFinished(controller.dispose)
  const heardAt = () => {
    const state = graph.snapshot()
    const isOn = state.sources['material-input:talk']?.muted === false
    return (['air', 'record', 'stream'] as const).filter(
      (id) => isOn && resolveAudioSendGain(state, 'material-input:talk', id) > 0,
    )
  }

  await sources.attach('desk', { sourceKind: 'microphone', bus: 'microphone' })
  const material = { id: 'talk', name: 'Доклад', settings: { audioInputSourceId: 'desk' } }
  tell['project']?.({ project: { workspace: { materials: [material] } } })
  tell['scene']?.({ scene: { programMaterialId: 'talk' } })
  // Its sound comes last, when nothing else changes any more.
  await setImmediate()
  const sound = mixer.createGain()
  runtime.bindAudioNode('desk', sound)
  await vi.waitFor(() => expect(heardAt()).toEqual(['air', 'record', 'stream']))
  await sources.setMode('custom')
  expect(heardAt()).toEqual(['air'])
  await sources.setMode('mirror')
  expect(heardAt()).toEqual(['air', 'record', 'stream'])
  tell['scene']?.({ scene: { programMaterialId: 'slides' } })
  await vi.waitFor(() => expect(heardAt()).toEqual([]))
  tell['output']?.({ id: 'physical-1:1', material })
  await sources.setMode('custom')
  await vi.waitFor(() => expect(heardAt()).toEqual(['air']))
  await sources.setMode('physical-1')
  await vi.waitFor(() => expect(heardAt()).toEqual(['air', 'record', 'stream']))
  sound.disconnect()
  await sources.detach('desk')
  await vi.waitFor(() => expect(graph.snapshot().sources).toEqual({}))
})
