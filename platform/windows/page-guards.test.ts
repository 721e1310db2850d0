// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { quietBrowser } from './page-guards.ts'

test.each([
  ['+', 'Equal', true],
  ['+', 'BracketRight', true],
  ['-', 'Slash', true],
  ['0', 'Digit0', true],
  ['/', 'Slash', false],
  ['c', 'KeyC', false],
  ['a', 'KeyF', false],
  ['к', 'KeyR', true],
])('with Ctrl, "%s" on the key %s zooms no page of the studio, and editing keeps its keys', (key, code, isTaken) => {
  quietBrowser(false)
  const press = new KeyboardEvent('keydown', { key, code, ctrlKey: true, cancelable: true })
  window.dispatchEvent(press)
  expect(press.defaultPrevented).toBe(isTaken)
})

test('F5 reloads nothing either while a field keeps its keys to itself', () => {
  quietBrowser(false)
  const field = document.createElement('input')
  document.body.append(field)
  field.addEventListener('keydown', (event) => event.stopPropagation())
  const press = new KeyboardEvent('keydown', { key: 'F5', code: 'F5', bubbles: true, cancelable: true })
  field.dispatchEvent(press)
  expect(press.defaultPrevented).toBe(true)
})
