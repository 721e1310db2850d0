/** Milliseconds after which a field that was in use is looked at again. */
const LOOK_AGAIN_MS = 100

/**
 * Draws a pane anew as soon as the operator has his hands off it: a button that is pressed has to stay until it is let go, and a
 * field that is left until the next one has the focus.
 */
export function createPatientDrawing(pane: HTMLElement, draw: () => void, signal: AbortSignal) {
  let waiting: ReturnType<typeof setTimeout> | undefined
  let isPressed = false
  /** The field with text that is not stored yet. */
  let typedInto: EventTarget | null = null

  function now(): void {
    clearTimeout(waiting)
    waiting = undefined
    draw()
  }

  function whenFree(): void {
    if (isPressed) return
    clearTimeout(waiting)
    // The text would never be stored, and an open list would close.
    const isInUse = typedInto === pane.ownerDocument.activeElement || pane.querySelector('select:open')
    if (isInUse) waiting = setTimeout(whenFree, LOOK_AGAIN_MS)
    else now()
  }

  function letGo(): void {
    // The click itself comes after the pointer has gone up.
    setTimeout(() => {
      isPressed = false
      if (waiting !== undefined) whenFree()
    })
  }

  // Of a pointer that is let go over an open list nobody else hears.
  const press = ({ target }: Event) => (isPressed = !(target instanceof HTMLSelectElement))
  pane.addEventListener('pointerdown', press, { capture: true })
  pane.addEventListener('input', ({ target }) => (typedInto = target))
  pane.addEventListener('change', () => (typedInto = null), { capture: true })
  for (const name of ['pointerup', 'pointercancel']) window.addEventListener(name, letGo, { capture: true, signal })
  // Only the window's own: the press itself takes the focus from a field.
  window.addEventListener('blur', letGo, { signal })

  return Object.freeze({
    ask: () => void (waiting ??= setTimeout(whenFree)),
    now,
    isWaiting: () => waiting !== undefined,
    /** What is being typed belongs to nothing any more. */
    forgetTyped: () => void (typedInto = null),
  })
}
