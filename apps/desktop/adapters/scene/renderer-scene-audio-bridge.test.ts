import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SCENE_AUDIO_CHANNELS, type SceneAudioTransaction } from '#contracts/scene/scene-audio-transaction.ts'
import type { Channels, Page, Sender, StudioWindow } from '#platform/shell.ts'
import { createRendererSceneAudioBridge } from './renderer-scene-audio-bridge.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function create() {
  const sent: SceneAudioTransaction[] = []
  const listeners = new Map<string, (sender: Sender, payload: unknown) => void>()
  const page = {
    send: (_channel: string, message: unknown) => void sent.push(message as SceneAudioTransaction),
  } as unknown as Page
  const window = { page, isDestroyed: () => false } as StudioWindow
  const channels: Pick<Channels, 'on'> = {
    on(channel, listener) {
      listeners.set(channel, listener)
      return () => void listeners.delete(channel)
    },
  }
  const bridge = createRendererSceneAudioBridge({ channels, getWindow: () => window })
  const notify = (channel: string, message: unknown, mainFrame = true) =>
    listeners.get(channel)?.({ page, mainFrame } as Sender, message)
  const answer = (fields: object = { ok: true }, mainFrame = true) => {
    const { requestId, token } = sent.at(-1) ?? {}
    notify(SCENE_AUDIO_CHANNELS.acknowledge, { requestId, token, ...fields }, mainFrame)
  }
  /** Runs one phase to the page's answer. */
  const phase = async (work: Promise<unknown>) => {
    await vi.advanceTimersByTimeAsync(0)
    answer()
    await work
  }
  return { bridge, sent, notify, answer, phase }
}

test('the page hears of the commit when it is told to finish', async () => {
  const { bridge, sent, phase } = create()
  const plan = bridge.prepareSceneActivation({ program: null }, { streamMode: 'custom' })
  expect(() => plan.commit(() => 1)).toThrow('SCENE_AUDIO_NOT_ACTIVATED')
  await phase(plan.activate())
  expect(plan.commit(() => 'scene')).toBe('scene')
  await expect(plan.rollback()).rejects.toThrow('SCENE_AUDIO_ALREADY_COMMITTED')
  await phase(plan.finalize?.() ?? Promise.resolve())
  expect(sent).toMatchObject([
    { phase: 'activate', changes: { program: null }, context: { streamMode: 'custom' } },
    { phase: 'finalize', token: sent[0]?.token },
  ])
  expect(bridge.diagnostics()).toMatchObject({ requests: 0, plans: 0 })
})

test('only the right answer of the right page counts, and only within 10 s', async () => {
  const { bridge, answer } = create()
  const refused = expect(bridge.prepareSceneActivation({}, {}).activate()).rejects.toMatchObject({ code: 'NO_INPUT' })
  answer({ ok: false, code: 'NO_INPUT' })
  await refused
  const late = expect(bridge.prepareSceneActivation({}, {}).activate()).rejects.toMatchObject({
    code: 'SCENE_AUDIO_ACTIVATION_TIMEOUT',
  })
  answer({ ok: true, token: 'another' })
  answer({ ok: true }, false)
  await vi.advanceTimersByTimeAsync(10_000)
  await late
})

test('nobody waits for the answer of a page that is gone', async () => {
  const { bridge, phase } = create()
  const plan = bridge.prepareSceneActivation({}, {})
  const lost = expect(plan.activate()).rejects.toThrow('Окно звуковой сцены недоступно.')
  bridge.forgetPage()
  await lost
  await phase(plan.rollback())
  expect(bridge.diagnostics()).toMatchObject({ requests: 0, plans: 0 })
})

test('closing tells the page how each open plan stood', async () => {
  const { bridge, sent, phase, notify } = create()
  const plans = [bridge.prepareSceneActivation({}, {}), bridge.prepareSceneActivation({}, {})]
  for (const plan of plans) await phase(plan.activate())
  plans[0]?.commit(() => {})
  const closed = bridge.dispose()
  await vi.advanceTimersByTimeAsync(0)
  for (const { requestId, token } of sent.slice(2)) notify(SCENE_AUDIO_CHANNELS.acknowledge, { requestId, token, ok: true })
  await closed
  expect(sent.slice(2)).toMatchObject([
    { phase: 'dispose', committed: true },
    { phase: 'dispose', committed: false },
  ])
  expect(() => bridge.prepareSceneActivation({}, {})).toThrow('SCENE_AUDIO_BRIDGE_DISPOSED')
})
