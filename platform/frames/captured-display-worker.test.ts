import { expect, test, vi } from 'vitest'

test('the page hears that there is no room for the pictures of a captured display', async () => {
  const worker = { onmessage: (_event: object) => {} }
  const reportError = vi.fn()
  const storage = { getDirectory: () => Promise.reject(new Error('no room')) }
  for (const [name, played] of Object.entries({ self: worker, reportError, navigator: { storage } })) vi.stubGlobal(name, played)
  await import('./captured-display-worker.ts')
  worker.onmessage({ data: { mark: 'display', slotBytes: 1 } })
  await vi.waitFor(() => expect(reportError).toHaveBeenCalled())
})
