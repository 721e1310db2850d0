const CARD = '.media-item[data-material-id]'
/** Stands last on every card, for the keyboard as for the eye. */
const REMOVE = '[data-material-control="remove"]'

/**
 * Leads the Tab key from card to card as they stand. Each kind of material has a list of its own in the page, and the browser
 * would go through one list after the other.
 */
export function bindCardFocus(tray: HTMLElement, cardsInPlace: () => readonly HTMLElement[], signal: AbortSignal): void {
  let comesByTab = false

  function next(from: HTMLElement, isBack: boolean): HTMLElement | null | undefined {
    const cards = cardsInPlace()
    const card = from.closest<HTMLElement>(CARD)
    // From the tile that adds a material, which stands behind the last card.
    if (!card) return isBack ? cards.at(-1)?.querySelector<HTMLElement>(REMOVE) : undefined
    const index = cards.indexOf(card)
    if (isBack) return from === card ? cards[index - 1]?.querySelector<HTMLElement>(REMOVE) : undefined
    if (!from.matches(REMOVE)) return undefined
    return (
      cards[index + 1] ?? [...tray.querySelectorAll<HTMLElement>(':scope > button')].find(({ offsetWidth }) => offsetWidth > 0)
    )
  }

  tray.addEventListener(
    'keydown',
    (event) => {
      const { target, key, shiftKey } = event
      if (key !== 'Tab' || event.ctrlKey || event.altKey || !(target instanceof HTMLElement)) return
      const stop = next(target, shiftKey)
      if (stop) {
        event.preventDefault()
        stop.focus()
      } else if (shiftKey && target === cardsInPlace()[0]) {
        // The way out begins before the whole tray.
        tray.tabIndex = -1
        tray.focus({ preventScroll: true })
        setTimeout(() => tray.removeAttribute('tabindex'))
      }
    },
    { signal },
  )
  tray.ownerDocument.addEventListener('keydown', ({ key, shiftKey }) => void (comesByTab = key === 'Tab' && !shiftKey), {
    capture: true,
    signal,
  })
  tray.addEventListener(
    'focusin',
    ({ target, relatedTarget }) => {
      const isInside = relatedTarget instanceof Node && tray.contains(relatedTarget)
      if (comesByTab && !isInside && target instanceof Element && target.matches(CARD)) cardsInPlace()[0]?.focus()
    },
    { signal },
  )
}
