import { expect, test, vi } from 'vitest'

test('one picture that can not be copied stops no camera, and when none can be any more the page hears of it', async () => {
  const worker = { onmessage: (_event: object) => {}, postMessage() {} }
  const reportError = vi.fn()
  const file = { truncate() {}, write() {} }
  const folder = { getFileHandle: async () => ({ createSyncAccessHandle: async () => file }) }
  const navigator = { storage: { getDirectory: async () => folder } }
  for (const [name, played] of Object.entries({ self: worker, reportError, navigator })) vi.stubGlobal(name, played)
  await import('./offered-video-worker.ts')
  worker.onmessage({ data: { mark: 'camera', slotBytes: 64 } })

  const copyTo = vi.fn().mockRejectedValueOnce(new Error('lost'))
  function follow(pictures: number): void {
    const frame = { displayWidth: 16, displayHeight: 1, copyTo, close() {} }
    const reader = { read: async () => (pictures-- > 0 ? { value: frame } : {}), cancel: async () => {} }
    worker.onmessage({ data: { readable: { getReader: () => reader }, expectedSize: null } })
  }
  follow(3)
  await vi.waitFor(() => expect(copyTo).toHaveBeenCalledTimes(3))
  expect(reportError).not.toHaveBeenCalled()
  copyTo.mockRejectedValue(new Error('lost'))
  follow(100)
  await vi.waitFor(() => expect(reportError).toHaveBeenCalledOnce())
})
