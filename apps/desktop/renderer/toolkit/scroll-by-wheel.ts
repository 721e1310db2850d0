const LINE = 18

/** Scrolls a list by either wheel of a mouse. Only where the list really moves does nobody else hear of it. */
export function scrollByWheel(list: HTMLElement, signal: AbortSignal): void {
  list.addEventListener(
    'wheel',
    (event) => {
      const { deltaX, deltaY, deltaMode, ctrlKey } = event
      if (ctrlKey || list.scrollHeight <= list.clientHeight) return
      const unit = [1, LINE, list.clientHeight][deltaMode] ?? 1
      const before = list.scrollTop
      list.scrollTop += (Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY) * unit
      if (list.scrollTop !== before) event.preventDefault()
    },
    { signal, passive: false },
  )
}
