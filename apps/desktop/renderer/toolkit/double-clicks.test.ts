// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { takeDoubleClicksAsOne } from './double-clicks.ts'
import { confirmStudioAction } from './studio-dialog.ts'

test('the second press of a double click does not answer the question that the first one raised', () => {
  document.body.innerHTML = '<button>×</button>'
  const cross = document.querySelector('button')
  cross?.addEventListener('click', () => void confirmStudioAction(document, 'Удалить?'))
  takeDoubleClicksAsOne(document)
  const press = (target: Element | null, detail: number) =>
    target?.dispatchEvent(new MouseEvent('click', { detail, bubbles: true, cancelable: true }))
  press(cross, 1)
  press(document.querySelector('.app-confirm-ok'), 2)
  expect(document.querySelector('dialog')).not.toBe(null)
  press(document.querySelector('.app-confirm-ok'), 1)
  expect(document.querySelector('dialog')).toBe(null)
})

test('two presses of a key right after each other take once', () => {
  document.body.innerHTML = '<button id="sceneTake">TAKE</button><button>Дальше</button>'
  takeDoubleClicksAsOne(document)
  const press = (target: Element) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
  const [take, next] = document.querySelectorAll('button')
  expect([take!, take!, next!, next!, take!].map(press)).toEqual([true, false, true, true, true])
  // As in the queue, whose buttons are drawn anew with each step.
  const drawnAnew = take!.cloneNode() as Element
  take!.replaceWith(drawnAnew)
  expect(press(drawnAnew)).toBe(false)
})
