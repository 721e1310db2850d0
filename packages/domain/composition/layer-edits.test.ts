import { expect, test } from 'vitest'
import { normalizeComposition } from '#contracts/composition/composition.ts'
import {
  addWindow,
  changeLayer,
  copyCompositionLayerSettings,
  createCompositionWindowDraft,
  editableLayers,
  pasteCompositionLayerSettings,
  reorderCompositionLayers,
} from './layer-edits.ts'

const composition = normalizeComposition({ backgroundId: 'studio', windows: [{ id: 'a', x: 4, y: 8, width: 44, height: 40 }] })
const layer = (from: typeof composition, id: string) => editableLayers(from).find((one) => one.id === id)

test('new windows cover the others least, then lie like fanned cards, always on top', () => {
  let filled = composition
  for (let count = 2; count <= 9; count++) filled = addWindow(filled, createCompositionWindowDraft(`${count}`, filled.windows))
  const places = filled.windows.map(({ x, y }) => [x, y])
  expect(places.slice(0, 5)).toEqual([
    [4, 8],
    [52, 8],
    [4, 52],
    [52, 52],
    [24, 28],
  ])
  expect(places[8]).toEqual([44, 8])
  expect(normalizeComposition(filled).layerOrder?.slice(0, 3)).toEqual(['background', 'window:a', 'window:2'])
  expect(editableLayers(filled).at(-1)?.id).toBe('window:9')
})

test('an edit of a background is stored as one, complete and without touching what was there', () => {
  const changed = changeLayer(composition, 'background', { layout: { x: 10 }, gainDb: -6, loop: true })
  expect(layer(changed, 'background')).toMatchObject({ gainDb: -6, loop: true, layout: { x: 10, width: 100, scale: 100 } })
  expect(normalizeComposition(changed)).toEqual(changed)
  expect(composition.backgroundLayout).toBeUndefined()
})

test('copied settings take the level along only when asked', () => {
  const copied = copyCompositionLayerSettings({ x: 20, width: 30, crop: { top: 5, right: 0, bottom: 0, left: 0 } }, -12)
  const quiet = pasteCompositionLayerSettings(composition, 'window:a', copied, false)
  expect(layer(quiet, 'window:a')).toMatchObject({
    gainDb: null,
    layout: { x: 20, y: 0, width: 30, height: 100, crop: { top: 5 } },
  })
  expect(layer(pasteCompositionLayerSettings(composition, 'window:a', copied, true), 'window:a')?.gainDb).toBe(-12)
})

test.each([
  ['a', 'c', true, ['b', 'c', 'a']],
  ['c', 'a', false, ['c', 'a', 'b']],
  ['a', 'b', false, null],
  ['a', 'a', true, null],
  ['a', 'gone', true, null],
] as const)('"%s" moved to "%s" (after: %s)', (moved, target, after, expected) => {
  const order = ['a', 'b', 'c']
  const next = reorderCompositionLayers(order, moved, target, after)
  if (expected) expect(next).toEqual(expected)
  else expect(next).toBe(order)
})
