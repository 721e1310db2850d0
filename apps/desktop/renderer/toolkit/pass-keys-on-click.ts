/** Whoever takes or goes on air by mouse wants to turn pages next: no key may press the button once more. */
export function passKeysOnClick(button: HTMLElement, panel?: HTMLElement): void {
  button.addEventListener('click', ({ detail }) => {
    if (detail === 0) return
    if (panel) panel.focus({ preventScroll: true })
    else button.blur()
  })
}
