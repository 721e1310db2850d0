// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { takeEitherDecimalSign } from './decimal-sign.ts'

test('number fields take a comma, typed or pasted, as the sign of the browser; texts keep it', () => {
  document.body.innerHTML = '<input type="number"><input type="text">'
  const write = vi.fn<typeof document.execCommand>()
  document.execCommand = write
  takeEitherDecimalSign(document, '.')
  for (const field of document.querySelectorAll('input'))
    for (const data of [',', '1,5', '1.5', '1.000,5'])
      field.dispatchEvent(new InputEvent('beforeinput', { data, bubbles: true, cancelable: true }))
  expect(write.mock.calls.map(([, , text]) => text)).toEqual(['.', '1.5'])
})
