import { expect, test } from 'vitest'
import type { Material } from '#contracts/project/project-document.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createPhysicalAudioNotices, type PhysicalAudioNotice } from './physical-audio-notices.ts'

/** A film on the first further output, which has played for seven seconds whenever somebody asks. */
function openNotices() {
  const film = (settings: object) => ({ id: 'film', kind: 'video', settings }) as unknown as Material
  const program = { kind: 'video', materialId: 'film', settings: {}, playing: true } as unknown as ScenePresentation
  const at = {
    isOpen: true,
    isStreamed: false,
    program: program as ScenePresentation | null,
    material: film({ volume: 50 }) as Material | undefined,
    playback: { position: 7, playing: true, ended: false },
    time: 1000,
  }
  const sent: PhysicalAudioNotice[] = []
  const switched: string[] = []
  const audio = createPhysicalAudioNotices({
    programOf: (id) => (id === 'physical-1' ? at.program : null),
    isLive: () => at.isOpen,
    isStreamed: () => at.isStreamed,
    material: () => at.material,
    playbackOn: () => at.playback,
    owners: () => [{ plays: () => true, set: ({ materialId }, on) => switched.push(`${materialId} ${on ? 'on' : 'off'}`) }],
    send: (notice) => notice.id === 'physical-1:1' && sent.push(notice),
    onError: (error) => expect.fail(String(error)),
    now: () => at.time,
  })
  /** What is told after a change, if anything is. */
  const turn = (change: Partial<typeof at>) => {
    sent.length = 0
    Object.assign(at, change)
    audio.refresh()
    return sent.map(({ playing, position, startedAt, material }) => [playing, position, startedAt, material?.settings])
  }
  return { audio, film, turn, switched }
}

test('the program of a closed output is heard by whoever streams it, and in the room only once the output shows it', () => {
  const { turn } = openNotices()
  const audioRoutes = { air: false, record: true, stream: true, monitor: true, conference: true }
  expect(turn({ isOpen: false })).toEqual([[false, 7, 1000, undefined]])
  expect(turn({ isStreamed: true })).toEqual([[true, 7, 1000, { volume: 50, audioRoutes }]])
  expect(turn({ isOpen: true })).toEqual([[true, 7, 1000, { volume: 50 }]])
  expect(turn({ isOpen: false, isStreamed: false })).toEqual([[false, 7, 1000, undefined]])
})

test('a change is told once, and what plays goes on where it is unless it was moved', async () => {
  const { audio, film, turn, switched } = openNotices()
  turn({})
  const later = { time: 5000, playback: { position: 11, playing: true, ended: false } }
  expect(turn(later)).toEqual([])
  expect(turn({ material: film({ volume: 20, muted: true }) })).toEqual([[true, 7, 1000, { volume: 20, muted: true }]])
  expect(turn({ material: film({ loop: true }) })).toEqual([[true, 11, 5000, { loop: true }]])

  turn({ time: 6000, playback: { position: 3, playing: false, ended: false } })
  audio.move('physical-1', 'another')
  expect(turn({})).toEqual([])
  audio.move('physical-1', 'film')
  expect(turn({ material: film({}) })).toEqual([[false, 3, 6000, {}]])
  await Promise.resolve()
  switched.length = 0

  for (const id of ['another', 'film']) audio.findAgain(id)
  await Promise.resolve()
  expect(switched.splice(0)).toEqual(['film on'])

  // Another project is open.
  expect(turn({ material: undefined })).toEqual([[false, 3, 6000, undefined]])
  await Promise.resolve()
  expect(switched).toEqual(['film off'])
})
