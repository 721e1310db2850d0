import { element } from './element.ts'

export interface TroubleNoticeOptions {
  readonly document: Document
  /** What it is about. */
  readonly title: string
  /** Without it the notice stays until somebody closes it. */
  readonly shownForMs?: number
}

/** Tells the operator what went wrong, wherever he works at the moment. */
export function createTroubleNotice({ document, title, shownForMs }: TroubleNoticeOptions) {
  const closing = 'Закрыть сообщение'
  const close = element(document, 'button', { type: 'button', class: 'icon-button', title: closing, 'aria-label': closing }, '×')
  const notice = element(
    document,
    'div',
    // The mark keeps the native picture from covering it.
    { class: 'notice', role: 'alert', 'data-native-occlusion': true, hidden: true },
    element(document, 'span', { class: 'is-error' }),
    element(document, 'strong', {}, title),
    close,
  )
  let timer: ReturnType<typeof setTimeout> | undefined

  function hide(): void {
    clearTimeout(timer)
    notice.hidden = true
  }
  close.addEventListener('click', hide)

  return {
    /** Each message is a line of its own. */
    show(...messages: readonly string[]): void {
      if (!notice.isConnected) document.body.append(notice)
      for (const line of notice.querySelectorAll('p')) line.remove()
      close.before(...messages.map((message) => element(document, 'p', {}, message)))
      notice.hidden = false
      clearTimeout(timer)
      if (shownForMs !== undefined) timer = setTimeout(hide, shownForMs)
    },
    hide,
    dispose(): void {
      clearTimeout(timer)
      notice.remove()
    },
  }
}
