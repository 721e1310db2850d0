import { keepFocusInside } from './dialog-focus.ts'
import { element } from './element.ts'

export interface StudioDialogRequest {
  readonly title?: string
  /** An element can go on telling. */
  readonly text?: string | HTMLElement
  readonly acceptLabel?: string
  readonly cancelLabel?: string
  /** What is accepted destroys something. */
  readonly danger?: boolean
  /** Nothing is asked: there is only the accept button. */
  readonly notice?: boolean
  readonly discardLabel?: string
  /** Given, also as an empty text, the operator can name a file. */
  readonly filename?: string
  /** A button that leads to choosing the file's place. */
  readonly finderLabel?: string
  /** Takes the dialog back: it ends with "no". */
  readonly signal?: AbortSignal
}

export type StudioDialogResult = boolean | 'discard' | { readonly action: 'save' | 'finder'; readonly name?: string }

interface WaitingDialog {
  readonly request: StudioDialogRequest
  readonly resolve: (result: StudioDialogResult) => void
}

interface DialogOwner {
  readonly queue: WaitingDialog[]
  end: ((result: StudioDialogResult) => void) | null
  closed: boolean
}

const LONGEST_FILENAME = 180

const owners = new WeakMap<Document, DialogOwner>()
let lastNumber = 0

function ownerOf(document: Document): DialogOwner {
  const owner = owners.get(document) ?? { queue: [], end: null, closed: false }
  owners.set(document, owner)
  return owner
}

/** Asks or tells the operator something. One dialog shows at a time, later ones wait; every way out gives a result. */
export function showStudioDialog(document: Document, request: StudioDialogRequest): Promise<StudioDialogResult> {
  const owner = ownerOf(document)
  if (owner.closed) return Promise.resolve(false)
  return new Promise((resolve) => {
    owner.queue.push({ request, resolve })
    showNext(document, owner)
  })
}

export function confirmStudioAction(
  document: Document,
  text: string,
  options: StudioDialogRequest = {},
): Promise<StudioDialogResult> {
  return showStudioDialog(document, { text, ...options })
}

/** The page closes: every question, shown or waiting, ends with "no", and none is asked any more. */
export function cancelStudioDialogs(document: Document): void {
  const owner = ownerOf(document)
  owner.closed = true
  for (const { resolve } of owner.queue.splice(0)) resolve(false)
  owner.end?.(false)
}

function showNext(document: Document, owner: DialogOwner): void {
  if (owner.end || owner.closed) return
  const next = owner.queue.shift()
  if (!next) return
  const { signal } = next.request
  if (signal?.aborted) {
    next.resolve(false)
    return showNext(document, owner)
  }
  const before = document.activeElement
  const { dialog, first, read } = buildDialog(document, next.request, end)

  function end(result: StudioDialogResult): void {
    if (owner.end !== end) return
    owner.end = null
    dialog.close()
    dialog.remove()
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
    next?.resolve(result === true ? read() : result)
    showNext(document, owner)
  }

  owner.end = end
  signal?.addEventListener('abort', () => end(false), { once: true })
  document.body.append(dialog)
  dialog.showModal()
  first.focus()
}

function buildDialog(document: Document, request: StudioDialogRequest, end: (result: StudioDialogResult) => void) {
  const { title = 'Подтверждение', text = '', acceptLabel = 'Продолжить', cancelLabel = 'Отмена' } = request
  const { danger = false, notice = false, discardLabel = '', filename, finderLabel = '' } = request
  const id = `studio-dialog-${(lastNumber += 1)}`

  const button = (label: string, classes: string, result: () => StudioDialogResult) => {
    const created = element(document, 'button', { type: 'button', class: `app-confirm-btn ${classes}`.trim() }, label)
    created.addEventListener('click', () => end(result()))
    return created
  }
  const field =
    filename === undefined ? null : element(document, 'input', { type: 'text', maxlength: LONGEST_FILENAME, value: filename })
  const name = () => field?.value.trim()

  const close = element(
    document,
    'button',
    { type: 'button', class: 'app-confirm-close icon-button', 'aria-label': 'Закрыть' },
    '×',
  )
  close.addEventListener('click', () => end(false))
  const cancel = button(cancelLabel, 'app-confirm-cancel', () => false)
  cancel.hidden = notice
  const accept = button(acceptLabel, danger ? 'app-confirm-ok danger' : 'app-confirm-ok', () => true)

  const dialog = element(
    document,
    'dialog',
    {
      class: field ? 'app-confirm app-confirm-project-close' : 'app-confirm',
      role: notice ? 'dialog' : 'alertdialog',
      'aria-modal': 'true',
      'aria-labelledby': `${id}-title`,
      'aria-describedby': `${id}-text`,
    },
    element(
      document,
      'div',
      { class: 'app-confirm-card' },
      element(document, 'header', { class: 'app-confirm-header' }, element(document, 'h2', { id: `${id}-title` }, title), close),
      element(document, 'p', { id: `${id}-text`, class: 'app-confirm-text' }, text),
      field && element(document, 'label', { class: 'app-confirm-filename' }, 'Имя файла', field),
      element(
        document,
        'div',
        { class: 'app-confirm-actions' },
        cancel,
        discardLabel ? button(discardLabel, 'app-confirm-discard', () => 'discard') : null,
        finderLabel ? button(finderLabel, '', () => ({ action: 'finder', ...(field && { name: name() }) })) : null,
        accept,
      ),
    ),
  )

  const checkName = () => {
    accept.disabled = field !== null && name() === ''
  }
  field?.addEventListener('input', checkName)
  field?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    // Or the same key would also press what has the focus once the dialog is gone: perhaps TAKE.
    event.preventDefault()
    accept.click()
  })
  checkName()
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault()
    end(false)
  })
  keepFocusInside(dialog)

  const read = (): StudioDialogResult => (field ? { action: 'save', name: name() } : true)
  return { dialog, first: notice ? accept : cancel, read }
}
