import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import type { ConsumeFrame } from '../frame/frame-distribution.ts'
import { createProgramOverlays } from './program-overlays.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A program with one overlay over it. Its page shows what it was told to when it is let. */
async function showOverlay({ hangs = false } = {}) {
  let consume: ConsumeFrame<FinalFrameMetadata> = () => {}
  let ordered = 0
  let pictures = 0
  let end = () => {}
  const show = (overlayRevision = ordered) =>
    consume({
      textureInfo: { handle: { provider: 'page', content: ++pictures } },
      metadata: { overlayRevision },
    } as unknown as Parameters<typeof consume>[0])
  const page: Partial<PageCompositor> = {
    start: async () => true,
    dispose: async () => {},
    prewarmOverlays: async () => true,
    prepare: async () => ({ token: '1', materialId: null }),
    commit: (async () => ({ token: '1' })) as unknown as PageCompositor['commit'],
    attachNative(_, given) {
      consume = given
      return () => {}
    },
    async paintOverlays(_, { revision }) {
      const isFirst = ordered === 0
      ordered = revision
      return isFirst || !hangs || new Promise<never>(() => {})
    },
  }
  const overlays = createProgramOverlays({
    createPage: () => ({ ...page, lost: new Promise<void>((resolve) => (end = resolve)) }) as PageCompositor,
    createRelay: () => ({ handle: 'overlay', copy: async () => {}, dispose() {} }) as unknown as FrameRelay,
    limited: (_, step) => step(),
    whenCalm: async () => {},
    blackProvider: () => 'black',
    changed() {},
    report: (error) => expect.unreachable(String(error)),
  })
  const painted = overlays.paint([{ slot: 1 } as OverlayLayer], 1)
  await vi.advanceTimersByTimeAsync(0)
  await show()
  await painted
  expect(overlays.handle()).toBe('overlay')
  return { overlays, show, end }
}

test('the last overlay that is hidden stays until its page shows how it fades', async () => {
  const { overlays, show } = await showOverlay()
  await overlays.paint([], 2)
  expect(overlays.handle()).toBe('overlay')
  await vi.advanceTimersByTimeAsync(200)
  await show()
  await vi.advanceTimersByTimeAsync(1000)
  expect(overlays.handle()).toBe('overlay')
})

test.each([
  { hangs: true, ms: 100 },
  { hangs: false, ms: 250 },
])('an overlay is hidden also when its page paints nothing more, and does not come back with it: %j', async ({ hangs, ms }) => {
  const { overlays, show } = await showOverlay({ hangs })
  await overlays.paint([], 2)
  await vi.advanceTimersByTimeAsync(ms)
  expect(overlays.handle()).toBeNull()
  await show()
  expect(overlays.handle()).toBeNull()
})

test('an overlay whose page ends before it is seen holds nothing up', async () => {
  const { overlays, end } = await showOverlay()
  const painted = overlays.paint([{ slot: 2 } as OverlayLayer], 2)
  await vi.advanceTimersByTimeAsync(0)
  end()
  expect(await painted).toBe(true)
})
