/*
 * Checks when an output gives up the hardware encoder for the one beside it.
 */
import { expect, test } from 'vitest'
import { macVideoEncoderProfile } from './mac-video-encoder-profile.ts'

const profile = (size: string, fps: number) => {
  const [width = 0, height = 0] = size.split('x').map(Number)
  return { width, height, fps, videoBitrateKbps: 6000 }
}

// The refused cases each break one condition: frame rate, longest side, pixel count of the peer,
// or the output's own size.
test.each([
  ['1920x1080', '3840x2160', 60, true],
  ['1080x1920', '2160x3840', 60, true],
  ['1280x720', '4096x2160', 60, true],
  ['1920x1080', '3840x2160', 50, false],
  ['1920x1080', '7680x4320', 60, false],
  ['1920x1080', '2560x1440', 60, false],
  ['2560x1440', '3840x2160', 60, false],
])('%s beside %s at %d: software %s', (own, peer, fps, isSoftware) => {
  const wanted = profile(own, 30)
  const shared = macVideoEncoderProfile(wanted, profile(peer, fps))
  expect(shared).toEqual(isSoftware ? { ...wanted, hardwareAcceleration: 'software' } : wanted)
})

test('an output by itself has the hardware', () => {
  const wanted = profile('1920x1080', 60)
  // The very same object comes back, not a copy.
  expect(macVideoEncoderProfile(wanted, undefined)).toBe(wanted)
})
