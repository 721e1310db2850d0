import { expect, test, vi } from 'vitest'
import type { VideoEvent } from '#contracts/video/video-event.ts'
import { tellStoppedFilms } from './tell-stopped-films.ts'

const material = { id: 'film', name: 'opening.mp4', kind: 'video' }

test.each(['program', 'physical-1', 'stream-program'])(
  'a film that stops by itself on "%s" is named, one that stood is not',
  (surface) => {
    const warn = vi.fn<(message: string) => void>()
    let listener = (_event: VideoEvent) => {}
    tellStoppedFilms({ events: { subscribe: (follow) => ((listener = follow), () => {}) }, warn })
    const stands = (playing: boolean) =>
      listener({ type: 'video.position.changed.v1', surface, material, state: { position: 3, playing } } as never)
    const lose = () => listener({ type: 'video.runtime.failed.v1', surface, materialId: 'film' } as never)

    stands(true)
    lose()
    expect(warn.mock.calls).toEqual([[expect.stringContaining('«opening.mp4»')]])
    stands(false)
    lose()
    expect(warn).toHaveBeenCalledOnce()
  },
)
