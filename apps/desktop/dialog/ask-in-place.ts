import { find } from './find-element.ts'

export interface SmallQuestion {
  readonly title: string
  readonly detail?: string
  /** Asks for a name too and offers this one. */
  readonly name?: string
  readonly accept: string
  readonly cancel: string
  readonly danger?: boolean
}

/** A question over the dialog itself. Gives the typed name, or an empty one, when accepted; nothing when refused. */
export function askInPlace({
  title,
  detail = '',
  name,
  accept,
  cancel,
  danger = false,
}: SmallQuestion): Promise<string | undefined> {
  const dialog = find('question', HTMLDialogElement)
  const nameField = find('question-name', HTMLInputElement)
  const acceptButton = find('question-accept', HTMLButtonElement)
  const cancelButton = find('question-cancel', HTMLButtonElement)
  find('question-title', HTMLElement).textContent = title
  find('question-detail', HTMLElement).textContent = detail
  nameField.hidden = name === undefined
  nameField.ariaLabel = title
  nameField.value = name ?? ''
  acceptButton.textContent = accept
  acceptButton.className = danger ? 'danger' : 'main-button'
  cancelButton.textContent = cancel
  dialog.returnValue = ''
  dialog.showModal()
  if (name === undefined) cancelButton.focus()
  else nameField.select()
  return new Promise((resolve) => {
    // The return key in the field would press the first button, which refuses.
    nameField.onkeydown = (event) => {
      if (event.key !== 'Enter') return
      event.preventDefault()
      dialog.close('yes')
    }
    dialog.onclose = () => resolve(dialog.returnValue === 'yes' ? nameField.value : undefined)
  })
}
