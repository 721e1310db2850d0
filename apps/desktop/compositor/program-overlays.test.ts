import { expect, test, vi } from 'vitest'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { createProgramOverlays } from './program-overlays.ts'

const layer = (slot: number) => ({ slot, kind: 'image', sourceUrl: `${slot}.png` }) as OverlayLayer

function setUp() {
  const loads = new Map<number, { resolve(): void; reject(error: Error): void }>()
  const ready = new Set(['1.png'])
  /** The tag and the files of each painting. */
  const painted: unknown[] = []
  let files: readonly string[] = []
  const onError = vi.fn()
  const overlays = createProgramOverlays({
    surface: {} as HTMLElement,
    painter: {
      paintSurface: (_surface, _name, layers) => void (files = layers.map(({ sourceUrl }) => sourceUrl)),
      paintCaptureFrame: () => false,
    },
    assets: {
      isReady: ({ sourceUrl }) => ready.has(sourceUrl),
      prepare: ({ slot, sourceUrl }) =>
        new Promise((loaded, reject) => loads.set(slot, { resolve: () => loaded(void ready.add(sourceUrl)), reject })),
    },
    isOnTop: (token) => token === '3',
    retag: (token) => void painted.push([token, files]),
    onError,
  })
  const paint = (token: string, ...numbers: readonly number[]) =>
    overlays.paint({ layers: numbers.map(layer), token, stageToken: '3' })
  return { overlays, paint, painted, loads, onError }
}

test('a late picture joins the others under their tag, unless newer overlays came meanwhile', async () => {
  const { overlays, paint, painted, loads } = setUp()
  expect(await overlays.paint({ layers: [], token: '4', stageToken: '2' })).toBe(false)
  const first = paint('5', 1, 2, 4)
  loads.get(2)?.resolve()
  await vi.waitFor(() => expect(painted).toHaveLength(2))
  const second = paint('6', 1)
  loads.get(4)?.resolve()
  expect(await Promise.all([first, second])).toEqual([true, true])
  expect(painted).toEqual([
    ['5', ['1.png']],
    ['5', ['1.png', '2.png']],
    ['6', ['1.png']],
  ])
})

test('an overlay on air keeps its picture until the one in its place is there', async () => {
  const { overlays, paint, painted, loads } = setUp()
  await paint('5', 1)
  await overlays.paint({ layers: [{ ...layer(1), sourceUrl: 'new.png' }], token: '6', stageToken: '3' })
  loads.get(1)?.resolve()
  await vi.waitFor(() => expect(painted).toHaveLength(3))
  expect(painted.slice(1)).toEqual([
    ['6', ['1.png']],
    ['6', ['new.png']],
  ])
})

test('a broken file is told of once until it can be shown', async () => {
  const { paint, loads, onError } = setUp()
  for (const outcome of ['reject', 'reject', 'resolve'] as const) {
    const painting = paint('5', 2)
    loads.get(2)?.[outcome](new Error('broken'))
    expect(await painting).toBe(true)
  }
  expect(onError.mock.calls).toMatchObject([
    [{ code: 'OVERLAY_ASSET_UNAVAILABLE', message: expect.stringMatching(/^Оверлей 2/) }],
  ])
})
