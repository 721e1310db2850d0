import {
  describeMaterialImportFailure,
  failedFileName,
  type MaterialImportFailure,
} from '../material/describe-material-import-failure.ts'
import { element } from '../toolkit/element.ts'
import { noticePlace } from '../toolkit/trouble-notice.ts'

const SHOWN_FOR = 12_000

/**
 * Says that a material could not be added and why. A newer failure takes the place of the one before, which is still counted:
 * with the file named when it failed for the same reason, apart from it when not.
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
  /** How many failed for each reason since the notice appeared: a drop may hold many bad files. */
  const failures = new Map<string, number>()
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
      const alike = failures.get(words.reason) ?? 0
      const apart = [...failures.values()].reduce((sum, count) => sum + count, 0) - alike
      // Two texts: together they would have no translation.
      files.replaceChildren(failedFileName(failure), alike > 0 ? ` и ещё ${alike}` : '')
      others.textContent = apart > 0 ? `По другим причинам не добавлено: ${apart}` : ''
      failures.set(words.reason, alike + 1)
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
