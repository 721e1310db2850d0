import { MOST_NAMES } from '#domain/project/missing-files-text.ts'
import {
  describeMaterialImportFailure,
  failedFileName,
  type MaterialImportFailure,
} from '../material/describe-material-import-failure.ts'
import { element } from '../toolkit/element.ts'
import { noticePlace } from '../toolkit/trouble-notice.ts'

const SHOWN_FOR = 12_000

/**
 * Says that a material could not be added and why. A newer failure takes the place of the one before, which is still told:
 * by name when it failed for the same reason, else by number.
 */
export function createMaterialImportNotice(document: Document) {
  const heading = element(document, 'strong')
  const reason = element(document, 'p')
  const files = element(document, 'p')
  const others = element(document, 'p')
  const close = element(
    document,
    'button',
    { type: 'button', class: 'icon-button', title: 'Закрыть сообщение', 'aria-label': 'Закрыть сообщение' },
    '×',
  )
  const notice = element(
    document,
    'div',
    // The mark keeps the native picture from covering it.
    { class: 'notice', role: 'alert', 'data-material-import-notice': true, 'data-native-occlusion': true, hidden: true },
    element(document, 'span', { class: 'is-error' }),
    heading,
    reason,
    files,
    others,
    close,
  )
  /** The files that failed for each reason since the notice appeared: a drop may hold many bad ones. */
  const failures = new Map<string, readonly string[]>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function hide(): void {
    clearTimeout(timer)
    notice.hidden = true
    failures.clear()
  }
  close.addEventListener('click', hide)

  return {
    show(failure: MaterialImportFailure): void {
      const words = describeMaterialImportFailure(failure)
      if (!notice.isConnected) noticePlace(document).append(notice)
      heading.textContent = words.heading
      reason.textContent = words.reason
      const alike = [...(failures.get(words.reason) ?? []), failedFileName(failure)]
      failures.set(words.reason, alike)
      const apart = [...failures.values()].flat().length - alike.length
      const unnamed = alike.length - MOST_NAMES
      // Two texts: together they would have no translation.
      files.replaceChildren(alike.slice(-MOST_NAMES).join(', '), unnamed > 0 ? ` и ещё ${unnamed}` : '')
      others.textContent = apart > 0 ? `По другим причинам не добавлено: ${apart}` : ''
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
