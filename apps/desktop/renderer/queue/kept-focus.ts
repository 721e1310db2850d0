/** Gives the focus back, with what is being typed, to the field of the same name once a pane was drawn anew. */
export function createKeptFocus(pane: HTMLElement) {
  const { ownerDocument: document } = pane
  /** Who gets it. While a change is being stored or a step prepared, his field is switched off and can't take it. */
  let focused: string | undefined

  const find = (name: string) =>
    [...pane.querySelectorAll<HTMLElement>('[data-field]')].find(({ dataset }) => dataset['field'] === name)

  /** What is being typed and not stored yet. */
  function typedText(): Pick<HTMLInputElement, 'value' | 'selectionStart' | 'selectionEnd'> | undefined {
    const { activeElement: field } = document
    if (!(field instanceof HTMLInputElement) || !pane.contains(field) || field.value === field.defaultValue) return undefined
    return field.type === 'text' ? field : { value: field.value, selectionStart: null, selectionEnd: null }
  }

  return Object.freeze({
    /** Asked before the drawing; the answer gives the focus back after it. */
    keep(): (isFree: boolean) => void {
      const { activeElement: active } = document
      if (active instanceof HTMLElement && pane.contains(active)) focused = active.dataset['field']
      else if (active !== document.body) focused = undefined
      const typed = typedText()
      return (isFree) => {
        const again = focused ? find(focused) : undefined
        // Later the operator has turned to something else: his keys must not press this one.
        if (isFree) focused = undefined
        if (!again) return
        again.focus({ preventScroll: true })
        if (!typed || !(again instanceof HTMLInputElement)) return
        again.value = typed.value
        if (typed.selectionStart !== null) again.setSelectionRange(typed.selectionStart, typed.selectionEnd)
      }
    },
    give(name: string): void {
      const wanted = find(name)
      wanted?.focus({ preventScroll: true })
      if (wanted instanceof HTMLInputElement) wanted.select()
    },
  })
}
