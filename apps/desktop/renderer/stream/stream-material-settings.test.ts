// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createStreamMaterialSettings } from './stream-material-settings.ts'

test('a film whose change takes minutes is shown with its own values, not with those of the card before it', () => {
  const { root, open, show } = createStreamMaterialSettings(document, () => {})
  const films = [
    { material: { id: 'one', kind: 'video', name: 'One', settings: { volume: 10 } } },
    { material: { id: 'other', kind: 'video', name: 'Other', settings: { volume: 70 } } },
  ] as never
  for (const id of ['one', 'other']) {
    open(id, document.body)
    show(films, () => (id === 'other' ? { pingPong: true } : undefined))
  }
  const values = [...root.querySelectorAll<HTMLInputElement>('[type=text], [type=range]')].map(({ value }) => value)
  expect(values).toEqual(['Other', '70'])
})
