// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installEditableValueWheel } from './editable-value-wheel.ts'

let stop: () => void
let input: HTMLInputElement
let heard: string[]

function place(html: string) {
  document.body.innerHTML = html
  input = document.querySelector('input') as HTMLInputElement
  for (const type of ['input', 'change']) input.addEventListener(type, () => heard.push(type))
}

function wheel(deltaY: number, { ctrlKey = false, ...options }: WheelEventInit = {}) {
  const event = new WheelEvent('wheel', { deltaY, bubbles: true, cancelable: true, ...options })
  Object.defineProperties(event, { timeStamp: { value: Date.now() }, ctrlKey: { value: ctrlKey } })
  input.dispatchEvent(event)
  return event.defaultPrevented
}

beforeEach(() => {
  vi.useFakeTimers()
  heard = []
  stop = installEditableValueWheel(document)
})
afterEach(() => {
  stop()
  vi.useRealTimers()
})

test('a trackpad moves a slider one notch for 40 px, and a pause forgets the rest', () => {
  place('<input type="range" min="0" max="10" value="5" data-wheel-step="1">')
  wheel(-30)
  wheel(-30)
  expect(input.value).toBe('6')
  vi.advanceTimersByTime(500)
  wheel(-30)
  expect(input.value).toBe('6')
  vi.advanceTimersByTime(150)
  expect(heard).toEqual(['input', 'change'])
})

test('at its end a slider says nothing, and turning back works at once', () => {
  place('<input type="range" min="0" max="10" value="10" data-wheel-step="1">')
  wheel(-70)
  expect(heard).toEqual([])
  wheel(40)
  expect(input.value).toBe('9')
})

test('down is onwards on the bar of a stage, told as a release', () => {
  place('<input type="range" min="1" max="18" value="4" data-wheel-step="1" data-transport-kind="pdf">')
  wheel(40)
  expect([input.value, ...heard]).toEqual(['5', 'change'])
})

test('a number field moves by its notch and tells at once', () => {
  place('<input type="number" value="1.2" max="5" data-wheel-step="0.1">')
  wheel(-1, { deltaMode: 1 })
  expect([input.value, ...heard]).toEqual(['1.3', 'input', 'change'])
})

test.each([
  '<input type="range" disabled>',
  '<div inert><input type="range"></div>',
  '<input type="range" data-wheel-native="local">',
])('the page scrolls over %s', (html) => {
  place(html)
  expect(wheel(-40)).toBe(false)
})

test('the page zooms while Control is held', () => {
  place('<input type="range">')
  expect(wheel(-40, { ctrlKey: true })).toBe(false)
})
