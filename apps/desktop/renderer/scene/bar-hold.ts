/**
 * Keeps the bar under a stage where the operator has it: while he presses it, and until the newest place he chose has come.
 * What arrives late must neither move it under his pointer nor take steps of the wheel and the keys back.
 */
export function createBarHold(range: HTMLInputElement, onRelease: () => void, signal: AbortSignal) {
  const window = range.ownerDocument.defaultView ?? globalThis.window
  let isPressed = false
  let newest: Promise<unknown> | undefined

  range.addEventListener('pointerdown', () => void (isPressed = true), { signal })
  function release(): void {
    if (!isPressed) return
    // The bar tells its last value after the pointer has gone up.
    setTimeout(() => {
      isPressed = false
      if (!newest) onRelease()
    })
  }
  for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, release, { capture: true, signal })
  // Only the window's own: the press itself takes the focus from another element.
  window.addEventListener('blur', release, { signal })

  return {
    isHeld: (): boolean => isPressed || newest !== undefined,
    /** Takes what settles when the place has come, or can't. */
    async until(arrival: unknown): Promise<void> {
      const own = Promise.resolve(arrival)
      newest = own
      await own.catch(() => undefined)
      if (newest !== own) return
      newest = undefined
      if (!isPressed && !signal.aborted) onRelease()
    },
    /** Something newer was ordered than that place: the bar shows what comes of it. */
    letGo(): void {
      if (!newest) return
      newest = undefined
      if (!isPressed) onRelease()
    },
  }
}
