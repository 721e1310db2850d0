import { expect, test } from 'vitest'
import { normalizeStreamProfile } from '#contracts/stream/stream-profile.ts'
import { lowerProfile, raiseProfile, type LoweringReason } from './stream-quality.ts'

const profileOf = (text: string) => {
  const [width, height, fps, videoBitrateKbps] = text.split(/\D/).map(Number)
  return normalizeStreamProfile({ width, height, fps, videoBitrateKbps })
}
const nameOf = (profile: ReturnType<typeof profileOf> | undefined) =>
  profile && `${profile.width}x${profile.height}@${profile.fps}:${profile.videoBitrateKbps}`

/** Every step until there is none. */
function wayDown(configured: string, reason: LoweringReason = 'network'): readonly (string | undefined)[] {
  const wanted = profileOf(configured)
  const steps = []
  for (let now = lowerProfile(wanted, wanted, reason); now; now = lowerProfile(now, wanted, reason)) steps.push(nameOf(now))
  return steps
}

test('a slow network lowers the bit rate first, then the frame rate, then the picture', () => {
  expect(wayDown('1920x1080@60:6000')).toEqual([
    ...[4700, 3650, 2850, 2200, 2000].map((kbps) => `1920x1080@60:${kbps}`),
    '1920x1080@30:2000',
    '1280x720@30:2000',
    '854x480@30:2000',
    '640x360@30:2000',
  ])
  expect(wayDown('1280x720@30:2500')).toEqual([
    ...[1950, 1500, 1150, 900, 833].map((kbps) => `1280x720@30:${kbps}`),
    '854x480@30:833',
    '640x360@30:833',
  ])
})

test.each([
  ['1920x1080@60:6000', '1920x1080@30:3300'],
  ['1920x1080@30:6000', '1280x720@30:3300'],
  ['3840x2160@50:20000', '3840x2160@25:11000'],
  ['3840x2160@25:600', '1280x720@25:500'],
  ['1080x1920@30:6000', '720x1280@30:3300'],
  ['7680x400@30:6000', '3456x180@30:3300'],
  ['640x360@30:6000', undefined],
  ['320x180@30:6000', undefined],
])('an encoder that can not keep up with %s gets %s', (configured, lowered) => {
  expect(wayDown(configured, 'encoder')[0]).toBe(lowered)
})

test('what was lowered comes back: the format at once, the bit rate in steps', () => {
  const wanted = profileOf('1920x1080@60:6000')
  expect(raiseProfile(profileOf('640x360@30:2000'), wanted)).toBe(wanted)
  const steps = [profileOf('1920x1080@60:2000')]
  while (steps.at(-1)!.videoBitrateKbps < 6000) steps.push(raiseProfile(steps.at(-1)!, wanted))
  expect(steps.map(({ videoBitrateKbps }) => videoBitrateKbps)).toEqual([2000, 2500, 3150, 3950, 4950, 6000])
})
