import { element } from './element.ts'

export interface Choice {
  readonly value: string
  readonly text: string
  readonly disabled?: boolean
  /** A name that the operator gave, which is not translated. */
  readonly isOwnName?: boolean
}

/** Label and control; what the setting has to say for itself stands below the control. */
export function settingRow(
  document: Document,
  label: string,
  control: HTMLElement,
  ...notes: readonly HTMLElement[]
): HTMLElement {
  control.setAttribute('aria-label', label)
  return element(document, 'div', { class: 'setting' }, element(document, 'span', {}, label), control, ...notes)
}

export const settingNote = (document: Document, text = '') => element(document, 'p', { class: 'field-note' }, text)

const drawn = new WeakMap<HTMLSelectElement, string>()

/** Offers these choices. A list that did not change is left alone: it may be open. */
export function offerChoices(select: HTMLSelectElement, choices: readonly Choice[], value: string): void {
  const key = JSON.stringify(choices)
  if (drawn.get(select) !== key) {
    drawn.set(select, key)
    select.replaceChildren(
      ...choices.map(({ value: own, text, disabled = false, isOwnName = false }) =>
        element(select.ownerDocument, 'option', { value: own, disabled, translate: isOwnName ? 'no' : null }, text),
      ),
    )
  }
  if (select.value !== value) select.value = value
}

/** Says what went wrong, or nothing. */
export function showTrouble(note: HTMLElement, text: string): void {
  note.textContent = text
  note.classList.toggle('is-error', text !== '')
}
