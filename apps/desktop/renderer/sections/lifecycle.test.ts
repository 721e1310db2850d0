// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createPageRoot } from '../page-root.ts'
import { lifecycleSection } from './lifecycle.ts'

test('a page that has yet to hear of its work does not let the studio close without a question', async () => {
  let ask: (request: object) => void = () => {}
  let tell: (kept: object) => void = () => {}
  const completeCloseRequest = vi.fn()
  const lifecycle = {
    subscribeCloseRequest: (listener: typeof ask) => void (ask = listener),
    completeCloseRequest,
    subscribeEnding() {},
    subscribePrepareClose() {},
    rendererReady: async () => {},
    unfinishedWork: () => new Promise((resolve) => (tell = resolve)),
  }
  const root = createPageRoot(window, { lifecycle } as never)
  root.provide('projectReadModel', { subscribe: () => () => {} } as never)
  root.provide('projectShell', { requestClose: async () => false, announceOpening() {} } as never)
  await lifecycleSection.steps[82]?.(root)
  void lifecycleSection.steps[84]?.(root)

  ask({ token: 'one' })
  await new Promise(setImmediate)
  expect(completeCloseRequest).not.toHaveBeenCalled()
  tell({})
  await vi.waitFor(() => expect(completeCloseRequest).toHaveBeenCalledWith({ token: 'one', approved: false }))
})
