import { element } from '../toolkit/element.ts'

export interface PageTabRenaming {
  readonly pageId: string
  readonly name: string
  readonly onCommit: (name: string) => void
  /** Called in any case, once the tab shows its name again. */
  readonly onEnd: () => void
}

/** Turns the name in a page tab into a field. Enter and leaving the field keep what is written, Escape drops it. */
export function renamePageTab(tab: HTMLElement, { pageId, name, onCommit, onEnd }: PageTabRenaming): void {
  const text = tab.querySelector('span')
  if (!text) return
  const field = element(tab.ownerDocument, 'input', {
    type: 'text',
    value: name,
    'aria-label': 'Название страницы',
    'data-catalog-renaming': pageId,
  })
  let ended = false

  const end = (commit: boolean): void => {
    if (ended) return
    ended = true
    const hadFocus = field === tab.ownerDocument.activeElement
    const written = field.value.trim()
    text.textContent = name
    field.replaceWith(text)
    if (hadFocus) tab.focus({ preventScroll: true })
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
    // A space typed in the field would press the tab around it.
    event.preventDefault()
  })
  field.addEventListener('blur', () => end(true))
  text.replaceWith(field)
  field.focus()
  field.select()
}
