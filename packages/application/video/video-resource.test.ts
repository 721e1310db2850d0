import { expect, test } from 'vitest'
import { DEFAULT_VIDEO_SETTINGS } from '#contracts/video/video-settings.ts'
import { sourceRange } from './video-resource.ts'

test('a film that took the place of a longer one plays whole when it ends before the range of that begins', () => {
  const probe = { duration: 4, frameRate: { numerator: 25, denominator: 1 } }
  const settings = { ...DEFAULT_VIDEO_SETTINGS, trimStart: 6, trimEnd: 8 }
  expect(sourceRange(settings, probe as never)).toEqual({ start: 0, end: 4 })
})
