const REACHABLE =
  ':is(button, input, select, textarea, summary):not(:disabled, [hidden], details:not([open]) > :not(summary), details:not([open]) > :not(summary) *)'

/** The focus goes round inside the dialog. Left to the browser, it would leave the page at each end. */
export function keepFocusInside(dialog: HTMLDialogElement): void {
  dialog.addEventListener('keydown', (event) => {
    if (event.key !== 'Tab') return
    event.preventDefault()
    const controls = [...dialog.querySelectorAll<HTMLElement>(REACHABLE)]
    const present = controls.findIndex((control) => control === dialog.ownerDocument.activeElement)
    const step = event.shiftKey ? -1 : 1
    const from = present === -1 && event.shiftKey ? 0 : present
    controls[(from + step + controls.length) % controls.length]?.focus()
  })
}
