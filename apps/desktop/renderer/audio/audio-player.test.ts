// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createAudioPlayer, type AudioPlayerOptions } from './audio-player.ts'

test('a file that breaks off goes on from there once it can be read, and one that was cut short from its beginning', async () => {
  const element = document.createElement('audio')
  Object.assign(element, { load() {}, play: async () => {} })
  Object.defineProperties(element, { error: { value: { message: 'gone' } }, currentTime: { value: 40, writable: true } })
  vi.spyOn(document, 'createElement').mockReturnValue(element)
  const options = { document, surface: 'program', materialId: 'song', location: '/song.wav', runtime: {} }
  const player = createAudioPlayer(options as unknown as AudioPlayerOptions)

  async function breakOff(): Promise<number> {
    const revived = player.revive()
    element.dispatchEvent(new Event('loadedmetadata'))
    await revived
    return element.currentTime
  }
  expect(await breakOff()).toBe(40)
  element.currentTime = 40.1
  expect(await breakOff()).toBe(0)
})
