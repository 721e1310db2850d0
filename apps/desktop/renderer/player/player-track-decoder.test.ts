import { expect, test } from 'vitest'
import { createPlayerTrackDecoder, type PlayerTrackDecoderOptions } from './player-track-decoder.ts'

class SoundElement extends EventTarget {
  duration = 10
  pause(): void {}
  load(): void {}
  removeAttribute(): void {}
  async play(): Promise<void> {
    this.tell('play')
  }
  tell(name: string): void {
    this.dispatchEvent(new Event(name))
  }
}

test('a file that breaks off while it plays has ended, one that can not be opened has not', async () => {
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
    } as unknown as PlayerTrackDecoderOptions['audioRuntime'],
    files: { hold: nothing, letGo: nothing },
    onClock: nothing,
    onEnded: (trackId) => ended.push(trackId),
  })
  const early = decoder.preload('/damaged.mp3', { trackId: 'damaged', resource: null })
  elements[0]?.tell('error')
  await early
  const opened = decoder.prepare('/song.mp3', { trackId: 'song' })
  elements[1]?.tell('loadedmetadata')
  await decoder.play(await opened)
  elements[1]?.tell('error')
  expect(ended).toEqual(['song'])
})
