import { expect, test } from 'vitest'
import { normalizeComposition } from '#contracts/composition/composition.ts'
import { clearCompositionReferences, compositionWindowGainDb, copyCompositionLayers } from './composition-edits.ts'
import { compositionPresentationLeaves } from './composition-presentation-leaves.ts'
import { layoutCompositionWindow } from './composition-window-layout.ts'

const place = { x: 0, y: 0, width: 50, height: 50 }
const composition = () =>
  normalizeComposition({
    backgroundId: 'gone',
    frameId: 'kept',
    windows: [
      { id: 'a', ...place, materialId: 'gone' },
      { id: 'b', ...place, materialId: 'kept' },
    ],
    layerOrder: ['window:b', 'frame'],
  })

test('a copy has windows of its own in the same order', () => {
  const original = composition()
  let count = 0
  const copy = copyCompositionLayers(original, () => `new-${++count}`)
  expect(copy.windows.map(({ id }) => id)).toEqual(['new-1', 'new-2'])
  expect(copy.layerOrder).toEqual(['window:new-2', 'frame', 'background', 'window:new-1'])
  expect(original).toStrictEqual(composition())
})

test('removed materials leave their layers empty', () => {
  const changed = composition()
  clearCompositionReferences(changed, new Set(['gone']))
  expect([changed.backgroundId, changed.frameId, ...changed.windows.map(({ materialId }) => materialId)]).toEqual([
    null,
    'kept',
    null,
    'kept',
  ])
})

test.each([
  [null, 'video', 0],
  [null, 'composition', 0],
  [null, 'image', -90],
  [-6, 'image', -6],
  [0, 'image', 0],
])('a window with the gain %s that shows a %s plays at %s dB', (gainDb, kind, expected) => {
  expect(compositionWindowGainDb({ gainDb }, kind)).toBe(expected)
})

const square = { width: 500, height: 500, sourceWidth: 1920, sourceHeight: 1080 }

test.each([
  [{}, [-194.44, 0, 888.89, 500]],
  [{ fit: 'stretch' as const }, [0, 0, 500, 500]],
  [{ scale: 200, panX: 10, panY: -10 }, [-588.89, -300, 1777.78, 1000]],
  [{ crop: { left: 50 } }, [-500, -31.25, 1000, 562.5]],
])('a window with %j draws its source at %j', (settings, expected) => {
  const { left = 0, top = 0, width = 0, height = 0 } = layoutCompositionWindow({ ...square, ...settings }) ?? {}
  expect([left, top, width, height].map((value) => Math.round(value * 100) / 100)).toEqual(expected)
})

test.each([{ crop: { left: 50, right: 50 } }, { width: 0 }, { sourceHeight: 0 }, { sourceWidth: NaN }])(
  'a window with %j draws nothing',
  (settings) => {
    expect(layoutCompositionWindow({ ...square, ...settings })).toBeNull()
  },
)

test('nested pictures are replaced by their own layers', () => {
  const layer = (id: string) => ({ id, presentation: { kind: id } })
  const nested = { id: 'nested', presentation: { kind: 'composition', layers: [layer('video'), layer('pdf')] } }
  const picture = { kind: 'composition', layers: [layer('image'), nested, layer('capture')] }
  expect(compositionPresentationLeaves(picture).map(({ presentation }) => presentation.kind)).toEqual([
    'image',
    'video',
    'pdf',
    'capture',
  ])
  expect(compositionPresentationLeaves({ kind: 'image' })).toEqual([])
})
