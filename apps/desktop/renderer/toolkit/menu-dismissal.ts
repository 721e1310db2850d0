export interface MenuDismissalOptions {
  readonly menu: HTMLElement
  /** What opens the menu: a press on it is not one outside. */
  readonly opener?: HTMLElement
  readonly close: () => void
  readonly signal: AbortSignal
}

/** Closes a menu of the page's own markup when something else is pressed, and with Escape, which nobody else hears of then. */
export function bindMenuDismissal({ menu, opener, close, signal }: MenuDismissalOptions): void {
  const { ownerDocument: document } = menu
  const isInside = (target: EventTarget | null) =>
    target instanceof Node && (menu.contains(target) || opener?.contains(target) === true)
  document.addEventListener(
    'pointerdown',
    ({ target }) => {
      if (!menu.hidden && !isInside(target)) close()
    },
    { signal, capture: true },
  )
  document.addEventListener(
    'keydown',
    (event) => {
      // In a field of the menu it only drops what is being typed.
      const isTyping = event.target instanceof HTMLInputElement && menu.contains(event.target)
      if (menu.hidden || isTyping || event.key !== 'Escape') return
      event.preventDefault()
      event.stopImmediatePropagation()
      close()
    },
    { signal, capture: true },
  )
}
