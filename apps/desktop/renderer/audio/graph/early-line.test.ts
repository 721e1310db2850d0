import { expect, test, vi } from 'vitest'
import { earlyLine } from './early-line.ts'

vi.mock('./open-mix-line.ts', () => ({ openMixLine: async () => ({ node: {}, close() {} }) }))

test.each([
  ['that rests when the device opens', true, [true], [true, true]],
  ['that plays when the device opens', false, [], [true]],
])('what is in store of a song %s is not heard after its pause', async (_, paused, before, after) => {
  const element = Object.assign(new EventTarget(), { paused })
  const told: boolean[] = []
  const context = { state: 'running' } as AudioContext
  const tell = (plays: boolean) => void told.push(plays)
  await earlyLine({} as AudioNode, element as HTMLMediaElement).playAt(context, new SharedArrayBuffer(8), tell)
  element.dispatchEvent(new Event('pause'))
  expect(told).toEqual(before)
  element.dispatchEvent(new Event('playing'))
  expect(told).toEqual(after)
})
