import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { FILE_SILENCE } from '#contracts/material/file-silence.ts'
import type { ImageFolderEvent } from '#contracts/material/image-folder-event.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { removeMaterialsFromProject } from '#domain/scene/remove-materials.ts'
import type { ProgramCommittedEvent } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createPlayedImages, createPlayedProject, playedFolders } from '../image/played-images.ts'
import { createImageFolderMaterialService } from './image-folder-material-service.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function desk(materials: Material[] = [], random = () => 0) {
  const projectCoordinator = createPlayedProject(materials)
  const images = createPlayedImages()
  const events: ImageFolderEvent[] = []
  const onMaterialChanged = vi.fn<(id: string, surface: MaterialSurface, options: object) => unknown>()
  let ids = 0
  const service = createImageFolderMaterialService({
    folders: playedFolders,
    images: images.source,
    projectCoordinator,
    idFactory: () => `show ${(ids += 1)}`,
    onMaterialChanged,
    removeMaterial: async () => {},
    random,
  })
  service.subscribe((event) => void events.push(event))
  const select = (index: number, surface: MaterialSurface = 'program', purpose?: 'scrub-preview') =>
    service.selectItem({ materialId: 'show 1', index, surface, purpose })
  const control = (action: 'play' | 'pause' | 'stop' | 'restart') =>
    service.controlPlayback({ materialId: 'show 1', action, surface: 'program' })
  const change = (patch: object) => service.updateSettings({ materialId: 'show 1', patch })
  const program = () => service.getSurfaceState('show 1', 'program')
  /** The scene after a take, as the coordinator tells it. */
  function commit(programMaterialId: string | null, index = 1, how: Partial<ProgramCommittedEvent> = {}): void {
    const programPresentation = { kind: 'image-folder', index } as unknown as ScenePresentation
    const scene = { revision: 1, previewMaterialId: null, programMaterialId }
    const event = { type: 'scene.program.committed.v1', scene, programPresentation, previewPresentation: null, ...how }
    service.commitScene(event as ProgramCommittedEvent)
    service.handleProgramChange(programMaterialId)
  }
  return { projectCoordinator, images, events, onMaterialChanged, service, select, control, change, program, commit }
}

async function deskWith(count: number, random?: () => number) {
  const all = desk([], random)
  await all.service.importFolder({ location: `/trip ${count}` })
  return all
}

test('a folder is a show of numbered pictures, each surface on its own', async () => {
  const { service, select, onMaterialChanged, change } = await deskWith(200)
  change({ transitionType: 'fade', transitionDurationMs: 700 })
  await select(7, 'preview')
  expect(onMaterialChanged).toHaveBeenLastCalledWith('show 1', 'preview', {
    transition: { type: 'fade-black', durationMs: 700 },
  })
  expect(
    (await service.resolveSceneSource('show 1', { surface: 'program', sourceSurface: 'preview' }))?.presentation,
  ).toMatchObject({
    index: 7,
    count: 200,
    url: 'lyr-image-folder://frame/show%201/program/7',
  })
  expect(service.getSurfaceState('show 1', 'program')).toEqual({ index: 1, count: 200, playing: false })
  expect(service.getRuntimeLocation('show 1', 'program', 7)).toBe('/trip 200/7.png')
  expect(service.getRuntimeLocation('show 1', 'program', 99)).toBeUndefined()
  await expect(select(201)).rejects.toMatchObject({ code: 'IMAGE_FOLDER_INDEX_OUT_OF_RANGE' })
})

test('searching looks at pictures without turning to them, and prepares only where the operator stops', async () => {
  const { images, service, select, onMaterialChanged } = await deskWith(200)
  images.hold('/trip 200/10.png')
  const searched = Promise.allSettled([10, 11, 12, 13, 14].map((index) => select(index, 'preview', 'scrub-preview')))
  images.letGo('/trip 200/10.png')
  expect((await searched).map(({ status }) => status)).toEqual([...Array<string>(4).fill('rejected'), 'fulfilled'])
  expect(images.prepared.slice(1)).toEqual(['/trip 200/10.png', '/trip 200/14.png'])
  expect(onMaterialChanged).toHaveBeenCalledExactlyOnceWith('show 1', 'preview', { transition: { type: 'cut', durationMs: 0 } })
  expect((await service.resolveSceneSource('show 1'))?.presentation).toMatchObject({
    index: 14,
    settings: { transitionType: 'cut' },
  })
  expect(service.getSurfaceState('show 1', 'preview')?.index).toBe(1)
})

test('a picture that takes long holds up nothing else', async () => {
  const { images, select, control, program } = await deskWith(9)
  await select(2)
  images.hold('/trip 9/7.png')
  const heavy = expect(select(7)).rejects.toMatchObject({ code: 'IMAGE_FOLDER_SELECTION_SUPERSEDED' })
  // Its neighbour is not ready either, the first is.
  const light = select(5)
  await vi.advanceTimersByTimeAsync(300)
  await light
  expect(program()?.index).toBe(5)
  await control('stop')
  expect(program()?.index).toBe(1)
  images.letGo('/trip 9/7.png')
  await heavy
  expect(program()?.index).toBe(1)
})

test('a surface that can not be refreshed stays on its picture', async () => {
  const { select, onMaterialChanged, program } = await deskWith(3)
  onMaterialChanged.mockRejectedValueOnce(new Error('SCENE_CANDIDATE_STALE'))
  await expect(select(2)).rejects.toThrow('SCENE_CANDIDATE_STALE')
  expect(program()?.index).toBe(1)
})

test('a picture that is turned to while the one before it comes to its stage is next', async () => {
  const { service, select, commit } = await deskWith(9)
  for (const surface of ['program', 'stream-program'] as const) await select(5, surface)
  commit('show 1', 4, { refreshedMaterialId: 'show 1' })
  const scene = { previewMode: 'mirror', previewMaterialId: null, liveMode: 'custom', liveMaterialId: 'show 1' } as const
  const livePresentation = { kind: 'image-folder', index: 4 } as unknown as ScenePresentation
  service.commitStreamScene({ type: 'stream.scene.surface.refreshed.v1', scene, livePresentation })
  expect(service.snapshotPositions()['show 1']).toMatchObject({ program: 5, 'stream-program': 5 })
})

test('only the first picture, those on a surface and the last few stay prepared', async () => {
  const { images, select } = await deskWith(100)
  await select(50, 'physical-2')
  for (let index = 2; index <= 30; index++) await select(index)
  await vi.advanceTimersByTimeAsync(0)
  expect(images.alive.size).toBe(8)
  expect([...images.alive]).toEqual(expect.arrayContaining(['/trip 100/1.png', '/trip 100/50.png', '/trip 100/30.png']))
})

test('a playing show turns by time, stops at its end and begins again when it loops', async () => {
  const { control, change, program, events } = await deskWith(3)
  change({ intervalMs: 1000 })
  await control('play')
  await vi.advanceTimersByTimeAsync(2_050)
  expect(program()).toEqual({ index: 3, count: 3, playing: true })
  expect(events.at(-1)).toMatchObject({ type: 'image-folder.item.changed.v1', frame: { index: 3 }, playing: true })
  await vi.advanceTimersByTimeAsync(1_000)
  expect(program()).toEqual({ index: 3, count: 3, playing: false })
  expect(events.at(-1)).toMatchObject({ type: 'image-folder.playback.changed.v1', playing: false, surface: 'program' })

  change({ loop: true })
  await control('play')
  await vi.advanceTimersByTimeAsync(1_050)
  expect(program()).toEqual({ index: 1, count: 3, playing: true })
  await control('stop')
  await vi.advanceTimersByTimeAsync(5_000)
  expect(program()).toEqual({ index: 1, count: 3, playing: false })
})

test('a show that can not go back to its first picture goes on, or ends, where it stands', async () => {
  const { control, change, program, select, events, onMaterialChanged } = await deskWith(9)
  change({ intervalMs: 1000 })
  await select(4)
  await control('play')
  onMaterialChanged.mockRejectedValueOnce(new Error('gone'))
  await expect(control('restart')).rejects.toThrow('gone')
  await vi.advanceTimersByTimeAsync(1_010)
  expect(program()).toMatchObject({ index: 5, playing: true })
  onMaterialChanged.mockRejectedValueOnce(new Error('gone'))
  await expect(control('stop')).rejects.toThrow('gone')
  expect(events.at(-1)).toMatchObject({ type: 'image-folder.playback.changed.v1', playing: false, frame: { index: 5 } })
})

test('a random show repeats nothing before it has shown all', async () => {
  const { control, change, program, select } = await deskWith(5, () => 0.4)
  change({ intervalMs: 1000, shuffle: true, loop: true })
  await select(3)
  await control('play')
  const seen: unknown[] = []
  for (let step = 0; step < 8; step++) {
    await vi.advanceTimersByTimeAsync(1_000)
    seen.push(program()?.index)
  }
  expect(new Set([3, ...seen.slice(0, 4)]).size).toBe(5)
  expect(new Set(seen.slice(3)).size).toBe(5)
})

test('a show goes on from where the operator turned, and ends when none can be shown', async () => {
  const { images, control, change, program, select, events } = await deskWith(9)
  change({ intervalMs: 1000 })
  await control('play')
  images.hold('/trip 9/2.png')
  await vi.advanceTimersByTimeAsync(1_010)
  const selected = select(5)
  images.letGo('/trip 9/2.png')
  await selected
  expect(program()).toMatchObject({ index: 5, playing: true })
  await vi.advanceTimersByTimeAsync(1_050)
  expect(program()).toMatchObject({ index: 6, playing: true })

  vi.spyOn(images.source, 'prepare').mockRejectedValue(new Error('Диск отключён.'))
  await vi.advanceTimersByTimeAsync(2_000)
  expect(program()).toMatchObject({ playing: false })
  expect(events.slice(-2)).toMatchObject([
    { type: 'image-folder.failed.v1', surface: 'program', error: { code: 'IMAGE_FOLDER_PLAYBACK_FAILED' } },
    { type: 'image-folder.playback.changed.v1', playing: false },
  ])
})

test('a playing show leaves its turn to the picture that the operator has chosen', async () => {
  const { images, control, change, program, select, onMaterialChanged } = await deskWith(9)
  change({ intervalMs: 1000 })
  await control('play')
  images.hold('/trip 9/7.png')
  const chosen = select(7)
  await vi.advanceTimersByTimeAsync(1_010)
  images.letGo('/trip 9/7.png')
  await chosen
  expect(program()).toMatchObject({ index: 7, playing: true })
  await vi.advanceTimersByTimeAsync(1_000)
  expect(program()).toMatchObject({ index: 8, playing: true })

  onMaterialChanged.mockImplementationOnce(() => new Promise((resolve) => setTimeout(resolve, 1_500)))
  void select(3)
  await vi.advanceTimersByTimeAsync(1_600)
  expect(program()).toMatchObject({ index: 3, playing: true })
})

test('a damaged picture is named and passed over, by a running show and by the operator who steps through', async () => {
  const { images, control, change, program, select, events } = await deskWith(4)
  const { prepare } = images.source
  vi.spyOn(images.source, 'prepare').mockImplementation((path) => prepare(path === '/trip 4/3.png' ? '/bad' : path))
  change({ intervalMs: 1000 })
  await select(2)
  await control('play')
  await vi.advanceTimersByTimeAsync(1_050)
  expect(program()).toMatchObject({ index: 4, playing: true })
  expect(events.filter(({ type }) => type === 'image-folder.failed.v1')).toMatchObject([
    { surface: 'program', error: { code: 'IMAGE_FOLDER_PICTURE_DAMAGED', message: 'Изображение «3.png» повреждено.' } },
  ])
  await control('pause')
  await select(3)
  expect(program()?.index).toBe(2)
  await select(3)
  expect(program()?.index).toBe(4)
  await select(1)
  await expect(select(3)).rejects.toThrow('«3.png»')
  expect(program()?.index).toBe(1)
})

test('a picture that is deleted after it was made ready is passed over, too', async () => {
  const { service, images, control, change, program, select, onMaterialChanged } = await deskWith(4)
  onMaterialChanged.mockImplementation((id, surface) => service.resolveSceneSource(id, { surface }))
  change({ intervalMs: 1000, loop: true })
  await control('play')
  await vi.advanceTimersByTimeAsync(4_100)
  images.lost.add('/trip 4/3.png')
  await vi.advanceTimersByTimeAsync(2_000)
  expect(program()).toMatchObject({ index: 4, playing: true })
  await control('pause')
  await select(3)
  expect(program()?.index).toBe(2)
})

test.each([{ loop: true }, { shuffle: true }])('a disk that takes its time costs a show no picture: %j', async (order) => {
  const { images, control, change, select, events, onMaterialChanged } = await deskWith(9)
  change({ intervalMs: 1000, ...order })
  await select(4)
  await control('play')
  const heard = new Promise((resolve) => setTimeout(resolve, 3_500)).then(() => disk.mockRestore())
  const silence = Object.assign(codedError(FILE_SILENCE, 'Диск не отвечает.'), { heard })
  const disk = vi.spyOn(images.source, 'prepare').mockRejectedValue(silence)
  await expect(select(7)).rejects.toBe(silence)
  // Its next picture is known, but the stage has yet to read it.
  onMaterialChanged.mockRejectedValueOnce(silence)
  await vi.advanceTimersByTimeAsync(13_000)
  const shown = events.flatMap((event) => (event.type === 'image-folder.item.changed.v1' ? event.frame?.index : []))
  expect(new Set(shown.slice(0, 9)).size).toBe(9)
})

test('a folder that plays by itself starts on Program from the picture taken there, and ends when it leaves', async () => {
  const { change, program, commit, events } = await deskWith(9)
  change({ autoplay: true, intervalMs: 1000 })
  commit('show 1', 4)
  expect(program()).toMatchObject({ index: 4, playing: true })
  commit('something else')
  expect(program()).toMatchObject({ playing: false })
  expect(events.slice(-2).map(({ playing }) => playing)).toEqual([true, false])
  await vi.advanceTimersByTimeAsync(9_000)
  expect(program()).toMatchObject({ index: 4 })
})

test('the stream and physical outputs lead their own shows', async () => {
  const { service, change } = await deskWith(9)
  change({ autoplay: true })
  const state = (surface: MaterialSurface) => service.getSurfaceState('show 1', surface)
  const shown = (playing: boolean) => ({ kind: 'image-folder', index: 3, playing }) as unknown as ScenePresentation
  const stages = { previewMode: 'custom', previewMaterialId: null, liveMaterialId: 'show 1' } as const
  const type = 'stream.scene.live.committed.v1'
  service.commitStreamScene({ type, scene: { ...stages, liveMode: 'custom' }, livePresentation: shown(false) })
  expect(state('stream-program')).toMatchObject({ index: 3, playing: true })
  service.commitStreamScene({ type, scene: { ...stages, liveMode: 'mirror' } })
  expect(state('stream-program')).toMatchObject({ index: 3, playing: false })

  service.commitPhysicalSurface('physical-1', 'show 1', shown(true))
  expect(state('physical-1')).toMatchObject({ index: 3, playing: true })
  service.releasePhysicalSurface('physical-1', 'show 1')
  expect(state('physical-1')).toMatchObject({ playing: false })
})

test('of a reopened folder whose pictures are partly gone the others are shown', async () => {
  const source = { uri: 'external-folder:trip', lastKnownPath: '/trip 4' }
  const { service, projectCoordinator, images } = desk([
    testMaterial('trip', 'image-folder', { source, positions: { program: 4 } }),
  ])
  const { prepare } = images.source
  vi.spyOn(images.source, 'prepare').mockImplementation(async (path) => prepare(/[14].png/.test(path) ? '/bad' : path))
  await service.synchronizeProject(projectCoordinator.snapshot() ?? testProject())
  await vi.waitFor(() => expect(service.snapshotPositions().trip).toMatchObject({ preview: 2, program: 2 }))
  expect(await service.resolveSceneSource('trip')).toMatchObject({ presentation: { index: 2, count: 4 } })
})

test('a reopened project stands on its saved pictures, as far as the folder still has them', async () => {
  const source = { uri: 'external-folder:trip', lastKnownPath: '/trip 5' }
  const trip = testMaterial('trip', 'image-folder', { source, positions: { preview: 4, program: 9, 'physical-1': 'x' } })
  const { service, projectCoordinator, images } = desk([trip])
  await service.synchronizeProject(projectCoordinator.snapshot() ?? testProject())
  await vi.waitFor(() => expect(service.getSurfaceState('trip', 'preview')?.index).toBe(4))
  expect(service.snapshotPositions().trip).toMatchObject({ preview: 4, program: 5, 'physical-1': 1 })
  expect([...images.alive]).toEqual(expect.arrayContaining(['/trip 5/1.png', '/trip 5/4.png', '/trip 5/5.png']))

  projectCoordinator.updateActive((document) => removeMaterialsFromProject(document, new Set(['trip'])))
  service.releaseMaterial('trip')
  expect(images.alive.size).toBe(0)
})
