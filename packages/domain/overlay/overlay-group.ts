import { codedError } from '#contracts/core/coded-error.ts'
import type { OverlayDefinition } from '#contracts/overlay/overlay-definition.ts'

/** The overlays of some slots in the order given, refused when they can't all be shown together. */
export function overlayGroupLayers<Layer extends OverlayDefinition>(
  slots: readonly (Layer | null)[],
  group: readonly number[],
): Layer[] {
  const layers = group.map((slot) => {
    const layer = slots[slot - 1]
    if (layer) return layer
    throw codedError('OVERLAY_GROUP_SLOT_MISSING', 'В группе есть пустой слот. Назначьте оверлей или уберите слот из группы.')
  })
  const exclusive = layers.flatMap(({ kind, exclusiveGroup }) => (kind === 'video' && exclusiveGroup ? [exclusiveGroup] : []))
  if (new Set(exclusive).size < exclusive.length)
    throw codedError('OVERLAY_GROUP_EXCLUSIVE_CONFLICT', 'В группе выбраны видеооверлеи, которые настроены на показ по одному.')
  return layers
}
