import { element, type ElementAttributes } from './element.ts'

export interface InPlaceRenaming {
  readonly name: string
  readonly attributes: ElementAttributes
  /** Never with an empty name. */
  readonly onCommit: (name: string) => void
  /** Called in any case, once the name shows again. */
  readonly onEnd: () => void
}

/** Turns a written name into a field. Enter and leaving the field keep what is written, Escape drops it. */
export function renameInPlace(text: HTMLElement, { name, attributes, onCommit, onEnd }: InPlaceRenaming): void {
  const { ownerDocument: document } = text
  const field = element(document, 'input', { type: 'text', value: name, ...attributes })
  let ended = false

  const end = (commit: boolean): void => {
    if (ended) return
    ended = true
    const hadFocus = field === document.activeElement
    const written = field.value.trim()
    field.replaceWith(text)
    if (hadFocus) text.closest<HTMLElement>('button')?.focus({ preventScroll: true })
    if (commit && written !== '') onCommit(written)
    onEnd()
  }

  field.addEventListener('keydown', (event) => {
    event.stopPropagation()
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    end(event.key === 'Enter')
  })
  field.addEventListener('keyup', (event) => {
    event.stopPropagation()
    // A space typed in the field would press the button around it.
    event.preventDefault()
  })
  // A double click marks a word. What it does to the line around the field is not meant.
  for (const name of ['click', 'dblclick']) field.addEventListener(name, (event) => event.stopPropagation())
  field.addEventListener('blur', () => end(true))
  text.replaceWith(field)
  field.focus()
  field.select()
}
