import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type DeviceStore, openSteadyOutput } from './steady-output.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A device that loses as many milliseconds as it is told to. */
async function open(inTurn = (step: () => Promise<void>) => step()) {
  const stores: DeviceStore[] = []
  const closed: DeviceStore[] = []
  let missing = 0
  let quiet = 0
  /** How loud each player becomes, and when that is heard. */
  const changes: [store: DeviceStore, level: number, moment: number][] = []
  const output = await openSteadyOutput(async (store) => {
    stores.push(store)
    /** Each has a clock of its own. */
    const clock = 99 + stores.length * 500
    const getOutputTimestamp = () => ({
      performanceTime: performance.now(),
      contextTime: (performance.now() + clock - missing) / 1000,
    })
    const context = {
      state: 'running',
      baseLatency: 0.0107,
      outputLatency: 0.05,
      getOutputTimestamp,
      get currentTime() {
        return getOutputTimestamp().contextTime + 0.05
      },
    } as AudioContext
    const setTargetAtTime = (level: number, time: number) =>
      void changes.push([store, level, Math.round(time * 1000 - clock + missing)])
    return {
      context,
      line: { heardAt: () => 1, silence: () => quiet } as never,
      volume: { setTargetAtTime } as never,
      close: () => void closed.push(store),
    }
  }, inTurn)
  async function standStill(milliseconds = 20): Promise<void> {
    await vi.advanceTimersByTimeAsync(6000)
    missing += milliseconds
    await vi.advanceTimersByTimeAsync(6000)
  }
  const becomeQuiet = () => void (quiet = 10)
  return { output, stores, closed, changes, standStill, becomeQuiet }
}

test('a device that runs dry twice in ten minutes is opened with a larger store, and the old player is silent when that is heard', async () => {
  const { output, stores, closed, changes, standStill } = await open()
  await standStill()
  expect(stores).toEqual(['interactive'])
  await standStill()
  expect([stores, closed]).toEqual([['interactive', 0.021], ['interactive']])
  const moment = changes[0]?.[2]
  expect(changes).toEqual([
    ['interactive', 0, moment],
    [0.021, 1, moment],
  ])
  output.close()
  expect(closed).toEqual(['interactive', 0.021])
})

test('after a calm while the store becomes smaller again, while nobody hears it', async () => {
  const { output, stores, standStill, becomeQuiet } = await open()
  await standStill(70)
  await standStill(70)
  await vi.advanceTimersByTimeAsync(2_400_000)
  expect(stores).toEqual(['interactive', 0.021])
  becomeQuiet()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(stores).toEqual(['interactive', 0.021, 'interactive'])
  output.close()
})

test('while others are at work on the outputs no second player is heard, and one that they closed stays closed', async () => {
  const waiting: (() => Promise<void>)[] = []
  const { output, stores, closed, standStill } = await open(async (step) => void waiting.push(step))
  await standStill()
  await standStill()
  expect([waiting.length, stores]).toEqual([1, ['interactive']])
  output.close()
  await waiting[0]?.()
  expect([stores, closed]).toEqual([['interactive'], ['interactive']])
})
