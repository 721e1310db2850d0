import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { normalizeOverlayDefinition, type OverlayDefinition } from '#contracts/overlay/overlay-definition.ts'

/** Puts a stored list of overlays back into their slots. The later of two for one slot wins, strays are left out. */
export function readStoredOverlaySlots(stored: unknown, slotCount: number): (OverlayDefinition | null)[] {
  const slots: (OverlayDefinition | null)[] = Array.from({ length: slotCount }, () => null)
  for (const overlay of Array.isArray(stored) ? (stored as unknown[]) : []) {
    const slot = toNumber(ownField(overlay, 'slot'))
    if (Number.isInteger(slot) && slot >= 1 && slot <= slotCount) slots[slot - 1] = normalizeOverlayDefinition(overlay, slot)
  }
  return slots
}
