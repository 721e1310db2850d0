import type { MessageTask } from '#platform/dialogs/dialog-link.ts'
import { main } from './ask-main.ts'
import { find } from './find-element.ts'

/** A question with a few buttons. */
export function showMessage({ message, detail, buttons, defaultIndex, cancelIndex }: MessageTask): void {
  const box = find('message', HTMLElement)
  find('message-text', HTMLElement).textContent = message
  find('message-detail', HTMLElement).textContent = detail
  const shown = buttons.map(({ label, kind }, index) => {
    const button = document.createElement('button')
    button.textContent = label
    if (kind !== 'plain') button.classList.add(kind === 'main' ? 'main-button' : 'danger')
    button.addEventListener('click', () => main.finish(index))
    return button
  })
  find('message-buttons', HTMLElement).append(...shown)
  box.hidden = false
  shown[defaultIndex]?.focus()
  window.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') main.finish(cancelIndex)
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key] ?? 0
    if (step !== 0) shown[shown.findIndex((button) => button === document.activeElement) + step]?.focus()
  })
  void document.fonts.ready.then(() => {
    // The window may still be a speck.
    box.style.width = `${main.width}px`
    main.fit(box.getBoundingClientRect().height)
    box.style.width = ''
  })
}
