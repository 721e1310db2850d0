import { expect, onTestFinished, test, vi } from 'vitest'
import { followOverlayVideo, overlayVideoPosition } from './overlay-video.ts'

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

test.each([25, 60])('a range ends with its last picture, at %i a second', (rate) => {
  let tell = (_now: number, _picture: { readonly mediaTime: number }) => {}
  let isPaused = false
  const video = {
    addEventListener() {},
    async play() {},
    pause: () => (isPaused = true),
    requestVideoFrameCallback: (callback: typeof tell) => (tell = callback),
    currentTime: 0,
  }
  followOverlayVideo(video as unknown as HTMLVideoElement, { ...clip, trimEnd: 2 })
  let picture = rate
  for (; !isPaused; picture++) {
    video.currentTime = picture / rate
    tell(0, { mediaTime: video.currentTime })
  }
  expect(picture).toBe(2 * rate)
})

test.each([
  ['a whole clip', { trimStart: 0, duration: 4 }],
  ['a range', { trimStart: 1, trimEnd: 3 }],
  ['a clip that plays once', { trimStart: 0, duration: 100, loop: false }],
])('%s, losing time whenever it begins, is in step with its sound also after a minute', (_, fields) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const shown = { ...clip, loop: true, ...fields, startedAt: Date.now() }
  let tell = (_now: number, _picture: { readonly mediaTime: number }) => {}
  let place = 0
  let standsFor = 0
  const video = {
    addEventListener() {},
    async play() {},
    requestVideoFrameCallback: (callback: typeof tell) => (tell = callback),
    HAVE_CURRENT_DATA: 2,
    readyState: 4,
    playbackRate: 1,
    loop: false,
    set currentTime(seconds: number) {
      place = seconds
      standsFor = 3
    },
  }
  followOverlayVideo(video as unknown as HTMLVideoElement, shown)
  for (let picture = 0; picture < 61 * 25; picture++) {
    vi.advanceTimersByTime(40)
    if (standsFor-- > 0) continue
    place += 0.04 * video.playbackRate
    if (video.loop && place >= 4) video.currentTime = 0
    tell(0, { mediaTime: place })
  }
  expect(Math.abs(place - overlayVideoPosition(shown, Date.now()))).toBeLessThan(0.1)
})
