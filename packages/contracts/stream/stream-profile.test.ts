import { expect, test } from 'vitest'
import { normalizeStreamProfile } from './stream-profile.ts'

const usual = { width: 1920, height: 1080, fps: 30, videoBitrateKbps: 6000, audioBitrateKbps: 192, gopSeconds: 2 }

test.each([
  [undefined, {}],
  [{ width: null, fps: undefined, more: 1 }, {}],
  [
    { width: '1280', height: '720', fps: '30' },
    { width: 1280, height: 720 },
  ],
  [
    { videoBitrateKbps: 100_000, gopSeconds: 1.5 },
    { videoBitrateKbps: 100_000, gopSeconds: 1.5 },
  ],
])('%j is a whole profile', (profile, changes) => {
  const normal = normalizeStreamProfile(profile)
  expect(normal).toStrictEqual({ ...usual, ...changes })
  expect(Object.isFrozen(normal)).toBe(true)
})

test.each([
  [null, 'STREAM_WIDTH_INVALID'],
  [{ width: 318, height: 0 }, 'STREAM_WIDTH_INVALID'],
  [{ width: 1921, height: 179 }, 'STREAM_HEIGHT_INVALID'],
  [{ width: 1921, fps: 24 }, 'STREAM_DIMENSIONS_EVEN_REQUIRED'],
  [{ width: 1920.5 }, 'STREAM_DIMENSIONS_EVEN_REQUIRED'],
  [{ fps: 24, videoBitrateKbps: 0 }, 'STREAM_FPS_INVALID'],
  [{ fps: '0x1e' }, 'STREAM_FPS_INVALID'],
  [{ videoBitrateKbps: 100_001, audioBitrateKbps: 0 }, 'STREAM_VIDEO_BITRATE_INVALID'],
  [{ audioBitrateKbps: 513, gopSeconds: 0 }, 'STREAM_AUDIO_BITRATE_INVALID'],
  [{ gopSeconds: 0.5 }, 'STREAM_GOP_INVALID'],
  [{ gopSeconds: true }, 'STREAM_GOP_INVALID'],
])('%j is refused', (profile, code) => {
  expect(() => normalizeStreamProfile(profile)).toThrow(new Error(code))
})
