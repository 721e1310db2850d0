// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { watchPage } from './watch-page.ts'

test('wheel and keys enlarge a page, but not where it zooms something of its own', () => {
  vi.stubGlobal('navigation', new EventTarget())
  document.body.innerHTML = '<p></p><div></div>'
  watchPage('report')
  const [text, map] = [document.querySelector('p')!, document.querySelector('div')!]
  for (const name of ['wheel', 'keydown']) map.addEventListener(name, (event) => event.preventDefault())
  function zoomOn(place: Element): readonly string[] {
    const held = { ctrlKey: true, bubbles: true, cancelable: true }
    const turn = Object.assign(new MouseEvent('wheel', held), { deltaY: -100 })
    // As on a German keyboard.
    const press = new KeyboardEvent('keydown', { ...held, key: '+', code: 'BracketRight' })
    return [turn, press].map((event) => {
      place.dispatchEvent(event)
      return Number(document.documentElement.style.zoom || 1).toFixed(2)
    })
  }
  expect(zoomOn(map)).toEqual(['1.00', '1.00'])
  expect(zoomOn(text)).toEqual(['1.10', '1.21'])
  // A page that loads itself anew stays as large.
  document.documentElement.style.zoom = ''
  watchPage('report')
  expect(Number(document.documentElement.style.zoom).toFixed(2)).toBe('1.21')
})
