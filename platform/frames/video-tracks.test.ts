import { expect, test, vi } from 'vitest'
import type { PageLink } from '../page/page-link.ts'
import { openVideoTracks } from './video-tracks.ts'

class PlayedWorker extends EventTarget {
  static readonly files: number[] = []
  static last: PlayedWorker
  constructor() {
    super()
    PlayedWorker.last = this
  }
  postMessage({ slotBytes }: { readonly slotBytes?: number }): void {
    if (slotBytes !== undefined) PlayedWorker.files.push(slotBytes)
  }
  terminate() {}
}

const camera = (width: number, height: number) => {
  const track = { readyState: 'live', getSettings: () => ({ width, height }), clone: () => track, stop() {} }
  return track as unknown as MediaStreamTrack
}

test('a camera gets a file for its pictures when it is wanted, and another one when that is too small or was lost', () => {
  vi.stubGlobal('Worker', PlayedWorker)
  vi.stubGlobal('MediaStreamTrackProcessor', class {})
  const listeners: ((payload: unknown) => void)[] = []
  const link = { on: (_channel: string, listen: (payload: unknown) => void) => listeners.push(listen), send() {} }
  const onLost = vi.fn()
  const offer = openVideoTracks(link as unknown as PageLink).offer('camera', onLost)
  offer.follow(camera(1920, 1080))
  for (const listen of listeners) listen({ name: 'camera', wanted: true })
  offer.follow(camera(3840, 2160))
  const usual = 4096 * 2304 * 4
  expect(PlayedWorker.files).toEqual([usual])
  offer.follow(camera(4160, 3120))
  expect(PlayedWorker.files).toEqual([usual, 4160 * 3120 * 4])
  PlayedWorker.last.dispatchEvent(new Event('error'))
  expect(onLost).toHaveBeenCalledOnce()
  offer.follow(camera(1920, 1080))
  expect(PlayedWorker.files).toHaveLength(3)
})
