import { Window } from 'happy-dom'
import { expect, test } from 'vitest'
import { applyMidiRange } from './apply-midi-range.ts'

test.each([
  ['min="0" max="10" step="0.5"', 64 / 127, '5'],
  ['min="0" max="10" step="any"', 64 / 127, '5.03937008'],
  ['min="12" max="160" step="1"', 0.5, '86'],
  ['min="0" max="10" step="4"', 1, '10'],
  ['', 1, '100'],
  ['disabled', 1, null],
  ['min="5" max="1"', 1, null],
  ['', 1.1, null],
  ['', Number.NaN, null],
])('a slider with %s at %d', (attributes, share, expected) => {
  const document = new Window().document as unknown as Document
  document.body.innerHTML = `<div><input type="range" ${attributes}></div>`
  const range = document.querySelector('input')
  const heard: string[] = []
  for (const type of ['input', 'change']) document.body.addEventListener(type, () => heard.push(`${type} ${range?.value}`))
  expect(applyMidiRange(document, document, 'input', share)).toBe(expected !== null)
  expect(heard).toEqual(expected === null ? [] : [`input ${expected}`, `change ${expected}`])
})
