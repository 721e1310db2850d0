// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createImageCardList } from './image-cards.ts'

/**
 * Every request fails, which drawForStages swallows. The tests thus also show that a failure does
 * not stop the queue.
 */
const fetch = vi.fn(() => Promise.reject(new Error('gone')))
let end: AbortController
let see: (changes: readonly { readonly target: Element; readonly isIntersecting: boolean }[]) => void

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', fetch)
  // Stands in for the browser's observer and hands its callback to see, so a test decides which
  // cards are in sight. Nothing is reported by itself.
  const observe = class {
    constructor(callback: typeof see) {
      see = callback
    }
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal('IntersectionObserver', observe)
  document.body.innerHTML = '<div id="imageMaterials"></div>'
  end = new AbortController()
})
afterEach(() => {
  // Aborting comes before the real timers return, so that the list clears its pending timer on the
  // same fake clock that set it.
  end.abort()
  fetch.mockClear()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** The cards of photos so many pixels wide, as they come from the main process. */
function showCards(widths: Readonly<Record<string, number>>) {
  const { element, render } = createImageCardList(document, end.signal)
  // At 3000 high, a width of 4000 gives 12,000,000 pixels and 400 gives 1,200,000; the tests rely
  // on LARGE_PICTURE lying between them.
  const frameOf = (width: number) => ({ width, height: 3000, thumbnailUrl: 'data:,' })
  render(Object.entries(widths).map(([id, width]) => ({ material: { id, name: id }, status: 'ready', frame: frameOf(width) })))
  return [...element.children]
}

const asked = () => fetch.mock.calls.map(([address]: readonly unknown[]) => address)
const copyOf = (id: string) => `/media/lyr-image/frame/${id}?variant=stage`

test('a picture is asked for as soon as the pointer stays at its card, not when it passes by', () => {
  const cards = showCards({ a: 4000, b: 4000 })
  // Pairs of card index and milliseconds of rest. Card a is left after 20, short of the 50
  // required, and b is held for 500.
  for (const [card, rest] of [
    [0, 20],
    [1, 500],
  ] as const) {
    cards[card]?.firstElementChild?.dispatchEvent(new Event('pointerover', { bubbles: true }))
    vi.advanceTimersByTime(rest)
  }
  expect(asked()).toEqual([copyOf('b')])
})

test('large pictures in sight are asked for one after another, each once', async () => {
  const cards = showCards({ a: 4000, small: 400, b: 4000, hidden: 4000 })
  // The fourth card is large but never reported in sight, so it must not be requested.
  see(cards.slice(0, 3).map((target) => ({ target, isIntersecting: true })))
  // One pause of 200 ms has passed and the next ends at about 400, so only the first picture has
  // been requested.
  await vi.advanceTimersByTimeAsync(250)
  expect(asked()).toEqual([copyOf('a')])
  // Reporting a again must not repeat its request, because its frame is already marked as drawn.
  // The long wait then leaves room for b and for any unwanted request.
  see(cards.slice(0, 1).map((target) => ({ target, isIntersecting: true })))
  await vi.advanceTimersByTimeAsync(5000)
  expect(asked()).toEqual([copyOf('a'), copyOf('b')])
})
