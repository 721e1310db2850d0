import { expect, onTestFinished, test, vi } from 'vitest'
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { resolveAudioSendGain } from '#domain/audio/audio-sends.ts'
import { createGraphSources } from '../graph-sources.ts'
import { createMaterialAudioInputController } from './material-audio-input-controller.ts'

test('an input that belongs to a material is heard with it, and not streamed with a program that lacks it', async () => {
  const done = async () => undefined
  const graph = createAudioGraphCoordinator({ runtime: { prepare: done, commit: done, rollback: done, dispose: done } as never })
  const sources = createGraphSources({ graph, idFactory: () => crypto.randomUUID(), now: () => 'now' })
  const tell: Record<string, (event: unknown) => void> = {}
  const listenTo = (name: string) => (listener: (event: never) => void) => {
    tell[name] = listener as (event: unknown) => void
    return () => undefined
  }
  const controller = createMaterialAudioInputController({
    graph,
    sources,
    runtime: { forkSource: () => undefined, getSourceToken: () => 1, unbindMediaElement: () => undefined },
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
})
