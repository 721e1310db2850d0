// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { createOverlayAssets } from './overlay-assets.ts'

test('a picture that was saved anew is loaded again, but never taken from under the eyes of the audience', async () => {
  vi.spyOn(HTMLImageElement.prototype, 'decode').mockResolvedValue()
  vi.spyOn(HTMLImageElement.prototype, 'complete', 'get').mockReturnValue(true)
  vi.spyOn(HTMLImageElement.prototype, 'naturalWidth', 'get').mockReturnValue(100)
  const assets = createOverlayAssets({ document, resolveUrl: () => '/logo.png' })
  const layer = { slot: 1, kind: 'image' } as OverlayLayer
  const prepare = async (fileState?: string) => {
    await assets.prepare({ ...layer, ...(fileState !== undefined && { fileState }) })
    return assets.findImage(layer, '/logo.png')
  }

  const first = await prepare('monday')
  expect(await prepare('monday')).toBe(first)
  document.body.append(first!)
  expect(await prepare('tuesday')).toBe(first)
  first!.remove()
  expect(await prepare()).toBe(first)
  const second = await prepare('tuesday')
  expect(second).not.toBe(first)
  expect(second?.src).not.toBe(first?.src)
})
