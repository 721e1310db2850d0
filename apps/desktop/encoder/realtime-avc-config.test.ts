import { expect, test } from 'vitest'
import { makeRealtimeAvcConfig } from './realtime-avc-config.ts'

const profile = (width: number, height: number, fps: number, videoBitrateKbps = 6000) => ({
  width,
  height,
  fps,
  videoBitrateKbps,
})

test.each([
  [profile(1920, 1080, 60, 50_000), 'avc1.64002a'],
  [profile(1920, 1080, 30, 50_001), 'avc1.640034'],
  [profile(3840, 2160, 60), 'avc1.640034'],
  [profile(7680, 4320, 60), 'avc1.64003e'],
  // Exactly as many blocks as the highest level allows, in a frame and in a second.
  [profile(16_384, 2_176, 120), 'avc1.64003e'],
])('%o is %s', (wanted, codec) => {
  expect(makeRealtimeAvcConfig(wanted).codec).toBe(codec)
})

test.each([
  [profile(16_384, 2_192, 60), 'VIDEO_ENCODER_LEVEL_UNAVAILABLE'],
  [profile(1921, 1080, 60), 'VIDEO_ENCODER_PROFILE_INVALID'],
  [profile(1920, 1080, 121), 'VIDEO_ENCODER_PROFILE_INVALID'],
  [profile(1920, 1080, 60, 200_001), 'VIDEO_ENCODER_PROFILE_INVALID'],
])('%o is refused', (wanted, code) => {
  expect(() => makeRealtimeAvcConfig(wanted)).toThrow(code)
})
