import { expect, test, vi } from 'vitest'
import type { Display, Rectangle } from '../shell.ts'
import { createAudienceWindows } from './audience-windows.ts'

test.each([
  ['in the hall', {}, 1],
  ['where the operator works', { primary: true }, 0],
  ['that repeats his', { internal: true }, 0],
])('only windows of the audience stand above all others: a display %s', (_, state, opened) => {
  const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
  const openScreenWindow = vi.fn(() => ({ place() {} }) as never)
  const shown = { id: 1, bounds, scaleFactor: 1, ...state } as Display
  const displays = { all: () => [shown], primary: () => shown, matching: () => shown, on: () => () => {} }
  const audience = createAudienceWindows({ openScreenWindow, display: '', displays, windows: () => [], surfaces: {} as never })
  audience.place(1, bounds)
  expect(openScreenWindow).toHaveBeenCalledTimes(opened)
})

test.each([
  ['stays when the operator closes his laptop', false, false],
  ['comes back when its display then goes for a moment', false, true],
  ['gives way when he makes its display his own', true, false],
])('the program %s', (_, isDeskThere, isInterrupted) => {
  const bounds = (x: number) => ({ x, y: 0, width: 1920, height: 1080 })
  const desk = { id: 1, bounds: bounds(0), scaleFactor: 1, primary: true } as Display
  let hall = { id: 2, bounds: bounds(1920), scaleFactor: 1 } as Display
  let all = [desk, hall]
  let removed: (display: Display) => void = () => {}
  const on = (_: string, listener: typeof removed) => {
    removed = listener
    return () => {}
  }
  const displays = { all: () => all, primary: () => all.find(({ primary }) => primary) ?? hall, matching: () => hall, on }
  const openScreenWindow = () => ({ place() {}, close() {} }) as never
  const audience = createAudienceWindows({ openScreenWindow, display: '', displays, windows: () => [], surfaces: {} as never })
  audience.place(1, hall.bounds)
  hall = { ...hall, bounds: bounds(0), primary: true }
  all = isDeskThere ? [{ ...desk, primary: false }, hall] : [hall]
  // It may go before its window has followed it to its new place.
  if (isInterrupted) {
    removed(hall)
    audience.close(1)
  }
  audience.place(1, hall.bounds)
  expect(audience.holds(1)).toBe(!isDeskThere)
})

test('the programs of two displays stay when the operator closes his laptop, whichever is placed first', () => {
  const displayAt = (id: number, x: number) => ({ id, bounds: { x, y: 0, width: 1920, height: 1080 }, scaleFactor: 1 }) as Display
  let all = [displayAt(1, 0), displayAt(2, 1920), displayAt(3, 3840)]
  const shown = () => all.map((one, index) => ({ ...one, primary: index === 0 }))
  const displays = {
    all: shown,
    primary: () => shown()[0]!,
    matching: ({ x }: Rectangle) => shown().find(({ bounds }) => bounds.x === x)!,
    on: () => () => {},
  }
  const openScreenWindow = () => ({ place() {}, close() {} }) as never
  const audience = createAudienceWindows({ openScreenWindow, display: '', displays, windows: () => [], surfaces: {} as never })
  for (const { id, bounds } of all.slice(1)) audience.place(id, bounds)
  all = [displayAt(2, 0), displayAt(3, 1920)]
  for (const { id, bounds } of [...all].reverse()) audience.place(id, bounds)
  expect([2, 3].map(audience.holds)).toEqual([true, true])
})
