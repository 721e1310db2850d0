import { expect, test } from 'vitest'
import { createPlayerTrackDecoder, type PlayerTrackDecoderOptions } from './player-track-decoder.ts'

class SoundElement extends EventTarget {
  duration = 10
  currentTime = 0
  error: object | null = null
  readonly read: string[] = []
  set src(address: string) {
    this.read.push(address)
    this.error = null
  }
  paused = true
  pause(): void {
    this.paused = true
  }
  load(): void {}
  removeAttribute(): void {}
  async play(): Promise<void> {
    if (this.error) throw new Error('The file can not be played')
    this.paused = false
    this.tell('play')
  }
  tell(name: string): void {
    if (name === 'error') this.error = {}
    this.dispatchEvent(new Event(name))
  }
}

function openDecoder(runtime: Partial<PlayerTrackDecoderOptions['audioRuntime']> = {}) {
  const elements: SoundElement[] = []
  const ended: string[] = []
  const nothing = () => {}
  const decoder = createPlayerTrackDecoder({
    document: {
      defaultView: { requestAnimationFrame: () => 1, cancelAnimationFrame: nothing },
      createElement: () => elements[elements.push(new SoundElement()) - 1],
    } as unknown as Document,
    audioRuntime: {
      bindMediaElement: nothing,
      unbindMediaElement: nothing,
      activatePlayback: async () => {},
      ...runtime,
    } as PlayerTrackDecoderOptions['audioRuntime'],
    files: { hold: nothing, letGo: nothing },
    openLoop: () => Promise.reject(new Error('Nothing repeats here')),
    onClock: nothing,
    onEnded: (trackId) => ended.push(trackId),
  })
  return { decoder, elements, ended }
}

test('a file that breaks off while it plays has ended and can be played again; one that can not be opened has not', async () => {
  const { decoder, elements, ended } = openDecoder()
  const early = decoder.preload('/damaged.mp3', { trackId: 'damaged', resource: null })
  elements[0]?.tell('error')
  await early
  const opened = decoder.prepare('/song.mp3', { trackId: 'song' })
  elements[1]?.tell('loadedmetadata')
  const sound = await opened
  await decoder.play(sound)
  sound.element.currentTime = 7
  elements[1]?.tell('error')
  expect(ended).toEqual(['song'])

  const again = decoder.play(sound)
  elements[1]?.tell('loadedmetadata')
  await again
  expect(sound.element.currentTime).toBe(7)
  expect(elements[1]?.read).toHaveLength(2)
})

test('a file that is played again while it still falls silent plays on', async () => {
  let silence = () => {}
  const { decoder, elements } = openDecoder({
    async pauseMediaElement(element, { stillWanted = () => true } = {}) {
      await new Promise<void>((resolve) => (silence = resolve))
      if (stillWanted()) element.pause()
    },
  })
  const opened = decoder.prepare('/song.mp3', { trackId: 'song' })
  elements[0]?.tell('loadedmetadata')
  const sound = await opened
  await decoder.play(sound)
  const paused = decoder.pause(sound)
  await decoder.play(sound)
  silence()
  await paused
  expect(sound.element.paused).toBe(false)
})
