import { expect, test, vi } from 'vitest'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { createPublisher } from '#application/core/publisher.ts'
import type { Page } from '#platform/shell.ts'
import { createCompositionSourceRouter } from './composition-source-router.ts'
import { createLiveOverlaySourceOwner } from './live-overlay-sources.ts'

/** Captures and native sources that count who holds them. */
function setUp() {
  const held: string[] = []
  const hold = (name: string) => {
    held.push(name)
    return () => void held.splice(held.indexOf(name), 1)
  }
  const setConsumerScene = vi.fn(async (..._scene: readonly unknown[]) => true)
  const retainNativeSource = async (sourceId: string) => ({ release: hold(sourceId) })
  return { held, hold, setConsumerScene, retainNativeSource }
}

test('a compositor page holds what its stages show, and nothing that comes too late', async () => {
  const { held, setConsumerScene, retainNativeSource } = setUp()
  const router = createCompositionSourceRouter({ nativeFrames: { setConsumerScene }, retainNativeSource, consumerId: 'asset' })
  const target = {} as Page
  const bring = (token: string, layerId: string, presentation: MaterialPresentation) =>
    router.prepare({ token, layerId, presentation, materialId: 'm', visualGeneration: token, target })

  await bring('1', 'a', { kind: 'video', nativeSourceId: 'film' })
  await bring('1', 'b', { kind: 'pptx', captureId: 'deck' })
  await bring('2', 'a', { kind: 'capture', nativeSourceId: 'camera' })
  expect(held).toEqual(['film', 'deck', 'camera'])
  expect(setConsumerScene).toHaveBeenLastCalledWith('asset', target, [
    expect.objectContaining({ sourceId: 'film', compositionToken: '1', layerId: 'a', fps: 30 }),
    expect.objectContaining({ sourceId: 'deck', layerId: 'b' }),
    expect.objectContaining({ sourceId: 'camera', compositionToken: '2' }),
  ])

  await router.release('1')
  expect(held).toEqual(['camera'])
  const late = bring('3', 'a', { kind: 'video', nativeSourceId: 'film' })
  await Promise.all([expect(late).rejects.toThrow('Источник композиции отменён.'), router.release('3')])
  await expect(bring('4', 'a', { kind: 'capture' })).rejects.toMatchObject({ code: 'COMPOSITION_CAPTURE_SOURCE_MISSING' })
  await router.dispose()
  expect(held).toEqual([])
  expect(setConsumerScene).toHaveBeenLastCalledWith('asset', undefined, [])
})

test('overlays open each capture once, keep it while one of them shows it, and leave a broken one alone', async () => {
  const { held, hold, setConsumerScene, retainNativeSource } = setUp()
  const onError = vi.fn()
  const prepareSource = vi.fn(async (materialId: string) => ({
    materialId,
    presentation: { kind: 'capture', ...(materialId === 'camera' && { nativeSourceId: 'pictures' }) },
    resourceLease: { release: hold(materialId) },
  }))
  const sources = createLiveOverlaySourceOwner({
    prepareSource,
    nativeFrames: { setConsumerScene },
    retainNativeSource,
    onError,
  })
  const target = {} as Page
  const show = async (...shown: readonly (readonly [slot: number, materialId: string, startedAt?: number])[]) => {
    const layers = shown.map(([slot, materialId, startedAt = 0]) => ({
      kind: 'capture',
      slot,
      source: { materialId },
      startedAt,
    }))
    sources.setLayers(layers as unknown as readonly OverlayLayer[], target)
    await new Promise((resolve) => setTimeout(resolve))
  }
  await show([1, 'camera'], [3, 'broken'])
  // Whoever joins needs a picture too, also while the source has no new one.
  setConsumerScene.mockClear()
  await show([1, 'camera'], [2, 'camera'], [3, 'broken'])
  expect(setConsumerScene).toHaveBeenCalledOnce()
  await show([2, 'camera'], [3, 'broken'])
  expect(prepareSource.mock.calls.map(([id]) => id)).toEqual(['camera', 'broken'])
  expect(held).toEqual(['camera', 'pictures'])
  const shown = { id: 'program', overlay: true, sourceId: 'pictures', materialId: 'camera' }
  expect(setConsumerScene).toHaveBeenLastCalledWith('overlay:overlays', target, [shown])
  expect(onError.mock.calls).toMatchObject([[{ code: 'OVERLAY_CAPTURE_UNAVAILABLE' }, { materialId: 'broken' }]])

  await show([3, 'broken', 5])
  expect([prepareSource.mock.calls.length, held]).toEqual([3, []])
  await sources.dispose()
  await show([1, 'camera'])
  expect(held).toEqual([])
})

test('an overlay source that comes back again and again, also while it is being opened, leaves nothing held', async () => {
  const { held, hold, setConsumerScene, retainNativeSource } = setUp()
  const late = createPublisher<{ readonly type: 'late'; readonly materialId: string }>()
  const asked: { come(nativeSourceId: string): void; fail(): void }[] = []
  const sources = createLiveOverlaySourceOwner({
    prepareSource: (materialId, { signal }) =>
      new Promise((resolve, reject) => {
        const fail = () => reject(new Error('away'))
        signal.addEventListener('abort', fail)
        const come = (nativeSourceId: string) => {
          if (signal.aborted) return
          const resourceLease = { release: hold(`lease of ${nativeSourceId}`) }
          resolve({ materialId, kind: 'capture', presentation: { kind: 'capture', nativeSourceId }, resourceLease })
        }
        asked.push({ come, fail })
      }),
    lateMaterials: late,
    nativeFrames: { setConsumerScene },
    retainNativeSource,
  })
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  const comeBack = () => late.publish({ type: 'late', materialId: 'camera' })
  const layer = { kind: 'capture', slot: 1, source: { materialId: 'camera' }, startedAt: 0 } as unknown as OverlayLayer
  const shown = () => setConsumerScene.mock.lastCall?.[2]

  // The page that was asked first is gone, and the new one says at once what it has.
  sources.setLayers([layer], {} as Page)
  asked[0]?.fail()
  comeBack()
  asked[1]?.come('first')
  await settle()
  expect(held).toEqual(['lease of first', 'first'])

  comeBack()
  comeBack()
  asked[3]?.come('third')
  await settle()
  asked[2]?.come('second')
  await settle()
  expect(held).toEqual(['lease of third', 'third'])
  expect(shown()).toMatchObject([{ sourceId: 'third' }])

  comeBack()
  asked[4]?.fail()
  await settle()
  expect([held, shown()]).toEqual([[], []])

  comeBack()
  comeBack()
  sources.setLayers([], {} as Page)
  for (const { come } of asked.slice(5)) come('hidden')
  await settle()
  expect(held).toEqual([])
  await sources.dispose()
})
