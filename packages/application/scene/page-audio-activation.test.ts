import { expect, test, vi } from 'vitest'
import type { SceneActivationContext } from '#contracts/scene/scene-activation.ts'
import type { PresentationChanges, ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createPageAudioActivation } from './page-audio-activation.ts'

const show = (kind: string, token?: string) =>
  ({ kind, materialId: kind, audioSourceToken: token }) as unknown as ScenePresentation

test('the mixer is asked only when the sound of the scene changes', async () => {
  const rollback = vi.fn(async () => {})
  const prepare = vi.fn(() => ({ activate: async () => {}, commit: <Result>(state: () => Result) => state(), rollback }))
  const activation = createPageAudioActivation(prepare)

  async function change(changes: PresentationChanges, context: SceneActivationContext = {}, commits = true): Promise<boolean> {
    prepare.mockClear()
    const plan = activation.prepare(changes, context)
    await plan.activate()
    if (commits) plan.commit(() => {})
    else await plan.rollback()
    return prepare.mock.calls.length === 1
  }

  expect(await change({ program: show('image'), preview: null })).toBe(false)
  expect(await change({ program: show('audio') }, {}, false)).toBe(true)
  expect(rollback).toHaveBeenCalledOnce()
  expect(await change({ program: show('audio') })).toBe(true)
  expect(await change({ preview: show('image') })).toBe(false)
  expect(await change({}, { streamMode: 'custom' })).toBe(true)
  expect(await change({})).toBe(false)
  activation.forgetPage()
  expect(await change({})).toBe(true)
  expect(prepare).toHaveBeenCalledWith({}, { streamMode: 'custom' })
  expect(await change({})).toBe(false)
  const layer = (token?: string) => ({ presentation: show('capture', token) })
  const composition = (token?: string) => ({ ...show('composition'), layers: [layer(token)] }) as unknown as ScenePresentation
  expect(await change({ 'physical-1': composition() })).toBe(false)
  expect(await change({ 'physical-1': composition('sound') })).toBe(true)
  expect(await change({ program: show('video') })).toBe(true)
})
