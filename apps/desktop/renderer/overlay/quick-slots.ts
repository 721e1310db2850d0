import { setControlActive, setControlTitle } from '../toolkit/element.ts'
import { passKeysOnClick } from '../toolkit/pass-keys-on-click.ts'
import type { OverlayStore } from './overlay-editor-model.ts'
import { slotSwitchTitle } from './overlay-names.ts'

const MISSING = 'Источник оверлея отсутствует в этом проекте'

/** The buttons 1 to 8 beside TAKE: one press shows or hides an overlay. */
export function bindQuickSlots(document: Document, store: Pick<OverlayStore, 'subscribe' | 'toggle'>): () => void {
  const buttons = [...document.querySelectorAll<HTMLButtonElement>('[data-overlay-quick-slot]')]
  const clicks = new AbortController()
  for (const button of buttons) {
    button.addEventListener('click', () => store.toggle(Number(button.dataset['overlayQuickSlot'])), { signal: clicks.signal })
    passKeysOnClick(button)
  }

  const unsubscribe = store.subscribe(({ slots }) => {
    for (const button of buttons) {
      const slot = Number(button.dataset['overlayQuickSlot'])
      const overlay = slots[slot - 1] ?? null
      // What is on air can always be taken off it.
      button.disabled = overlay?.sourceAvailable === false && !overlay.visible
      button.classList.toggle('occupied', overlay !== null)
      setControlActive(button, overlay?.visible ?? false)
      setControlTitle(button, button.disabled ? MISSING : slotSwitchTitle(slot, overlay))
    }
  })
  return () => {
    clicks.abort()
    unsubscribe()
  }
}
