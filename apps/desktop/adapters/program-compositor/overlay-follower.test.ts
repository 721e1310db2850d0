import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import { createOverlayFollower } from './overlay-follower.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const title = { ...normalizeOverlayDefinition({}, 1), visible: true, effectRevision: 0 }

/** Paints fail one after another with what is given. */
function openDesk(...failures: readonly Error[]) {
  const left = [...failures]
  const painted: number[] = []
  const state = { revision: 1, sessionGeneration: 1, slots: [title] }
  const follower = createOverlayFollower({
    snapshot: () => ({ ...state }),
    async paint(layers, revision) {
      await Promise.resolve()
      const failure = left.shift()
      if (failure) throw failure
      painted.push(revision, layers.length)
    },
    report: () => {},
  })
  return { follower, painted, state }
}

test.each([
  ['a busy machine did not paint in time', 'NATIVE_PROGRAM_OVERLAY_START_TIMEOUT'],
  ['was lost with its page', 'COMPOSITION_RENDERER_GONE'],
])('a title that %s comes without another press', async (_, code) => {
  const { follower, painted } = openDesk(codedError(code, 'late'))
  await follower.follow()
  expect(painted).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect(painted).toEqual([1, 1])
})

test('what is hidden while something else fails is hidden all the same', async () => {
  const { follower, painted, state } = openDesk(new Error('broken'))
  const following = follower.follow()
  Object.assign(state, { revision: 2, slots: [] })
  await Promise.all([following, follower.follow()])
  expect(painted).toEqual([2, 0])
})
