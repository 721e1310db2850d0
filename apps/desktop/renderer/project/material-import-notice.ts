import {
  describeMaterialImportFailure,
  failedFileName,
  type MaterialImportFailure,
} from '../material/describe-material-import-failure.ts'
import { element } from '../toolkit/element.ts'

const SHOWN_FOR = 12_000

/** Says that a material could not be added and why. A newer failure takes the place of the one before, which is still counted. */
export function createMaterialImportNotice(document: Document) {
  const heading = element(document, 'strong')
  const reason = element(document, 'p')
  const files = element(document, 'p')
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
    close,
  )
  /** Failures since the notice appeared: a drop may hold many bad files. */
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function hide(): void {
    clearTimeout(timer)
    notice.hidden = true
    failures = 0
  }
  close.addEventListener('click', hide)

  return {
    show(failure: MaterialImportFailure): void {
      const words = describeMaterialImportFailure(failure)
      if (!notice.isConnected) document.body.append(notice)
      heading.textContent = words.heading
      reason.textContent = words.reason
      files.textContent = [failedFileName(failure), failures > 0 ? `и ещё ${failures}` : ''].join(' ').trim()
      failures += 1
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
