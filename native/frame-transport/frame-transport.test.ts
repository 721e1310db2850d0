import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { createBlackProvider } from '../output-view/black.ts'
import { loadOutputView } from '../output-view/index.ts'
import { loadFrameTransport } from './index.ts'

const transport = loadFrameTransport()

test('who follows something that is no provider hears of it at once', () => {
  expect(() => transport.follow('nobody', () => {})).toThrow('FRAME_PROVIDER_HANDLE_INVALID')
})

test('who has followed a provider to the end of his interest is kept by nobody', async () => {
  const black = createBlackProvider(loadOutputView(), 16, 16)
  function followOnce() {
    const owner: { end?: () => void } = {}
    owner.end = transport.follow(black, (frame) => {
      frame.release()
      owner.end?.()
    })
    return new WeakRef(owner)
  }
  const owner = followOnce()
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  await vi.waitFor(
    () => {
      collect()
      expect(owner.deref() === undefined).toBe(true)
    },
    { timeout: 10_000 },
  )
})
