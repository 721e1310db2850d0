import { expect, test } from 'vitest'
import { earlyLine } from './early-line.ts'

const openLine = async () => ({ node: {} as AudioNode, heardAt: () => 0, silence: () => 0, close() {} })

test.each([
  ['that rests when the device opens', true, [true], [true, true]],
  ['that plays when the device opens', false, [], [true]],
])('what is in store of a song %s is not heard after its pause', async (_, paused, before, after) => {
  const element = Object.assign(new EventTarget(), { paused })
  const told: boolean[] = []
  const context = { state: 'running' } as AudioContext
  const tell = (plays: boolean) => void told.push(plays)
  const sound = earlyLine({} as AudioNode, element as HTMLMediaElement, openLine)
  await sound.playAt(context, new SharedArrayBuffer(8), tell)
  element.dispatchEvent(new Event('pause'))
  expect(told).toEqual(before)
  element.dispatchEvent(new Event('playing'))
  expect(told).toEqual(after)
})
