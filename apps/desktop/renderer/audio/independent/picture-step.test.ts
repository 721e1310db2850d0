import { expect, onTestFinished, test, vi } from 'vitest'
import { createPictureStep } from './picture-step.ts'

test('sound that was held up jumps to its picture once, and keeps with it unheard', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const step = createPictureStep()
  let behind = 0.3
  let jumps = 0
  for (let news = 0; news < 600; news++) {
    vi.advanceTimersByTime(100)
    behind += 0.1 * (1 - step.follow(behind))
    if (!step.hasToJump()) continue
    jumps += 1
    // Players jump as near as they can.
    behind = 0.06
  }
  expect(jumps).toBe(1)
  expect(Math.abs(behind)).toBeLessThan(0.02)
})
