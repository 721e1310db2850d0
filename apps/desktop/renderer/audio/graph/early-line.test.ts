import { expect, test, vi } from 'vitest'
import { earlyLine } from './early-line.ts'

class FakeGain {
  readonly gain = {}
  readonly context
  constructor(context: unknown) {
    this.context = context
  }
  connect(next: unknown) {
    return next
  }
}
vi.stubGlobal('GainNode', FakeGain)

const openLine = async () => ({ node: new FakeGain({}) as unknown as AudioNode, heardAt: () => 0, silence: () => 0, close() {} })

test.each([
  ['that rests when the device opens', true, [true], [true, true]],
  ['that plays when the device opens', false, [], [true]],
])('what is in store of a song %s is not heard after its pause', async (_, paused, before, after) => {
  const element = Object.assign(new EventTarget(), { paused })
  const told: boolean[] = []
  const end = { entrance: new FakeGain({ state: 'running' }) as unknown as GainNode, output: undefined, liveHeardAt: () => 0 }
  const sound = earlyLine({} as AudioNode, element as HTMLMediaElement, openLine)
  sound.openRoad(end, (plays) => void told.push(plays))
  await Promise.resolve()
  element.dispatchEvent(new Event('pause'))
  expect(told).toEqual(before)
  element.dispatchEvent(new Event('playing'))
  expect(told).toEqual(after)
})
