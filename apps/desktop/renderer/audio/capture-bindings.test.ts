import { expect, test } from 'vitest'
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createBindingQueue } from './binding-queue.ts'
import { createCaptureActivation } from './capture-activation.ts'
import { createCaptureBindings } from './capture-bindings.ts'
import { createGraphSources } from './graph-sources.ts'

test('a microphone on air follows the fader and the mute of its card, one that waits for its take stays silent', async () => {
  const done = async () => undefined
  const graph = createAudioGraphCoordinator({ runtime: { prepare: done, commit: done, rollback: done, dispose: done } as never })
  const sources = createGraphSources({ graph, idFactory: () => crypto.randomUUID(), now: () => 'now' })
  const captures = createCaptureBindings({
    runtime: { bindAudioNode() {}, unbindMediaElement() {}, getProcessingContext: () => expect.fail() },
    sources,
    queue: createBindingQueue(() => false),
    isDisposed: () => false,
    nodeOf: () => ({}) as AudioNode,
  })
  const heard = () => Object.values(graph.snapshot().sources).map(({ level, muted }) => (muted ? 0 : level))
  await captures.bindCaptureStream('camera', {} as MediaStream, {})
  await captures.prepareCaptureStream('camera', {} as MediaStream, {}, { token: 'next' })
  expect(heard()).toEqual([1, 0])
  await captures.followLoudness('camera', { volume: 50, muted: true })
  expect(heard()).toEqual([0, 0])
  await captures.followLoudness('camera', { volume: 50, muted: false })
  expect(heard()).toEqual([0.5, 0])

  // A take that fails brings it back as loud as it is to be by then.
  const take = createCaptureActivation({ graph, sources, captures, setMode: done })({ program: null })
  await take.activate()
  await captures.followLoudness('camera', { volume: 30, muted: false })
  expect(heard()).toEqual([0, 0])
  await take.rollback()
  expect(heard()).toEqual([0.3, 0])
})
