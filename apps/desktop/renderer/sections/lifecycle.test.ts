// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createPageRoot } from '../page-root.ts'
import { lifecycleSection } from './lifecycle.ts'

test('a page that has yet to hear of the open project does not let the studio close without a question', async () => {
  let ask: (request: object) => void = () => {}
  let tell: (project: object) => void = () => {}
  const completeCloseRequest = vi.fn()
  const lifecycle = {
    subscribeCloseRequest: (listener: typeof ask) => void (ask = listener),
    completeCloseRequest,
    subscribeEnding() {},
    subscribePrepareClose() {},
  }
  const root = createPageRoot(window, { lifecycle } as never)
  const subscribe = (listener: typeof tell) => ((tell = listener), listener({ projectId: null }), () => {})
  root.provide('projectReadModel', { subscribe } as never)
  root.provide('projectShell', { requestClose: async () => false } as never)
  await lifecycleSection.steps[82]?.(root)

  ask({ token: 'one' })
  await new Promise(setImmediate)
  expect(completeCloseRequest).not.toHaveBeenCalled()
  tell({ projectId: 'show' })
  await vi.waitFor(() => expect(completeCloseRequest).toHaveBeenCalledWith({ token: 'one', approved: false }))
})
