import { expect, test } from 'vitest'
import { readStoredOverlaySlots } from './stored-overlay-slots.ts'

test('stored overlays return to their slots, strays are left out', () => {
  const stored = [{ slot: 2, text: 'old' }, { slot: '2', text: 'new' }, { slot: 6 }, { slot: 1.5 }, { text: 'nowhere' }, null]
  expect(readStoredOverlaySlots(stored, 4).map((overlay) => overlay && overlay.text)).toEqual([null, 'new', null, null])
  expect(readStoredOverlaySlots('damaged', 4)).toEqual([null, null, null, null])
})
