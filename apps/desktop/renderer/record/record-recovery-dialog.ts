import type { RecordingRecoveryItem } from '#contracts/record/recording-recovery.ts'
import { keepFocusInside } from '../toolkit/dialog-focus.ts'
import { element } from '../toolkit/element.ts'

const FORMATS = ['mp4', 'mkv'] as const

/** When it was recorded and how much there is of it, as far as that is known. */
function describe({ recordedAt, bytes }: RecordingRecoveryItem, language: string): string {
  const moment = new Date(recordedAt)
  const time = new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' })
  const size = new Intl.NumberFormat(language, { style: 'unit', unit: 'megabyte', maximumFractionDigits: 1 })
  return [
    ...(Number.isNaN(moment.getTime()) ? [] : [time.format(moment)]),
    ...(typeof bytes === 'number' ? [size.format(bytes / 1_000_000)] : []),
  ].join(' · ')
}

/** The dialog of broken off recordings, not shown yet. */
export function createRecordRecoveryDialog(document: Document) {
  const list = element(document, 'ul', { class: 'lined-list' })
  const status = element(document, 'p', { role: 'status' })
  const close = element(document, 'button', { type: 'button', autofocus: true })
  const dialog = element(
    document,
    'dialog',
    { class: 'studio-dialog record-recovery', 'aria-labelledby': 'recordRecoveryTitle' },
    element(document, 'h2', { id: 'recordRecoveryTitle' }, 'Восстановление записей'),
    list,
    status,
    element(document, 'div', { class: 'studio-dialog-actions' }, close),
  )
  close.addEventListener('click', () => dialog.close())
  keepFocusInside(dialog)

  function createRow(item: RecordingRecoveryItem, restore: (container: string) => unknown): HTMLLIElement {
    const format = element(
      document,
      'select',
      { 'aria-label': 'Формат файла' },
      ...FORMATS.map((value) => element(document, 'option', { value, selected: value === item.container }, value.toUpperCase())),
    )
    const button = element(document, 'button', { type: 'button' }, 'Восстановить запись')
    button.addEventListener('click', () => void restore(format.value))
    const name = element(document, 'strong', { translate: 'no', title: item.name }, item.name)
    const details = element(document, 'small', {}, describe(item, document.documentElement.lang || 'ru'))
    return element(document, 'li', {}, element(document, 'span', {}, name, details), format, button)
  }

  return Object.freeze({
    dialog,
    close,
    createRow,
    showRows: (rows: readonly HTMLLIElement[]) => list.replaceChildren(...rows),
    /** A name in it stays as it is in every language. */
    tell: (text: string, name?: string) =>
      status.replaceChildren(text, ...(name === undefined ? [] : [' ', element(document, 'span', { translate: 'no' }, name)])),
    setBusy(busy: boolean): void {
      for (const control of list.querySelectorAll<HTMLButtonElement | HTMLSelectElement>('button, select'))
        control.disabled = busy
      close.textContent = list.childElementCount > 0 ? 'Позже' : 'Закрыть'
    },
  })
}
