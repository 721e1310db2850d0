import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PreparedImage } from '#ports/image/image-sources.ts'
import { createPrepareAhead } from './prepare-ahead.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('pictures are begun a few ahead, each is handed over once, and what nobody asks for is let go', async () => {
  const begun: string[] = []
  const alive = new Set<string>()
  async function prepare(location: string): Promise<PreparedImage> {
    begun.push(location)
    if (location === 'bad') throw new Error('No picture')
    alive.add(location)
    return { runtimeLocation: location, dispose: async () => void alive.delete(location) } as PreparedImage
  }
  const ahead = createPrepareAhead({ source: { prepare }, ahead: 2, keptMs: 100 })

  ahead.expect(['a', 'bad', 'c', 'd', 'e'])
  expect(begun).toEqual(['a', 'bad'])
  expect((await ahead.prepare('a')).runtimeLocation).toBe('a')
  await expect(ahead.prepare('bad')).rejects.toThrow('No picture')
  expect(begun).toEqual(['a', 'bad', 'c', 'd'])
  await vi.advanceTimersByTimeAsync(100)
  expect([...alive]).toEqual(['a'])
  await ahead.prepare('c')
  expect(begun).toEqual(['a', 'bad', 'c', 'd', 'c'])
})
