import { expect, test, vi } from 'vitest'
import type { AudioMaterialEvent, AudioPlaybackState } from '#contracts/material/audio-material-event.ts'
import { testProject } from '#contracts/project/test-project.ts'
import { createPlayedProject } from '../image/played-images.ts'
import { createAudioMaterialService, type AudioPreparationRequest } from './audio-material-service.ts'

async function setUp() {
  const projectCoordinator = createPlayedProject()
  const release = vi.fn(async () => {})
  const prepareAudioSource = vi.fn(async (_request: AudioPreparationRequest) => ({
    audioSourceToken: 'token',
    duration: 180,
    resourceLease: { release },
  }))
  const service = createAudioMaterialService({
    locateFile: async (path) => path,
    projectCoordinator,
    idFactory: () => 'song',
    removeMaterial: async () => {},
    onMaterialChanged: async () => {},
    prepareAudioSource,
  })
  const events: AudioMaterialEvent[] = []
  service.subscribe((event) => void events.push(event))
  await service.importMaterial({ location: '/music/song <1>.mp3', catalogScope: 'studio' })
  return { service, events, prepareAudioSource, release, projectCoordinator }
}

test('a take goes on where the preview stood, on a player of its own', async () => {
  const { service, prepareAudioSource } = await setUp()
  service.clock({ materialId: 'song', surface: 'preview', position: 12.5, duration: 180, playing: false })
  const source = await service.resolveSceneSource('song', { surface: 'program', sourceSurface: 'preview' })
  expect(source?.presentation).toMatchObject({ position: 12.5, duration: 180, playing: true, audioSourceToken: 'token' })
  expect(prepareAudioSource.mock.calls[0]?.[0]).toMatchObject({ surface: 'program', forceNew: true })
  expect(decodeURIComponent(source?.presentation.url ?? '')).toContain('>song 1.mp3</text>')
})

test('a song gets another player when its composition is taken, not when that is only changed', async () => {
  const { service, prepareAudioSource } = await setUp()
  const compositionLayer = { key: 'window', playing: true, gainDb: 0 } as never
  for (const sourceSurface of ['preview', 'program'] as const)
    await service.resolveSceneSource('song', { surface: 'program', sourceSurface, compositionLayer })
  expect(prepareAudioSource.mock.calls.map(([{ forceNew }]) => forceNew)).toEqual([true, false])
})

test('a sound stays where the operator has it on Preview while what is on Program is changed', async () => {
  const { service } = await setUp()
  service.clock({ materialId: 'song', surface: 'preview', position: 30, duration: 180, playing: false })
  const scene = { revision: 2, previewMaterialId: 'song', programMaterialId: 'logo' }
  const previewPresentation = { kind: 'audio', position: 0, duration: 180, playing: false }
  const shown = { scene, previewPresentation, programPresentation: null, stages: ['program'] }
  service.commitScene({ type: 'scene.program.committed.v1', ...shown } as never)
  expect(service.playbackOn('song', 'preview')).toMatchObject({ position: 30 })
})

test('a take of a sound that stands at its end begins anew, though nobody knew its length before', async () => {
  const { service, projectCoordinator } = await setUp()
  const saved = structuredClone(projectCoordinator.snapshot()!)
  saved.workspace.materials[0]!.positions = { preview: 180 }
  projectCoordinator.activateNew(saved)
  await service.synchronizeProject(saved)
  const source = await service.resolveSceneSource('song', { surface: 'program', sourceSurface: 'preview' })
  expect(source?.presentation).toMatchObject({ position: 0, playing: true })
})

test('the workspaces hear where the sound of their stages is; that of the studio is seen without', async () => {
  const { service, events } = await setUp()
  const clock = { materialId: 'song', position: 3, duration: 180, playing: true } as const
  for (const surface of ['preview', 'program', 'physical-1', 'stream-program'] as const) service.clock({ ...clock, surface })
  expect(
    events.flatMap((event) =>
      'surface' in event && 'state' in event ? [[event.surface, (event.state as AudioPlaybackState).position]] : [],
    ),
  ).toEqual([
    ['physical-1', 3],
    ['stream-program', 3],
  ])
})

test('a sound that comes to its end on Program says so once; a looping one never does', async () => {
  const { service, events } = await setUp()
  const ended = { materialId: 'song', surface: 'program', position: 180, duration: 180, playing: false, ended: true } as const
  const count = () => events.filter(({ type }) => type === 'audio-material.playback.ended.v1').length
  service.clock({ ...ended, surface: 'stream-program' })
  service.clock(ended)
  service.clock(ended)
  expect(count()).toBe(1)
  service.clock({ ...ended, ended: false })
  await service.settings({ materialId: 'song', patch: { loop: true } })
  service.clock(ended)
  expect(count()).toBe(1)
})

test('a sound whose project was closed while the page loaded it is let go', async () => {
  const { service, prepareAudioSource, release, projectCoordinator } = await setUp()
  prepareAudioSource.mockImplementationOnce(async () => {
    projectCoordinator.activateNew(testProject())
    return { audioSourceToken: 'late', duration: 1, resourceLease: { release } }
  })
  await expect(service.resolveSceneSource('song')).rejects.toMatchObject({ code: 'MATERIAL_OPERATION_SUPERSEDED' })
  expect(release).toHaveBeenCalledTimes(1)
})
