// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createAudioPlayer, type AudioPlayerOptions } from './audio-player.ts'

test('a file that breaks off goes on from there however late it can be read, and one that was cut short from its beginning', async () => {
  const element = document.createElement('audio')
  Object.assign(element, { load() {}, play: async () => {} })
  const addresses = new Set<string>()
  Object.defineProperties(element, {
    error: { value: { message: 'gone' } },
    currentTime: { value: 0, writable: true },
    // Whatever is read anew begins at its beginning.
    src: {
      set(address: string) {
        expect(addresses).not.toContain(address)
        addresses.add(address)
        element.currentTime = 0
      },
    },
  })
  vi.spyOn(document, 'createElement').mockReturnValue(element)
  const options = { document, surface: 'program', materialId: 'song', location: '/song.wav', runtime: {} }
  const player = createAudioPlayer(options as unknown as AudioPlayerOptions)

  async function revive(answer = 'loadedmetadata'): Promise<number> {
    const revived = player.revive()
    element.dispatchEvent(new Event(answer))
    await revived.catch(() => undefined)
    return element.currentTime
  }
  element.currentTime = 40
  for (const answer of ['error', 'error', 'loadedmetadata']) expect(await revive(answer)).toBe(40)
  element.currentTime = 40.1
  expect(await revive()).toBe(0)
})
