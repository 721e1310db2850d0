import { expect, test, vi } from 'vitest'
import type { RenderedFrame } from '#contracts/frame/frame-file.ts'
import { createFrameFileCache, type FrameFileCacheOptions } from './frame-file-cache.ts'

function build(options: FrameFileCacheOptions = {}) {
  const removed: string[] = []
  const removeFile = async (path: string) => void removed.push(path)
  const cache = createFrameFileCache({ removeFile, ...options })
  const put = (key: string, { byteLength = 10, owner = 'deck', pinned = false } = {}) => {
    const frame: RenderedFrame = { page: 1, width: 4, height: 3, mimeType: 'image/png', byteLength, runtimeLocation: key }
    return cache.put(key, frame, { owner, pinned })
  }
  return { cache, put, removed }
}

test('the page unused longest makes room; a needed one never does', async () => {
  const { cache, put, removed } = build({ maxEntries: 3 })
  await put('a', { pinned: true })
  await put('b')
  await put('c')
  cache.get('b')
  await put('d')
  expect(removed).toEqual(['c'])

  cache.retain('deck', ['b', 'd'])
  cache.retain('other deck', [])
  await put('e')
  expect(removed).toEqual(['c', 'a'])
  cache.retain('deck', ['b', 'd', 'e'])
  await expect(put('f')).rejects.toMatchObject({ code: 'PDF_CACHE_LIMIT', message: expect.stringContaining('занят') })
  await expect(put('b')).rejects.toThrow('PDF_CACHE_DUPLICATE')
})

test('what is needed may take more room, until it is needed no more', async () => {
  const { cache, put, removed } = build({ maxBytes: 20, needFactor: 2 })
  for (const key of ['a', 'b', 'c', 'd']) await put(key, { pinned: true })
  await expect(put('e')).rejects.toMatchObject({ code: 'PDF_CACHE_LIMIT' })
  cache.retain('deck', ['d'])
  await put('e')
  expect(removed).toEqual(['a', 'b', 'c'])
})

test.each([0, 1.5, 101])('a page of %d bytes is refused and moves nobody', async (byteLength) => {
  const { put, removed } = build({ maxBytes: 100 })
  await put('a', { byteLength: 100 })
  await expect(put('b', { byteLength })).rejects.toThrow('Недостаточно места')
  expect(removed).toEqual([])
})

test('a page that is being read outlives its document', async () => {
  const { cache, put, removed } = build()
  const frame = await put('a')
  const lease = frame.acquire()
  const gone = vi.fn()
  const removal = cache.removeOwner('deck').then(gone)
  await vi.waitFor(() => expect(cache.snapshot()).toMatchObject({ entries: 0, retired: 1, leases: 1, bytes: 10 }))
  expect(cache.get('a')).toBeNull()
  expect(() => frame.acquire()).toThrow('PDF_FRAME_RETIRED')
  await put('a')
  expect(cache.snapshot()).toMatchObject({ entries: 1, retired: 1, bytes: 20 })
  expect([gone.mock.calls.length, removed]).toEqual([0, []])

  await lease.release()
  await lease.release()
  await removal
  expect(removed).toEqual(['a'])
  await cache.dispose()
  expect(cache.snapshot()).toMatchObject({ entries: 0, retired: 0, leases: 0, bytes: 0 })
  await expect(put('b')).rejects.toThrow('PDF_CACHE_CLOSED')
})

test('a file that is gone already counts as deleted, one that cannot be deleted keeps its bytes', async () => {
  const removeFile = vi.fn().mockRejectedValueOnce(Object.assign(new Error(), { code: 'ENOENT' }))
  const { cache, put } = build({ removeFile })
  await put('a')
  await cache.removeOwner('deck')
  expect(cache.snapshot().bytes).toBe(0)
  await put('b')
  removeFile.mockRejectedValueOnce(new Error('busy'))
  await expect(cache.removeOwner('deck')).rejects.toThrow('busy')
  expect(cache.snapshot()).toMatchObject({ retired: 1, bytes: 10 })
})
