// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createImageCardList } from './image-cards.ts'

test('a picture is asked for as soon as the pointer stays at its card, not when it passes by', () => {
  vi.useFakeTimers()
  const fetch = vi.fn(() => Promise.reject(new Error('gone')))
  vi.stubGlobal('fetch', fetch)
  document.body.innerHTML = '<div id="imageMaterials"></div>'
  const end = new AbortController()
  const { element, render } = createImageCardList(document, end.signal)
  render(['a', 'b'].map((id) => ({ material: { id, name: id }, status: 'ready', frame: { url: `lyr-image://frame/${id}` } })))

  for (const [card, rest] of [
    [0, 20],
    [1, 500],
  ] as const) {
    element.children[card]?.firstElementChild?.dispatchEvent(new Event('pointerover', { bubbles: true }))
    vi.advanceTimersByTime(rest)
  }
  expect(fetch.mock.calls).toEqual([['/media/lyr-image/frame/b?variant=stage']])
  end.abort()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
