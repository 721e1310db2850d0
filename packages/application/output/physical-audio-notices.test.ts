import { expect, test } from 'vitest'
import type { Material } from '#contracts/project/project-document.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createPhysicalAudioNotices, type PhysicalAudioNotice } from './physical-audio-notices.ts'

test('the program of a closed output is heard by whoever streams it, and in the room only once the output is open', () => {
  const film = { id: 'film', kind: 'video', settings: { volume: 50 } } as unknown as Material
  const program = { kind: 'video', materialId: 'film', settings: film.settings, playing: true } as unknown as ScenePresentation
  const at = { isOpen: false, isStreamed: false }
  const sent: PhysicalAudioNotice[] = []
  const audio = createPhysicalAudioNotices({
    isLive: () => at.isOpen,
    isStreamed: () => at.isStreamed,
    material: () => film,
    positionOf: () => 7,
    owners: () => [],
    send: (notice) => sent.push(notice),
    onError: (error) => expect.fail(String(error)),
  })
  const turn = (change: Partial<typeof at>) => {
    Object.assign(at, change)
    audio.refresh()
    const { playing, position, material } = sent.at(-1)!
    return { playing, position, settings: material?.settings }
  }
  audio.notify('physical-1', program)
  expect(turn({})).toEqual({ playing: false, position: 0 })
  const audioRoutes = { air: false, record: true, stream: true, monitor: true, conference: true }
  expect(turn({ isStreamed: true })).toEqual({ playing: true, position: 7, settings: { volume: 50, audioRoutes } })
  expect(turn({ isOpen: true })).toEqual({ playing: true, position: 7, settings: { volume: 50 } })
  expect(turn({ isOpen: false, isStreamed: false })).toEqual({ playing: false, position: 7 })
})
