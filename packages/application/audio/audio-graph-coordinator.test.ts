import { expect, test, vi } from 'vitest'
import type { AudioGraphRuntimePort } from '#ports/audio/audio-graph-runtime.ts'
import { createAudioGraphCoordinator, type AudioGraphEvent } from './audio-graph-coordinator.ts'

function setUp(initialState?: unknown) {
  const runtime = {
    openOutput: vi.fn(async () => {}),
    prepare: vi.fn(async (transaction: unknown) => transaction),
    commit: vi.fn(async () => {}),
    rollback: vi.fn(async () => {}),
    dispose: vi.fn(async () => {}),
  } satisfies AudioGraphRuntimePort
  const graph = createAudioGraphCoordinator({ runtime, initialState })
  const events: AudioGraphEvent[] = []
  graph.subscribe((event) => void events.push(event))
  let count = 0
  const send = (type: string, fields: object = {}) =>
    graph.handle({ type: `audio.${type}.v1`, commandId: String(++count), createdAt: 'now', ...fields })
  const attach = (sourceId: string, more: object = {}) =>
    send('source.attach', { sourceId, sourceKind: 'player', bus: 'player', ...more })
  return { graph, runtime, events, send, attach }
}

test('a change is kept when it sounds, and taken back otherwise', async () => {
  const { graph, runtime, events, send, attach } = setUp()
  await attach('a')
  runtime.commit.mockRejectedValueOnce(new Error('no device'))
  await expect(send('level.set', { sourceId: 'a', level: 0.5 })).rejects.toThrow('no device')
  expect(graph.snapshot()).toMatchObject({ revision: 1, status: 'running', sources: { a: { level: 1 } } })

  runtime.commit.mockRejectedValueOnce(new Error('no device'))
  runtime.rollback.mockRejectedValueOnce(new Error('no way back'))
  await expect(send('device.select', { deviceId: 'hall' })).rejects.toThrow('Не удалось восстановить прежний аудиомаршрут.')
  expect(events.at(-1)).toMatchObject({ type: 'audio.graph.failed.v1', message: 'no device', rollbackMessage: 'no way back' })
  expect(graph.snapshot()).toMatchObject({ revision: 1, status: 'error', deviceId: 'default' })

  await send('device.select', { deviceId: 'hall' })
  expect(graph.snapshot()).toMatchObject({
    revision: 2,
    status: 'running',
    deviceId: 'hall',
    routes: { air: { deviceId: 'hall' } },
  })
})

test('nothing waits for a device that takes its time to open, and one that does not open changes nothing', async () => {
  const { graph, runtime, send, attach } = setUp()
  let refuse = (_reason: Error) => {}
  runtime.openOutput.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)))
  const chosen = send('device.select', { deviceId: 'slow' })
  const next = send('device.select', { deviceId: 'hall' })
  await attach('a')
  refuse(new Error('no answer'))
  await expect(chosen).rejects.toThrow('no answer')
  await next
  expect(graph.snapshot()).toMatchObject({ revision: 2, deviceId: 'hall' })
})

test("the operator's level belongs to the material, whichever of its sources plays", async () => {
  const { graph, send, attach } = setUp({ sourceControls: { film: { level: 0.25 } } })
  await attach('first', { routeKey: 'film' })
  await attach('second', { routeKey: 'film' })
  await send('source.control', { sourceId: 'second', muted: true })
  await send('source.detach', { sourceId: 'first' })
  await attach('first', { routeKey: 'film' })
  const control = { userLevel: 0.25, userMuted: true }
  expect(graph.snapshot().sources).toMatchObject({ first: control, second: control })
})

test.each([
  ['send.set', { destinationId: 'record', sourceId: 'nobody', enabled: true, gainDb: 0 }, 'AUDIO_TARGET_NOT_FOUND'],
  ['routing.update', { sourceId: 'nobody', bus: 'player' }, 'AUDIO_SOURCE_NOT_ATTACHED'],
  ['level.set', { sourceId: 'nobody', level: 1 }, 'AUDIO_TARGET_NOT_FOUND'],
  ['level.set', { sourceId: 'master', level: 2 }, 'AUDIO_LEVEL_INVALID'],
])('"%s" for somebody who is not there is refused before the mixer hears of it', async (type, fields, code) => {
  const { runtime, send } = setUp()
  await expect(send(type, fields)).rejects.toMatchObject({ code })
  expect(runtime.prepare).not.toHaveBeenCalled()
})

test('after its end it takes no commands, and the mixer is closed once', async () => {
  const { graph, runtime, attach } = setUp()
  await attach('a')
  await graph.dispose()
  await expect(attach('b')).rejects.toMatchObject({ code: 'AUDIO_GRAPH_DISPOSED' })
  expect(runtime.dispose).toHaveBeenCalledTimes(1)
})
