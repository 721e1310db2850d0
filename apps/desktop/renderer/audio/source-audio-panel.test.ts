// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createSourceAudioPanel } from './source-audio-panel.ts'

test('a sound without a name of its own is named in the language of the interface', () => {
  document.body.innerHTML = '<div class="materials-card-field"></div>'
  const names = ['Микрофон', 'Rednerpult']
  createSourceAudioPanel({
    document,
    graph: { snapshot: () => ({ sources: {} }), subscribe: () => () => {}, handle: async () => {} },
    readCards: () => names.map((name) => ({ id: name, name, source: null })),
    onError: () => {},
  }).show(true)
  expect([...document.querySelectorAll('strong')].map((name) => name.getAttribute('translate'))).toEqual([null, 'no'])
})
