import { expect, test, vi } from 'vitest'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { MessagePort, Page } from '#platform/shell.ts'
import { createCompositionSourceRouter, type RequestCaptureFrames } from './composition-source-router.ts'
import { createLiveOverlaySourceOwner } from './live-overlay-sources.ts'

/** Captures and native sources that count who holds them. */
function setUp() {
  const held: string[] = []
  const hold = (name: string) => {
    held.push(name)
    return () => void held.splice(held.indexOf(name), 1)
  }
  const port = { close: vi.fn() } as unknown as MessagePort
  const requestFrames = vi.fn<RequestCaptureFrames>(async ({ sourceId, attach }) => {
    attach(port)
    return { dispose: hold(`frames of ${sourceId}`) }
  })
  return { held, hold, port, requestFrames }
}

test('a compositor page holds what its stages show, and nothing that comes too late', async () => {
  const { held, hold, port, requestFrames } = setUp()
  const setConsumerScene = vi.fn(async (..._scene: readonly unknown[]) => true)
  const router = createCompositionSourceRouter({
    nativeFrames: { setConsumerScene },
    retainNativeSource: async (sourceId) => ({ release: hold(sourceId) }),
    requestCaptureFrames: requestFrames,
    consumerId: 'asset',
  })
  const attachRawSource = vi.fn()
  const target = {} as Page
  const bring = (token: string, layerId: string, presentation: MaterialPresentation) =>
    router.prepare({ token, layerId, presentation, materialId: 'm', visualGeneration: token, target, attachRawSource })

  await bring('1', 'a', { kind: 'video', nativeSourceId: 'film' })
  await bring('1', 'b', { kind: 'pptx', captureId: 'deck' })
  await bring('2', 'a', { kind: 'capture', frameSourceId: 'renderer-capture:1' } as MaterialPresentation)
  expect(held).toEqual(['film', 'deck', 'frames of renderer-capture:1'])
  expect(attachRawSource).toHaveBeenCalledExactlyOnceWith('renderer-capture:1', port)
  expect(setConsumerScene).toHaveBeenLastCalledWith('asset', target, [
    expect.objectContaining({ sourceId: 'film', compositionToken: '1', layerId: 'a', fps: 30 }),
    expect.objectContaining({ sourceId: 'deck', layerId: 'b' }),
  ])

  await router.release('1')
  expect(held).toEqual(['frames of renderer-capture:1'])
  const late = bring('3', 'a', { kind: 'video', nativeSourceId: 'film' })
  await Promise.all([expect(late).rejects.toThrow('Источник композиции отменён.'), router.release('3')])
  await expect(bring('4', 'a', { kind: 'capture' })).rejects.toMatchObject({ code: 'COMPOSITION_CAPTURE_SOURCE_MISSING' })
  await router.dispose()
  expect(held).toEqual([])
  expect(setConsumerScene).toHaveBeenLastCalledWith('asset', undefined, [])
})

test('overlays open each capture once, keep it while one of them shows it, and leave a broken one alone', async () => {
  const { held, hold, requestFrames } = setUp()
  const onError = vi.fn()
  const prepareSource = vi.fn(async (materialId: string) => ({
    materialId,
    presentation: { kind: 'capture', ...(materialId === 'camera' && { frameSourceId: 'renderer-capture:1' }) },
    resourceLease: { release: hold(materialId) },
  }))
  const sources = createLiveOverlaySourceOwner({ prepareSource, requestFrames, onError })
  const show = async (...shown: readonly (readonly [slot: number, materialId: string, startedAt?: number])[]) => {
    const layers = shown.map(([slot, materialId, startedAt = 0]) => ({
      kind: 'capture',
      slot,
      source: { materialId },
      startedAt,
    }))
    sources.setLayers(layers as unknown as readonly OverlayLayer[], () => true)
    await new Promise((resolve) => setTimeout(resolve))
  }
  await show([1, 'camera'], [2, 'camera'], [3, 'broken'])
  await show([2, 'camera'], [3, 'broken'])
  expect(prepareSource.mock.calls.map(([id]) => id)).toEqual(['camera', 'broken'])
  expect(held).toEqual(['camera', 'frames of renderer-capture:1'])
  expect(onError.mock.calls).toMatchObject([[{ code: 'OVERLAY_CAPTURE_UNAVAILABLE' }, { materialId: 'broken' }]])

  await show([3, 'broken', 5])
  expect([prepareSource.mock.calls.length, held]).toEqual([3, []])
  await sources.dispose()
  await show([1, 'camera'])
  expect(held).toEqual([])
})
