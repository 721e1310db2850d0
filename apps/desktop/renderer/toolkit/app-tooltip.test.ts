// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAppTooltipController, type AppTooltipController } from './app-tooltip.ts'

let tooltip: AppTooltipController
const shown = () => document.querySelector('#appTooltip.visible')?.textContent ?? null
const point = (type: string, selector: string) =>
  document.querySelector(selector)?.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: 10, clientY: 10 }))

beforeEach(() => {
  vi.useFakeTimers()
  // The test page knows no popovers.
  Object.assign(HTMLElement.prototype, { showPopover() {}, hidePopover() {} })
  document.body.innerHTML =
    '<button title="Сохранить"><i></i></button><p title="Страница" data-app-tooltip="Страница 1" data-app-tooltip-delay="1500"></p>'
  tooltip = createAppTooltipController({ document, window })
})
afterEach(() => {
  tooltip.dispose()
  vi.useRealTimers()
})

test('a title shows in the tooltip only, and is back when the pointer has left', async () => {
  point('pointerover', 'i')
  expect(shown()).toBe('Сохранить')
  const button = document.querySelector('button')
  expect(button?.hasAttribute('title')).toBe(false)
  if (button) button.title = 'Сохранить всё'
  await vi.waitFor(() => expect(shown()).toBe('Сохранить всё'))
  point('pointerdown', 'i')
  expect(shown()).toBeNull()
  if (button) button.title = 'Сохранить как'
  await vi.waitFor(() => expect(button?.hasAttribute('title')).toBe(false))
  point('pointerout', 'i')
  expect(button?.title).toBe('Сохранить как')
})

test('a delayed tooltip that loses the pointer in time never shows', () => {
  point('pointerover', 'p')
  vi.advanceTimersByTime(1400)
  point('pointerout', 'p')
  vi.advanceTimersByTime(1000)
  expect(shown()).toBeNull()
  expect(document.querySelector('p')?.title).toBe('Страница')
  point('pointerover', 'p')
  vi.advanceTimersByTime(1500)
  expect(shown()).toBe('Страница 1')
})
