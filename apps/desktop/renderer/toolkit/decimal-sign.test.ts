// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { takeEitherDecimalSign } from './decimal-sign.ts'

test('number fields take a comma, typed or pasted, also where the browser does not know it; texts keep it', () => {
  document.body.innerHTML = '<input type="number"><input type="text">'
  const write = vi.fn<typeof document.execCommand>()
  document.execCommand = write
  const written = () => {
    for (const field of document.querySelectorAll('input'))
      // The browser writes the steps of arrow keys with a point in every language, and tells them like something typed.
      for (const data of [',', '1,5', '1.5', '1.000,5'])
        field.dispatchEvent(new InputEvent('beforeinput', { data, bubbles: true, cancelable: true }))
    return write.mock.calls.splice(0).map(([, , text]) => text)
  }
  takeEitherDecimalSign(document, ',')
  expect(written()).toEqual([])
  takeEitherDecimalSign(document, '.')
  expect(written()).toEqual(['.', '1.5'])
})
