import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createPacedTask } from './paced-task.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the first of many runs at once, the last is never lost, and what hurries does not wait', () => {
  const task = vi.fn<() => void>()
  const paced = createPacedTask(task, 100)
  const ran = (step: () => void) => {
    step()
    return task.mock.calls.splice(0).length
  }
  const wait = () => void vi.advanceTimersByTime(100)
  expect(ran(paced.ask)).toBe(1)
  expect(ran(() => [1, 2, 3].forEach(paced.ask))).toBe(0)
  expect([ran(wait), ran(wait)]).toEqual([1, 0])
  expect([ran(paced.ask), ran(paced.ask), ran(paced.hurry), ran(paced.hurry)]).toEqual([1, 0, 1, 0])
  expect([ran(paced.ask), ran(paced.forget), ran(wait)]).toEqual([0, 0, 0])
  expect([ran(paced.ask), ran(paced.ask), ran(paced.dispose), ran(wait)]).toEqual([1, 0, 0, 0])
})
