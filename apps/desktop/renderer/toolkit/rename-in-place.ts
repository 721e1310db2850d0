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
  const ending = new AbortController()
  const { signal } = ending

  const end = (commit: boolean): void => {
    if (signal.aborted) return
    ending.abort()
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
  // A double click marks a word, and whoever marks more may let go beside the field: the browser takes that for a click on
  // the line around it, which is not meant.
  const keepClicks = (event: Event) => {
    if (event.target instanceof Node && event.target.contains(field)) event.stopPropagation()
  }
  for (const name of ['click', 'dblclick']) document.addEventListener(name, keepClicks, { signal, capture: true })
  field.addEventListener('blur', () => end(true))
  text.replaceWith(field)
  field.focus()
  field.select()
}
