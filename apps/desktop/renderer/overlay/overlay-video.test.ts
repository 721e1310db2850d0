import { expect, test } from 'vitest'
import { overlayVideoPosition } from './overlay-video.ts'

const clip = { trimStart: 1, trimEnd: null, duration: 0, loop: false, startedAt: 1000, effectRevision: 0 }

test.each([
  ['goes on since it was shown', {}, 5],
  ['stops at its last picture', { trimEnd: 4 }, 3.98],
  ['goes round', { trimEnd: 4, loop: true }, 2],
  ['begins when it was never shown', { startedAt: 0 }, 1],
  ['begins when the clocks disagree', { startedAt: 9000 }, 1],
])('a clip that is joined four seconds late %s', (_, fields, position) => {
  expect(overlayVideoPosition({ ...clip, ...fields }, 5000)).toBeCloseTo(position, 5)
})
