import { expect, test, vi } from 'vitest'
import type { Display } from '../shell.ts'
import { createAudienceWindows } from './audience-windows.ts'

test.each([
  ['in the hall', {}, 1],
  ['where the operator works', { primary: true }, 0],
  ['that repeats his', { internal: true }, 0],
])('only windows of the audience stand above all others: a display %s', (_, state, opened) => {
  const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
  const openScreenWindow = vi.fn(() => ({ place() {} }) as never)
  const displayAt = () => ({ bounds, scaleFactor: 1, ...state }) as Display
  const audience = createAudienceWindows({ openScreenWindow, display: '', displayAt, windows: () => [], surfaces: {} as never })
  audience.place(1, bounds)
  expect(openScreenWindow).toHaveBeenCalledTimes(opened)
})
