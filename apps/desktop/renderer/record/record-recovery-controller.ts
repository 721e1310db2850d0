import { fileNameOf } from '#contracts/material/file-names.ts'
import type { RecordingRecoveryItem, RecordingRecoveryRequest } from '#contracts/record/recording-recovery.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { createRecordRecoveryDialog } from './record-recovery-dialog.ts'

export interface RecordRecoveryControllerOptions {
  readonly document: Document
  readonly recovery: {
    list<Answer = readonly RecordingRecoveryItem[]>(): Promise<Answer>
    restore<Answer = { readonly path: string }>(request: Required<RecordingRecoveryRequest>): Promise<Answer>
  }
  readonly onError?: (error: unknown) => void
}

const NOT_LISTED = 'Не удалось проверить незавершённые записи.'
const NOT_RESTORED = 'Не удалось восстановить запись. Исходный файл сохранён.'

/** Offers the operator the recordings that were broken off. By itself it only appears when there are some. */
export function createRecordRecoveryController({
  document,
  recovery,
  onError = (error) => console.error('[LYR2 RECORD RECOVERY]', error),
}: RecordRecoveryControllerOptions) {
  const view = createRecordRecoveryDialog(document)
  const { dialog } = view
  const ending = new AbortController()
  const { signal } = ending
  let listing: Promise<void> | undefined
  let isRestoring = false
  /** The operator wants to see the answer, whatever it is. */
  let isExplicit = false
  document.body.append(dialog)

  /** Two modal dialogs at once would hide one another. */
  function show(): void {
    if (signal.aborted || dialog.open) return
    const other = document.querySelector<HTMLDialogElement>('dialog:modal')
    if (other) other.addEventListener('close', show, { once: true, signal })
    else dialog.showModal()
  }

  async function restore(item: RecordingRecoveryItem, container: string, row: HTMLLIElement): Promise<void> {
    if (isRestoring || signal.aborted) return
    isRestoring = true
    view.setBusy(true)
    view.tell('Восстанавливаем запись…')
    try {
      const { path } = await recovery.restore({ id: item.id, container })
      if (signal.aborted) return
      row.remove()
      view.tell('Запись восстановлена.', fileNameOf(path))
      if (dialog.open) view.close.focus()
    } catch (error) {
      onError(error)
      view.tell(userFacingError(error, NOT_RESTORED))
    } finally {
      isRestoring = false
      view.setBusy(false)
    }
  }

  function createRow(item: RecordingRecoveryItem): HTMLLIElement {
    const row = view.createRow(item, (container) => restore(item, container, row))
    return row
  }

  async function list(): Promise<void> {
    try {
      const items = await recovery.list()
      if (signal.aborted || (items.length === 0 && !isExplicit)) return
      view.showRows(items.map(createRow))
      view.tell(items.length > 0 ? '' : 'Незавершённых записей нет.')
    } catch (error) {
      onError(error)
      if (signal.aborted || !isExplicit) return
      view.showRows([])
      view.tell(userFacingError(error, NOT_LISTED))
    }
    view.setBusy(false)
    show()
  }

  return Object.freeze({
    /** `automatic`: nobody has asked for it. */
    async open({ automatic = false }: { readonly automatic?: boolean } = {}): Promise<void> {
      if (signal.aborted || dialog.open) return listing
      if (isRestoring) return show()
      if (!automatic) isExplicit = true
      listing ??= list().finally(() => {
        listing = undefined
        isExplicit = false
      })
      return listing
    },
    dispose(): void {
      ending.abort()
      dialog.remove()
    },
  })
}

export type RecordRecoveryController = ReturnType<typeof createRecordRecoveryController>
