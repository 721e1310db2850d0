import { element } from '../../toolkit/element.ts'

/** How loud something is right now, from 0 to 1, with what there is to say about it. */
export function createSignalLine(document: Document, label: string) {
  const bar = element(document, 'div', { class: 'signal-bar', role: 'meter', 'aria-label': label, 'aria-valuemax': 1 })
  const text = element(document, 'output')
  return {
    root: element(document, 'div', { class: 'signal-line' }, element(document, 'span', {}, label), bar, text),
    show(level: number): void {
      bar.ariaValueNow = level.toFixed(2)
      bar.style.setProperty('--level', `${Math.min(1, level) * 100}%`)
    },
    tell(words: string): void {
      if (text.textContent !== words) text.textContent = words
    },
  }
}
