import { expect, test } from 'vitest'
import { codedError } from '../core/coded-error.ts'
import { assertOverlayCommand } from './overlay-command.ts'

const capture = { kind: 'capture', source: { materialId: '' } }
const captureRequired = codedError('OVERLAY_CAPTURE_SOURCE_REQUIRED', 'Нужно выбрать источник захвата для оверлея.')

test.each([
  [
    { type: 'overlay.slot.show.v1', slot: '4', more: 1 },
    { slot: 4, more: 1 },
  ],
  [{ type: 'overlay.slot.put.v1', slot: 2, overlay: { ...capture, source: { materialId: 'cam' } } }, {}],
  [{ type: 'overlay.slot.put.v1', slot: 2, overlay: { kind: 'image', x: 'left' } }, {}],
  [{ type: 'overlay.slot.preview.v1', slot: 2, patch: {} }, {}],
  [{ type: 'overlay.slot.preview.v1', slot: 2, patch: { x: 10, flipX: true, imageFit: 'fill' } }, {}],
  [{ type: 'overlay.slots.show.v1', slots: [8, 1] }, {}],
  [{ type: 'overlay.collection.replace.v1', slots: [] }, {}],
  [{ type: 'overlay.collection.replace.v1', slots: [{ slot: 2 }, { slot: 1 }] }, {}],
  [{ type: 'overlay.hide-all.v1' }, {}],
])('%j passes', (command, changes) => {
  const before = structuredClone(command)
  expect(assertOverlayCommand(command)).toStrictEqual({ ...command, ...changes })
  expect(command).toStrictEqual(before)
})

test.each([
  [null, 'OVERLAY_COMMAND_REQUIRED'],
  [[], 'OVERLAY_COMMAND_REQUIRED'],
  [{}, 'OVERLAY_COMMAND_UNSUPPORTED'],
  [{ type: 'constructor' }, 'OVERLAY_COMMAND_UNSUPPORTED'],
  [{ type: ['overlay.hide-all.v1'] }, 'OVERLAY_COMMAND_UNSUPPORTED'],
  [{ type: 'overlay.collection.replace.v1' }, 'OVERLAY_COLLECTION_INVALID'],
  [{ type: 'overlay.collection.replace.v1', slots: [{ slot: '1' }] }, 'OVERLAY_COLLECTION_INVALID'],
  [{ type: 'overlay.collection.replace.v1', slots: [{ slot: 1 }, { slot: 1, ...capture }] }, 'OVERLAY_COLLECTION_INVALID'],
  [{ type: 'overlay.collection.replace.v1', slots: Array(9) }, 'OVERLAY_COLLECTION_INVALID'],
  [{ type: 'overlay.collection.replace.v1', slots: [{ slot: 1, ...capture }] }, captureRequired],
  [{ type: 'overlay.slots.show.v1', slots: [] }, 'OVERLAY_GROUP_SLOTS_INVALID'],
  [{ type: 'overlay.slots.show.v1', slots: [1, 1] }, 'OVERLAY_GROUP_SLOTS_INVALID'],
  [{ type: 'overlay.slots.show.v1', slots: Array(2) }, 'OVERLAY_GROUP_SLOTS_INVALID'],
  [{ type: 'overlay.slot.show.v1', slot: 0 }, 'OVERLAY_SLOT_INVALID'],
  [{ type: 'overlay.slot.show.v1', slot: 9 }, 'OVERLAY_SLOT_INVALID'],
  [{ type: 'overlay.slot.show.v1', slot: 2.5 }, 'OVERLAY_SLOT_INVALID'],
  [{ type: 'overlay.slot.put.v1', overlay: capture }, 'OVERLAY_SLOT_INVALID'],
  [{ type: 'overlay.slot.put.v1', slot: 1, overlay: capture }, captureRequired],
  [{ type: 'overlay.slot.preview.v1', slot: 1 }, 'OVERLAY_PREVIEW_PATCH_INVALID'],
  [{ type: 'overlay.slot.preview.v1', slot: 1, patch: [] }, 'OVERLAY_PREVIEW_PATCH_INVALID'],
  [{ type: 'overlay.slot.preview.v1', slot: 1, patch: { x: '10' } }, 'OVERLAY_PREVIEW_PATCH_INVALID'],
  [{ type: 'overlay.slot.preview.v1', slot: 1, patch: { text: 'a' } }, 'OVERLAY_PREVIEW_PATCH_INVALID'],
  [{ type: 'overlay.slot.preview.v1', slot: 1, patch: { toString: 1 } }, 'OVERLAY_PREVIEW_PATCH_INVALID'],
])('%j is refused', (command, refusal) => {
  expect(() => assertOverlayCommand(command)).toThrow(typeof refusal === 'string' ? new Error(refusal) : refusal)
})
