import { element } from './element.ts'

export interface TroubleNoticeOptions {
  readonly document: Document
  /** What it is about. */
  readonly title: string
  /** Without it the notice stays until somebody closes it. */
  readonly shownForMs?: number
  /** Good news come without the sign of trouble. */
  readonly isGood?: boolean
}

/** Where notices stand, the newest lowest: none covers another. */
export function noticePlace(document: Document): Element {
  const present = document.querySelector('.notices')
  if (present) return present
  const place = element(document, 'div', { class: 'notices' })
  document.body.append(place)
  return place
}

/** Tells the operator what went wrong, or what he waits for, wherever he works at the moment. */
export function createTroubleNotice({ document, title, shownForMs, isGood = false }: TroubleNoticeOptions) {
  const closing = 'Закрыть сообщение'
  const close = element(document, 'button', { type: 'button', class: 'icon-button', title: closing, 'aria-label': closing }, '×')
  const notice = element(
    document,
    'div',
    // The mark keeps the native picture from covering it.
    { class: 'notice', role: isGood ? 'status' : 'alert', 'data-native-occlusion': true, hidden: true },
    element(document, 'span', { class: isGood ? null : 'is-error' }),
    element(document, 'strong', {}, title),
    close,
  )
  let timer: ReturnType<typeof setTimeout> | undefined
  let shown: readonly string[] = []

  function hide(): void {
    clearTimeout(timer)
    notice.hidden = true
    shown = []
  }
  close.addEventListener('click', hide)

  function show(...messages: readonly string[]): void {
    shown = messages
    if (!notice.isConnected) noticePlace(document).append(notice)
    for (const line of notice.querySelectorAll('p')) line.remove()
    close.before(...messages.map((message) => element(document, 'p', {}, message)))
    notice.hidden = false
    clearTimeout(timer)
    if (shownForMs !== undefined) timer = setTimeout(hide, shownForMs)
  }

  return {
    /** Each message is a line of its own. */
    show,
    /** Leaves what still stands there. */
    add: (message: string) => show(...new Set([...shown, message])),
    hide,
    dispose(): void {
      clearTimeout(timer)
      notice.remove()
    },
  }
}
