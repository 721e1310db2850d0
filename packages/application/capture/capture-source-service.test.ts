import { expect, test, vi } from 'vitest'
import type { CapturePreparation } from '#contracts/capture/capture-preparation.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { createPlayedProject } from '../image/played-images.ts'
import { createCaptureSourceService, type LiveSourceRequest } from './capture-source-service.ts'

const CAMERA = { id: 'camera', kind: 'device', name: 'Камера', deviceGroupId: 'usb', audioGroupId: 'usb' }

function desk({ onMaterialChanged = vi.fn(async (_id: string): Promise<unknown> => undefined) } = {}) {
  const projectCoordinator = createPlayedProject([])
  const release = vi.fn()
  const prepareLiveSource = vi.fn(async (_material: Material, _request: LiveSourceRequest): Promise<CapturePreparation> => ({
    ...{ width: 1280, height: 720, captureId: 'now', audioSourceToken: 'token', frameSourceId: 'renderer-capture:1' },
    resourceLease: { release },
  }))
  let ids = 0
  const service = createCaptureSourceService({
    projectCoordinator,
    idFactory: () => `new ${(ids += 1)}`,
    removeMaterial: async () => undefined,
    onMaterialChanged,
    prepareLiveSource,
    nativePictures: true,
  })
  const stored = (id: string) => projectCoordinator.snapshot()?.workspace.materials.find((material) => material.id === id)
  const modes = () => prepareLiveSource.mock.calls.map(([{ settings }]) => settings['captureMode'] ?? null)
  return { projectCoordinator, service, prepareLiveSource, release, stored, modes, onMaterialChanged }
}

test('a source joins the project, and every use of it is prepared anew', async () => {
  const { service, prepareLiveSource, stored } = desk()
  await expect(service.add({ source: { ...CAMERA, kind: 'camera' } })).rejects.toMatchObject({ code: 'CAPTURE_SOURCE_INVALID' })
  const { material } = await service.add({ source: CAMERA })
  expect(stored(material.id)).toMatchObject({
    name: 'Камера',
    source: { uri: 'capture-device:camera', captureId: 'camera', captureKind: 'device', deviceLabel: 'Камера' },
    settings: { fit: 'contain', volume: 100, muted: false, audioGroupId: 'usb' },
  })
  expect(await service.resolveSceneSource(material.id, { surface: 'program' })).toMatchObject({
    presentation: { kind: 'capture', nativeSourceId: 'renderer-capture:1', captureId: 'now', width: 1280 },
  })
  const layer = {
    key: 'k',
    ownerMaterialId: 'o',
    role: 'window',
    playing: true,
    gainDb: -90,
    bounds: { width: 1, height: 1 },
  } as const
  await service.resolveSceneSource(material.id, { surface: 'program', compositionLayer: layer })
  expect(prepareLiveSource.mock.calls.map(([, { surface }]) => surface)).toEqual(['program', 'overlay'])
  expect(service.resolveSceneSource('nobody')).toBeNull()
})

test.each([
  [{ volume: 250 }, { volume: 100 }],
  [
    { muted: 1, audioDeviceId: null },
    { muted: true, audioDeviceId: '' },
  ],
  [{ captureMode: null }, { captureMode: null }],
  [{ volume: 'x' }, 'CAPTURE_SETTINGS_INVALID'],
  [{}, 'CAPTURE_SETTINGS_INVALID'],
  [{ fit: 'cover' }, 'CAPTURE_SETTINGS_INVALID'],
  [{ captureMode: { width: 0, height: 720, fps: 30 } }, 'CAPTURE_MODE_INVALID'],
])('of the settings %o comes %o', async (patch, expected) => {
  const { service, stored } = desk()
  const { material } = await service.add({ source: CAMERA })
  const changed = service.settings({ materialId: material.id, patch })
  if (typeof expected === 'string') await expect(changed).rejects.toMatchObject({ code: expected })
  else await changed
  if (typeof expected !== 'string') expect(stored(material.id)?.settings).toMatchObject(expected)
})

test.each([
  [CAMERA, { volume: 50 }, 0],
  // The picture of a camera may be away, and its sound still be heard.
  [CAMERA, { muted: true }, 0],
  [CAMERA, { muted: true, audioGroupId: '' }, 1],
  [{ id: 'window:1:0', kind: 'window' }, { volume: 50 }, 0],
  [{ id: 'window:1:0', kind: 'window' }, { muted: true }, 1],
])('of %o, the settings %o are shown anew %i times', async (source, patch, times) => {
  const { service, onMaterialChanged } = desk()
  const { material } = await service.add({ source })
  await service.settings({ materialId: material.id, patch })
  expect(onMaterialChanged).toHaveBeenCalledTimes(times)
})

test('a camera that is away keeps its settings, and the operator reads that it is away', async () => {
  const { service, stored, onMaterialChanged } = desk()
  const { material } = await service.add({ source: CAMERA })
  onMaterialChanged.mockRejectedValue(codedError('CAPTURE_SOURCE_ENDED', 'Источник временно недоступен.'))
  const changed = service.settings({ materialId: material.id, patch: { audioGroupId: '' } })
  await expect(changed).rejects.toMatchObject({ code: 'CAPTURE_SOURCE_ENDED' })
  expect(stored(material.id)?.settings).toMatchObject({ audioGroupId: 'usb' })
})

test('a mode counts once its camera runs in it, and the former one comes back where a scene refuses', async () => {
  const mode = { width: 1280, height: 720, fps: 30 }
  const onMaterialChanged = vi.fn(async (_id: string): Promise<unknown> => undefined)
  const { service, stored, modes, release, prepareLiveSource } = desk({ onMaterialChanged })
  const { material } = await service.add({ source: CAMERA })
  const change = (captureMode: unknown) => service.settings({ materialId: material.id, patch: { captureMode } })
  await change(mode)
  await change(mode)
  expect([modes(), release.mock.calls.length]).toEqual([[mode], 1])

  prepareLiveSource.mockRejectedValueOnce(codedError('CAPTURE_MODE_UNAVAILABLE', 'Источник не поддерживает.'))
  await expect(change({ ...mode, fps: 60 })).rejects.toMatchObject({ code: 'CAPTURE_MODE_UNAVAILABLE' })
  expect(stored(material.id)?.settings['captureMode']).toEqual(mode)

  onMaterialChanged.mockRejectedValueOnce(new Error('scene'))
  await expect(change(null)).rejects.toThrow('scene')
  expect(modes().slice(2)).toEqual([null, mode])
  const { material: window } = await service.add({ source: { id: 'window:1:0', kind: 'window' } })
  const refused = service.settings({ materialId: window.id, patch: { captureMode: mode } })
  await expect(refused).rejects.toMatchObject({ code: 'CAPTURE_MODE_UNSUPPORTED' })
})

test('what was prepared for a source that has changed meanwhile is given back', async () => {
  const { service, projectCoordinator, prepareLiveSource, release } = desk()
  const { material } = await service.add({ source: CAMERA })
  prepareLiveSource.mockImplementationOnce(async () => {
    projectCoordinator.updateActive((project) => {
      Object.assign(project.workspace.materials[0]!.source, { captureId: 'another' })
    })
    return { width: 1, height: 1, captureId: 'x', audioSourceToken: null, frameSourceId: null, resourceLease: { release } }
  })
  const late = service.resolveSceneSource(material.id, { surface: 'program' })
  await expect(late).rejects.toMatchObject({ code: 'CAPTURE_PROJECT_REPLACED' })
  expect(release).toHaveBeenCalledOnce()
})
