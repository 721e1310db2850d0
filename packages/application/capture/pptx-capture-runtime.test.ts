/*
 * Tests how the capture runtime shares a source among pages, scenes and programs, using a fake
 * addon that has a picture ready at once. The fake's map of rates shows both which producers run
 * and how fast, so the tests can follow speed, holds, restarts and stops without capturing
 * anything.
 */
import { expect, test, vi } from 'vitest'
import { createPptxCaptureRuntime } from './pptx-capture-runtime.ts'

function desk() {
  const rates = new Map<string, number>()
  const broken = new Set<string>()
  const stopProducer = vi.fn((id: string) => void rates.delete(id))
  const texture = { textureInfo: { codedSize: { width: 640, height: 360 } }, generation: 3, release: vi.fn() }
  const runtime = createPptxCaptureRuntime({
    addon: {
      ensureProducer(id, fps) {
        rates.set(id, fps)
        return { ok: true }
      },
      setProducerFps: (id, fps) => void rates.set(id, fps),
      status: (id) => ({ ready: true, frames: 1, failed: broken.has(id) }),
      // A handle exists only while the producer has a rate, so a stopped source has none.
      getFrameProviderHandle: (id) => (rates.has(id) ? `provider of ${id}` : null),
      stopProducer,
      refreshGeometry: vi.fn(),
    },
    nativeOutputView: { acquireFrameProviderSharedTexture: () => texture as never },
    wait: async () => undefined,
  })
  return { runtime, rates, broken, stopProducer }
}

test('a window is captured once, as fast as the fastest wants, and no longer than somebody does', async () => {
  const { runtime, rates, stopProducer } = desk()
  await runtime.ensure('window:1:0')
  const hold = runtime.retainForComposition('window:1:0')
  expect(await runtime.prepare('window:1:0', 30)).toMatchObject({ width: 640, frameProvider: 'provider of window:1:0' })
  // Asking for 5 does not slow the source, because prepare takes the greater of its wish and the
  // current 30.
  await runtime.prepare('window:1:0', 5)
  expect(rates.get('window:1:0')).toBe(30)
  await expect(runtime.ensure('window:1:0', 5, 'bgra', 20)).rejects.toMatchObject({ code: 'NATIVE_SOURCE_GEOMETRY_CONFLICT' })
  await hold.release()
  // A second release of the same hold does nothing.
  await hold.release()
  // The page's claim from ensure remains, so the rate falls to its 5 and the producer keeps
  // running.
  await vi.waitFor(() => expect(rates.get('window:1:0')).toBe(5))

  const again = runtime.retainForComposition('window:1:0')
  // The page gives up its claim, but the hold keeps the producer alive until it is released.
  expect(await runtime.stop('window:1:0')).toEqual({ ok: true, retained: true })
  expect(stopProducer).not.toHaveBeenCalled()
  await again.release()
  expect(stopProducer).toHaveBeenCalledOnce()
})

test('a capture that has failed begins anew, but never under a program that shows it', async () => {
  const { runtime, broken, stopProducer } = desk()
  await runtime.prepare('window:1:0')
  const hold = runtime.retainForComposition('window:1:0')
  broken.add('window:1:0')
  await expect(runtime.prepare('window:1:0')).rejects.toMatchObject({ code: 'NATIVE_CAPTURE_FAILED' })
  // No page has borrowed the source, so releasing the last hold stops the failed producer. The
  // prepare below then starts a new one, and dispose makes the second stop.
  await hold.release()
  broken.clear()
  await runtime.prepare('window:1:0')
  expect(stopProducer).toHaveBeenCalledOnce()
  await runtime.dispose()
  expect([runtime.available(), runtime.getFrameProviderHandle('window:1:0'), stopProducer.mock.calls.length]).toEqual([
    false,
    null,
    2,
  ])
})
