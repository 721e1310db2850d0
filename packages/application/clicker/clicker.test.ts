import { expect, test, vi } from 'vitest'
import { normalizeClickerBinding } from '#contracts/clicker/clicker-binding.ts'
import type { ClickerDevice, ClickerInputEvent, ClickerOwnerEvent } from '#contracts/clicker/clicker-device.ts'
import { createClickerDeviceOwner } from './clicker-device-owner.ts'
import { createClickerRequests } from './clicker-requests.ts'

const DEVICE: ClickerDevice = { id: 'a', name: 'Presenter', vendorId: 1133, productId: 50_496, transport: 'USB', builtIn: false }
const SHIFT = 225
const PAGE_DOWN = 78

function takeClicker() {
  let hear: (event: ClickerInputEvent) => void = () => {}
  const input = {
    devices: () => [DEVICE],
    permission: vi.fn(async () => 'granted' as const),
    start: vi.fn((_device: ClickerDevice, listener: typeof hear) => {
      hear = listener
      return { active: true, connectedCount: 1 }
    }),
    stop: vi.fn(),
  }
  const [steps, events] = [[] as string[], [] as ClickerOwnerEvent[]]
  const owner = createClickerDeviceOwner({
    input,
    onAction: (action) => steps.push(action),
    onEvent: (event) => events.push(event),
  })
  const key = (usage: number, value: number) => hear({ type: 'input', deviceId: 'a', usagePage: 7, usage, value })
  const configure = (change: object = {}) => owner.configure({ device: DEVICE, enabled: true, ...change })
  return { owner, input, steps, events, key, configure, hear: (event: ClickerInputEvent) => hear(event) }
}

test('two buttons make steps, once for each press, and all others are blocked', () => {
  const { steps, key, configure, owner } = takeClicker()
  expect(configure()).toMatchObject({ state: 'held', held: true })
  for (const value of [1, 1, 1, 0, 1, 0]) key(PAGE_DOWN, value)
  key(SHIFT, 1)
  key(PAGE_DOWN, 1)
  key(SHIFT, 0)
  key(75, 1)
  expect(steps).toEqual(['next', 'next', 'previous'])
  expect(owner.snapshot()).toMatchObject({ presses: 4, blockedPresses: 1, actions: 3 })
})

test('while buttons are learnt nothing steps, and an unplugged receiver is waited for', () => {
  const { steps, events, key, configure, hear, owner } = takeClicker()
  configure({ learning: true })
  key(40, 1)
  expect(events.at(-1)).toMatchObject({ type: 'input', control: { code: 'Enter' }, assigned: null, blockedPresses: 0 })
  key(PAGE_DOWN, 1)
  hear({ type: 'device', deviceId: 'a', connectedCount: 0 })
  expect([steps, owner.snapshot().state]).toEqual([[], 'waiting'])
  hear({ type: 'error', deviceId: 'a' })
  expect(owner.snapshot()).toMatchObject({ state: 'error', held: false, error: { message: 'Захват кликера прерван.' } })
  hear({ type: 'device', deviceId: 'a', connectedCount: 1 })
  expect(owner.snapshot().state).toBe('error')
})

test.each([
  [{ device: { ...DEVICE, builtIn: true } }, 'Выберите внешний приёмник кликера. Клавиатура компьютера не захватывается.'],
  [{ device: { ...DEVICE, vendorId: 1452 } }, 'Выберите внешний приёмник кликера. Клавиатура компьютера не захватывается.'],
  [{ bindings: { next: { code: 'PageUp' } } }, 'Назначения должны отличаться.'],
  [{ bindings: { next: { code: 'Wheel' } } }, 'Кнопка кликера не распознана.'],
])('%j is refused and changes nothing', (change, message) => {
  const { configure, owner, input } = takeClicker()
  configure()
  const before = owner.snapshot()
  expect(() => configure(change)).toThrow(message)
  expect([owner.snapshot(), input.stop.mock.calls.length]).toEqual([before, 0])
})

test('slides that the operator brings to the front get the clicker, those of the studio do not', () => {
  const { configure, owner, input } = takeClicker()
  configure()
  expect(owner.setFocus({ powerpoint: true, windowId: 5 })).toMatchObject({ state: 'powerpoint', held: false })
  expect([owner.claimPowerPointWindow(6), owner.claimPowerPointWindow(5)]).toEqual([false, true])
  expect(owner.snapshot()).toMatchObject({ held: true, powerpointOwned: true })
  expect(owner.setFocus({ powerpoint: true, windowId: 6 }).state).toBe('powerpoint')
  expect(owner.setFocus({ powerpoint: false }).state).toBe('held')
  input.start.mockImplementationOnce(() => ({ active: false, connectedCount: 0 }))
  owner.setFocus({ powerpoint: true })
  expect(owner.setFocus({ powerpoint: false }).error?.message).toBe('Система не подтвердила захват кликера.')
})

test('a step goes to the web page on the program, and to the program itself when that is gone', async () => {
  const { owner } = takeClicker()
  const stepBrowser = vi.fn().mockReturnValueOnce(true).mockReturnValue(false)
  const stepStudio = vi.fn(() => true)
  const requests = createClickerRequests({ owner, stepBrowser, stepStudio })
  requests.setContext({ kind: 'browser', browserSlot: 2 })
  requests.step('previous')
  expect([stepBrowser.mock.calls, stepStudio.mock.calls]).toEqual([[[2, -1]], []])
  requests.step('next')
  requests.setContext(null)
  requests.step('next')
  expect([stepBrowser.mock.calls.length, stepStudio.mock.calls.length]).toEqual([2, 2])
  const same = { next: { code: 'Space' }, previous: { code: 'Space' } }
  expect(await requests.configure({ type: 'configure', bindings: same })).toMatchObject({
    next: { ok: false, error: 'Назначения должны отличаться.' },
    previous: { ok: true },
  })
})

test.each([
  [{ code: 'KeyC' }, 7, 6],
  [{ code: 'Digit0' }, 7, 39],
  [{ code: 'F13' }, 7, 104],
  [{ code: 'AudioVolumeUp' }, 12, 233],
  [{ code: 'MouseButton3' }, 9, 3],
])('%j is a button of its own', (given, usagePage, usage) => {
  expect(normalizeClickerBinding(given)).toMatchObject({ usagePage, usage, ...given })
})
