const CARD = '.media-item[data-material-id]'
const REMOVE = '[data-material-control="remove"]'

/**
 * What of a card takes the focus: what removes it stands last, for the keyboard as for the eye. The browser knows that order from
 * the styles, but forgets it as soon as the picture on the card changes.
 */
function stopsOf(card: HTMLElement): readonly HTMLElement[] {
  const controls = [...card.querySelectorAll<HTMLElement>('button, input, select')]
  const reachable = controls.filter((control) => !control.matches(':disabled') && control.offsetWidth > 0)
  return [
    card,
    ...reachable.filter((control) => !control.matches(REMOVE)),
    ...reachable.filter((control) => control.matches(REMOVE)),
  ]
}

/**
 * Leads the Tab key over the cards as they stand. Each kind of material has a list of its own in the page, and the browser
 * would go through one list after the other.
 */
export function bindCardFocus(tray: HTMLElement, cardsInPlace: () => readonly HTMLElement[], signal: AbortSignal): void {
  let comesByTab = false

  function next(from: HTMLElement, isBack: boolean): HTMLElement | undefined {
    const cards = cardsInPlace()
    const card = from.closest<HTMLElement>(CARD)
    const last = (one: HTMLElement | undefined) => one && stopsOf(one).at(-1)
    // From the tile that adds a material, which stands behind the last card.
    if (!card) return isBack ? last(cards.at(-1)) : undefined
    const stops = stopsOf(card)
    const stop = stops.indexOf(from)
    if (stop === -1) return undefined
    const place = cards.indexOf(card)
    if (isBack) return stops[stop - 1] ?? last(cards[place - 1])
    return (
      stops[stop + 1] ??
      cards[place + 1] ??
      [...tray.querySelectorAll<HTMLElement>(':scope > button')].find(({ offsetWidth }) => offsetWidth > 0)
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
