import { element, type ElementAttributes } from '../../toolkit/element.ts'

export type SettingControl = HTMLInputElement | HTMLSelectElement

export const isSettingControl = (target: unknown): target is SettingControl =>
  target instanceof HTMLInputElement || target instanceof HTMLSelectElement

/** A number field that holds no number: the operator is about to type one. */
export const isUnfinished = (control: SettingControl): boolean =>
  control instanceof HTMLInputElement && control.type === 'number' && control.value === ''

/** Shows a value. A number that stands there in other words stays as it was typed. */
export function writeField(control: SettingControl, text: string): void {
  const isNumber = control instanceof HTMLInputElement && ['number', 'range'].includes(control.type)
  const isShown = isNumber && control.value !== '' ? Number(control.value) === Number(text) : control.value === text
  if (!isShown) control.value = text
}

/** Knows which control the operator is moving or typing into: news must not change it under his hand. */
export function followHand(root: HTMLElement) {
  let held: EventTarget | null = null
  const letGo = () => void (held = null)
  root.addEventListener('input', ({ target }) => (held = target))
  for (const type of ['change', 'focusout']) root.addEventListener(type, letGo, { capture: true })
  return { holds: (control: SettingControl) => control === held, letGo }
}

/** A tick box with its words behind it. */
export function tickLine(document: Document, words: string, marks: ElementAttributes) {
  const box = element(document, 'input', { type: 'checkbox', ...marks })
  return { box, line: element(document, 'label', { class: 'tick-line' }, box, element(document, 'span', {}, words)) }
}

export function labelledLine(document: Document, label: string, ...controls: readonly HTMLElement[]): HTMLElement {
  return element(document, 'label', { class: 'setting-line' }, element(document, 'span', {}, label), ...controls)
}

export const choiceList = (
  document: Document,
  marks: ElementAttributes,
  choices: readonly (readonly [value: string, text: string])[],
): HTMLSelectElement =>
  element(document, 'select', marks, ...choices.map(([value, text]) => element(document, 'option', { value }, text)))
