/*
 * Checks with stubbed scenes, program and presenter that a layout takes effect while `connect`
 * still waits for the scene, and that a failed wait hides and releases the view.
 */
import { expect, test, vi } from 'vitest'
import { createDirectionViewBindings } from './direction-view-bindings.ts'

test('the program is shown while a source of the scene still has to come back, and gone when that fails', async () => {
  // Replaced once `connect` calls `ready`. That happens in the same turn as the layout being
  // applied, so waiting for the layout below guarantees that `fail` rejects the real promise.
  let fail = (_error: Error) => {}
  const ready = () => new Promise<never>((_, reject) => (fail = reject))
  const [setLayout, release] = [vi.fn(), vi.fn()]
  const views = createDirectionViewBindings({
    scenes: { owner: () => ({ ready }) } as never,
    getProgram: () => ({ start: async () => {}, frameProvider: {} as never, attachNative: () => release }),
    nativeSources: { setConsumerScene: async () => {} },
    createPresenter: () => ({ setFrameProvider() {}, setLayout }) as never,
    resolveDirection: (directionId) => directionId,
    onError() {},
  })
  const connected = views.connect({} as never, 'physical-1')
  views.layout('physical-1', { visible: true })
  await vi.waitFor(() => expect(setLayout).toHaveBeenLastCalledWith({ visible: true }))
  fail(new Error('PROJECT_REPLACED'))
  await expect(connected).rejects.toThrow('PROJECT_REPLACED')
  expect(setLayout).toHaveBeenLastCalledWith({ visible: false })
  expect(release).toHaveBeenCalledOnce()
})
