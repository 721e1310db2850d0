// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { takeDoubleClicksAsOne } from '../toolkit/double-clicks.ts'
import { createOutputActions } from './output-actions.ts'

test('a double click puts an output on air and leaves it there', () => {
  const words = { start: 'Запись', stop: 'Остановить запись', stopped: 'Запись остановлена', sign: 'rec' }
  const { root, toggle, paint } = createOutputActions(document, { name: 'record', ...words })
  takeDoubleClicksAsOne(document)
  document.body.append(root)
  root.addEventListener('click', () => paint(toggle.textContent === words.start))
  for (const [detail, text] of [
    [1, words.stop],
    [2, words.stop],
    [1, words.start],
  ] as const) {
    toggle.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }))
    expect(toggle.textContent).toBe(text)
  }
})
