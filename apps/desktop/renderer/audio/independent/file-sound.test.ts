import { expect, onTestFinished, test, vi } from 'vitest'
import { createFileSound } from './file-sound.ts'

test('the repeating sound of a clip that was held up comes back to its picture', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const element = Object.assign(new EventTarget(), {
    duration: 4,
    currentTime: 0,
    paused: false,
    pause() {},
    load() {},
    removeAttribute() {},
  })
  const done = async () => undefined
  let place = 0
  let rate = 1
  let isPlaying = false
  const loop = {
    length: 4,
    output: { disconnect() {} },
    play: async ({ position }: { position: number }) => {
      place = position
      isPlaying = true
      return 0
    },
    pause: () => (isPlaying = false),
    isPlaying: () => isPlaying,
    position: () => place % 4,
    setRate: (next: number) => (rate = next),
    dispose: done,
  }
  const sound = createFileSound(
    { createElement: () => element } as never,
    '/clip.mp4',
    {
      setMediaPlaybackEnd() {},
      replaceMediaSound() {},
      pauseMediaElement: done,
      seekMediaElement: async (_, seek) => void seek(),
    },
    { openLoop: async () => loop as never, duration: 4 },
  )
  onTestFinished(sound.dispose)
  const range = { start: 0, end: Infinity, loop: true }
  await sound.align(range, 0, 0)
  sound.setRange(range, () => undefined)
  await vi.waitFor(() => expect(sound.isSafe()).toBe(true))
  const began = performance.now()
  vi.advanceTimersByTime(400)
  for (let look = 0; look < 400; look++) {
    vi.advanceTimersByTime(250)
    place += 0.25 * rate
    element.dispatchEvent(new Event('timeupdate'))
  }
  expect(Math.abs((performance.now() - began) / 1000 - place)).toBeLessThan(0.08)
})

test('a part of a file is repeated also when the file comes to its end before its time', async () => {
  const play = vi.fn(async () => undefined)
  const player = { duration: 4, currentTime: 0, paused: true, ended: false, play, pause() {}, load() {}, removeAttribute() {} }
  const element = Object.assign(new EventTarget(), player)
  const sound = createFileSound({ createElement: () => element } as never, '/film.m4a', { setMediaPlaybackEnd() {} } as never)
  onTestFinished(sound.dispose)
  sound.setRange({ start: 1, end: Infinity, loop: true }, () => undefined)
  await sound.play()
  Object.assign(element, { currentTime: 4, ended: true })
  element.dispatchEvent(new Event('timeupdate'))
  expect(element.currentTime).toBe(1)
  expect(play).toHaveBeenCalledTimes(2)
})
