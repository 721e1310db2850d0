import { afterEach, expect, test, vi } from 'vitest'
import type { ClickerInputEvent } from '#contracts/clicker/clicker-device.ts'
import type { ClickerPress } from '#native/clicker/index.ts'
import { createClickerInput } from './clicker-input.ts'

afterEach(() => vi.useRealTimers())

/** Receivers with two input devices each, plugged in and out, beside the keyboard of the operator. */
function plugIn() {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const keyboard = { id: '1:1', name: 'Keyboard', vendorId: 1, productId: 1, transport: 'USB', builtIn: false }
  const clicker = { ...keyboard, id: '2:2', name: 'Presenter' }
  const state = { plugged: true, twin: false, keyboard: true, failure: '' }
  const waiting: ClickerPress[] = []
  const opened: string[] = []
  const closed: string[] = []
  const input = createClickerInput({
    component: {
      ClickerNode: class {
        readonly path: string
        constructor(path: string) {
          this.path = path
          if (state.failure) throw Object.assign(new Error('no'), { code: state.failure })
          opened.push(path)
        }
        read() {
          if (!state.plugged) throw new Error('gone')
          return waiting.splice(0)
        }
        close() {
          closed.push(this.path)
        }
      },
    },
    listNodes: () => [
      { name: 'event1', writes: false, place: '3', receiver: { ...keyboard, id: '3:3', name: 'Mouse' } },
      ...(state.keyboard ? [{ name: 'event0', writes: true, place: '1', receiver: keyboard }] : []),
      ...(state.plugged ? ['event3', 'event4'].map((name) => ({ name, writes: true, place: '2', receiver: clicker })) : []),
      ...(state.twin ? [{ name: 'event5', writes: true, place: '4', receiver: clicker }] : []),
    ],
  })
  return { input, clicker, state, waiting, opened, closed }
}

test('a receiver is taken with all its devices, and again when it comes back, together with another one of its kind', () => {
  const { input, clicker, state, waiting, opened, closed } = plugIn()
  const heard: ClickerInputEvent[] = []
  expect(input.start(clicker, (event) => heard.push(event))).toEqual({ active: true, connectedCount: 1 })
  expect(opened).toEqual(['/dev/input/event3', '/dev/input/event4'])
  waiting.push({ usagePage: 7, usage: 78, value: 1 })
  vi.advanceTimersByTime(8)
  state.plugged = false
  vi.advanceTimersByTime(8)
  Object.assign(state, { plugged: true, twin: true })
  vi.advanceTimersByTime(1000)
  expect(heard).toEqual([
    { type: 'input', deviceId: '2:2', usagePage: 7, usage: 78, value: 1 },
    { type: 'device', deviceId: '2:2', connectedCount: 0 },
    { type: 'device', deviceId: '2:2', connectedCount: 2 },
  ])
  input.stop()
  expect(closed).toHaveLength(5)
})

test('the only keyboard stays with the operator, and refusals say what to do', () => {
  const { input, clicker, state, closed } = plugIn()
  const start = () => input.start(clicker, () => {})
  state.failure = 'EACCES'
  expect(start).toThrow('Нет доступа к приёмнику кликера.')
  state.failure = 'EBUSY'
  expect(start).toThrow('Приёмник кликера занят другой программой.')
  Object.assign(state, { failure: '', keyboard: false })
  expect(start).toThrow('Это единственная клавиатура компьютера.')
  expect(closed).toEqual([])
})

test('a keyboard that was taken for a clicker is let go as soon as somebody types on it', () => {
  const { input, clicker, waiting, closed } = plugIn()
  const heard: ClickerInputEvent[] = []
  input.start(clicker, (event) => heard.push(event))
  const type = (...usages: readonly number[]) => {
    waiting.push(...usages.map((usage) => ({ usagePage: 7, usage, value: 1 })))
    vi.advanceTimersByTime(8)
  }
  type(5, 26, 5, 26, 75, 78)
  vi.advanceTimersByTime(60_000)
  // The pens of a clicker, a minute later.
  type(19, 8, 15)
  vi.advanceTimersByTime(60_000)
  expect(closed).toEqual([])
  type(11, 8, 15, 15, 18, 44, 26)
  expect(closed).toHaveLength(2)
  expect(heard.at(-1)).toMatchObject({ type: 'error', code: 'CLICKER_IS_KEYBOARD' })
})
