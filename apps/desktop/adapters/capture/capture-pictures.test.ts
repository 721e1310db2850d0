import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { PageVideos } from '#platform/shell.ts'
import { createCapturePictures } from './capture-pictures.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a page gets a camera whose first picture is late, a program refuses it', async () => {
  const CAMERA = 'renderer-capture:1'
  const providerOf = (name: string) => (name === CAMERA ? ('provider' as unknown as FrameProviderHandle) : undefined)
  const release = vi.fn()
  const pictures = createCapturePictures({ providerOf, hold: () => ({ release }) } as unknown as PageVideos, {
    getFrameProviderIOSurfaceFrame: () => ({ ok: false }) as never,
  })
  await pictures.ensure(CAMERA, 30, 'bgra', 0)
  await expect(pictures.ensure('renderer-capture:gone', 30, 'bgra', 0)).rejects.toThrow('Источник захвата уже закрыт.')

  const refused = expect(pictures.prepare?.(CAMERA, 30)).rejects.toMatchObject({ code: 'NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT' })
  await vi.advanceTimersByTimeAsync(4000)
  await refused
  // It goes on, so that the next press finds its picture.
  expect(release).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(release).toHaveBeenCalledOnce()
})
