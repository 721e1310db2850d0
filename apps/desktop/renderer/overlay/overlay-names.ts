import { isVisualOverlay } from '#contracts/overlay/overlay-definition.ts'
import { isStudioMadeOverlayName } from '../../localization/studio-made-name.ts'
import type { OverlayEditorSlot } from './overlay-editor-model.ts'

/** What the operator knows an overlay by. Titles that he never named are told apart by the first line that they say. */
export function givenOverlayName(overlay: OverlayEditorSlot): string {
  if (!isStudioMadeOverlayName(overlay.name)) return overlay.name
  return isVisualOverlay(overlay) ? '' : (overlay.text.trim().split('\n', 1)[0] ?? '')
}

/** Of a button that shows or hides an overlay by its number alone. */
export function slotSwitchTitle(slot: number, overlay: OverlayEditorSlot | null): string {
  if (!overlay) return `Слот ${slot} свободен`
  const name = givenOverlayName(overlay)
  const label = `${overlay.visible ? 'Скрыть' : 'Показать'} оверлей ${slot}`
  return name ? `${label} · ${name}` : label
}
