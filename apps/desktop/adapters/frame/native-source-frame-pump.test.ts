/*
 * Runs the pump with faked sources, textures and pages, and follows one source through scene
 * changes to its end. The faked clock drives the pump's timer, its `now` and the generation of
 * each picture, so every beat finds a new picture and rates can be counted exactly. `held` rises
 * with each acquired picture and falls with its release, which shows at the end whether all went
 * back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { NativeSourceFrameMetadata } from '#contracts/frame/page-frame-message.ts'
import type { Page, SharedTextures } from '#platform/shell.ts'
import { createNativeSourceFramePump } from './native-source-frame-pump.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A pump whose sources show a new picture a millisecond. */
function setUp() {
  let held = 0
  const sent: { readonly page: Page; readonly metadata: NativeSourceFrameMetadata }[] = []
  const ensure = vi.fn(async (sourceId: string, _fps: number) => {
    if (sourceId === 'dead') throw new Error('Источник молчит.')
  })
  const stop = vi.fn(async () => {})
  const onError = vi.fn()
  const sharedTexture: SharedTextures = {
    import: (_info, release) => ({ release }),
    send: async (_texture, page, metadata) => void sent.push({ page, metadata: metadata as NativeSourceFrameMetadata }),
  }
  const operator = { isDestroyed: () => false } as Page
  const pump = createNativeSourceFramePump({
    runtime: { available: () => true, ensure, stop, getFrameProviderHandle: (sourceId) => sourceId },
    nativeOutput: {
      acquireFrameProviderSharedTexture(): FrameTexture {
        held++
        const release = () => {
          held--
        }
        return { generation: Date.now(), topDown: true, release } as FrameTexture
      },
    },
    sharedTexture,
    waitForConsumption: async () => {},
    getRenderer: () => operator,
    onError,
    now: () => Date.now(),
  })
  return { pump, sent, ensure, stop, onError, operator, held: () => held }
}

const place = (id: string, sourceId: string, fps?: number) => ({ id, sourceId, materialId: `of ${sourceId}`, fps })

test('a source runs as fast as the fastest page wants, and each page hears of its own places', async () => {
  const { pump, sent, ensure, stop, onError, operator, held } = setUp()
  const compositor = { isDestroyed: () => false } as Page
  await pump.setScene([place('preview', 'deck'), place('preview', 'dead'), { id: 'program' }])
  expect(onError).toHaveBeenCalledExactlyOnceWith(expect.any(Error), {
    operation: 'prepare-native-scene',
    sourceId: 'dead',
    destinations: [expect.objectContaining({ sourceId: 'dead' })],
  })
  await pump.setConsumerScene('program-asset-1', compositor, [place('program', 'deck', 500)])
  // Each scene change calls `ensure` again for every wanted source, `dead` included, hence the
  // filter. The preview alone wants 5 by default; then the wish for 500 counts as 120, the faster
  // of the two.
  expect(ensure.mock.calls.filter(([id]) => id === 'deck').map(([, fps]) => fps)).toEqual([5, 120])
  await pump.setConsumerScene('program-asset-1', compositor, [place('program', 'deck')])
  await vi.advanceTimersByTimeAsync(100)
  sent.length = 0
  await vi.advanceTimersByTimeAsync(1000)
  const to = (page: Page) => sent.filter((one) => one.page === page).map(({ metadata }) => metadata.destinations)
  // Without an `fps` the program wants 30, one picture in 33.3 ms. Beats come every 8 ms, so
  // counting anew from each late beat would stretch that to 40 ms and give 25; the fixed grid
  // keeps 30.
  expect([to(operator).length, to(compositor).length]).toEqual([30, 30])
  expect([to(operator)[0], to(compositor)[0]]).toMatchObject([[{ id: 'preview' }], [{ id: 'program' }]])

  await pump.setConsumerScene('program-asset-1', undefined, [])
  await pump.setScene([])
  // `dead` is stopped as well, though it never started: a source counts as running before `ensure`
  // is awaited.
  expect(stop.mock.calls).toEqual([['deck'], ['dead']])
  await vi.advanceTimersByTimeAsync(1)
  expect(held()).toBe(0)
  // The timer ends with the last open source, before the pump itself is disposed.
  expect(vi.getTimerCount()).toBe(0)
  await pump.dispose()
  expect(await pump.setScene([place('preview', 'deck')])).toBe(false)
})
