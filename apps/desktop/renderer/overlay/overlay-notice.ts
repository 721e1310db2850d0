import { element } from '../toolkit/element.ts'

const SHOWN_FOR = 12_000

/** Says why an overlay is not where the operator wanted it. He may have pressed a button far from the editor. */
export function createOverlayNotice(document: Document) {
  const reason = element(document, 'p')
  const title = 'Закрыть сообщение'
  const close = element(document, 'button', { type: 'button', class: 'icon-button', title, 'aria-label': title }, '×')
  const notice = element(
    document,
    'div',
    // The mark keeps the native picture from covering it.
    { class: 'notice', role: 'alert', 'data-native-occlusion': true, hidden: true },
    element(document, 'span', { class: 'is-error' }),
    element(document, 'strong', {}, 'Оверлей'),
    reason,
    close,
  )
  let timer: ReturnType<typeof setTimeout> | undefined

  function hide(): void {
    clearTimeout(timer)
    notice.hidden = true
  }
  close.addEventListener('click', hide)

  return {
    show(message: string): void {
      if (!notice.isConnected) document.body.append(notice)
      reason.textContent = message
      notice.hidden = false
      clearTimeout(timer)
      timer = setTimeout(hide, SHOWN_FOR)
    },
    dispose(): void {
      clearTimeout(timer)
      notice.remove()
    },
  }
}
