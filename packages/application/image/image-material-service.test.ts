import { expect, test, vi } from 'vitest'
import type { ImageEvent } from '#contracts/material/image-event.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { removeMaterialsFromProject } from '#domain/scene/remove-materials.ts'
import { createImageMaterialService } from './image-material-service.ts'
import { createPlayedImages, createPlayedProject } from './played-images.ts'

const stored = (id: string): Material =>
  testMaterial(id, 'image', { source: { uri: `external-file:${id}`, lastKnownPath: `/${id}.png` } })

function desk(materials: Material[] = []) {
  const projectCoordinator = createPlayedProject(materials)
  const images = createPlayedImages()
  const events: ImageEvent[] = []
  let ids = 0
  const service = createImageMaterialService({
    source: images.source,
    projectCoordinator,
    idFactory: () => `new ${(ids += 1)}`,
    removeMaterial: async (materialId) =>
      projectCoordinator.updateActive((document) => removeMaterialsFromProject(document, new Set([materialId]))),
  })
  service.subscribe((event) => void events.push(event))
  const project = () => projectCoordinator.snapshot() ?? testProject()
  const told = () => events.splice(0).map(({ type, material, materialId }) => [type, (material as Material)?.id ?? materialId])
  return { projectCoordinator, images, events, service, project, told }
}

test('an imported picture stands in the project, can be shown, and leaves nothing behind', async () => {
  const { images, service, project, told } = desk()
  const { material, frame } = await service.importImage({ location: '/photos/cat.gif' })
  expect(project().workspace.materials).toEqual([material])
  expect(material).toMatchObject({ name: 'cat.gif', source: { lastKnownPath: '/photos/cat.gif' }, settings: { fit: 'contain' } })
  expect(frame.motionThumbnailUrl).toMatch(/^lyr-image:..frame.new%201.*\?variant=motion-thumbnail$/)
  const source = await service.resolveSceneSource('new 1')
  expect(source?.presentation).toMatchObject({ url: expect.stringMatching('lyr-image://frame/new%201/'), width: 40 })
  expect(service.getRuntimeLocation('new 1')).toBe('/photos/cat.gif')
  images.lost.add('/photos/cat.gif')
  await expect(service.resolveSceneSource('new 1')).rejects.toMatchObject({ code: 'IMAGE_FILE_UNAVAILABLE' })
  expect(told()).toEqual([
    ['image.preparing.v1', 'new 1'],
    ['image.ready.v1', 'new 1'],
  ])

  await service.removeImage({ materialId: 'new 1' })
  expect(told()).toEqual([['image.removed.v1', 'new 1']])
  expect([await service.resolveSceneSource('new 1'), images.alive.size]).toEqual([null, 0])
  await expect(service.removeImage({ materialId: 'new 1' })).rejects.toMatchObject({ code: 'IMAGE_MATERIAL_NOT_FOUND' })
})

test('a picture that was saved anew is prepared anew for whoever presses its card', async () => {
  const { images, service } = desk()
  const { material } = await service.importImage({ location: '/logo.jpg' })
  await service.resolveSceneSource(material.id)
  images.savedAnew.add('/logo.jpg')
  await service.resolveSceneSource(material.id)
  expect(images.prepared).toEqual(['/logo.jpg', '/logo.jpg'])
})

test('a picture that can not be read changes nothing and says so', async () => {
  const { events, service, project } = desk()
  await expect(service.importImage({ location: '/bad.png' })).rejects.toMatchObject({ code: 'IMAGE_DECODE_CORRUPT' })
  expect(project().workspace.materials).toEqual([])
  expect(events.at(-1)).toMatchObject({ type: 'image.failed.v1', error: { message: 'Изображение повреждено.' } })
})

test('a picture prepared for a project that is closed by then reaches no other', async () => {
  const { projectCoordinator, images, service, project, told } = desk()
  images.hold('/late.png')
  const importing = service.importImage({ location: '/late.png' })
  projectCoordinator.activateNew(testProject())
  images.letGo('/late.png')
  await expect(importing).rejects.toMatchObject({ code: 'MATERIAL_OPERATION_SUPERSEDED' })
  expect([project().workspace.materials, images.alive.size]).toEqual([[], 0])
  expect(told()).toEqual([['image.preparing.v1', 'new 1']])
})

test('opening a project waits for what its scenes show; the rest follows, without what was removed meanwhile', async () => {
  const { images, service, project, told } = desk(['slow', 'gone', 'bad', 'on air'].map(stored))
  const document = project()
  document.workspace.scene.programMaterialId = 'on air'
  images.hold('/slow.png')
  await service.synchronizeProject(document)
  expect(told()).toEqual([
    ['image.library.reset.v1', undefined],
    ['image.preparing.v1', 'slow'],
    ['image.preparing.v1', 'gone'],
    ['image.preparing.v1', 'bad'],
    ['image.preparing.v1', 'on air'],
    ['image.ready.v1', 'on air'],
  ])
  await service.removeImage({ materialId: 'gone' })
  images.letGo('/slow.png')
  await vi.waitFor(() => expect(images.prepared).toHaveLength(4))
  await vi.waitFor(() =>
    expect(told()).toEqual([
      ['image.removed.v1', 'gone'],
      ['image.ready.v1', 'slow'],
      ['image.failed.v1', 'bad'],
    ]),
  )
  expect(images.alive).toEqual(new Set(['/on air.png', '/slow.png']))
  // A page that comes back hears the same of all that is there.
  expect(service.currentEvents().map(({ type }) => type)).toEqual(['image.ready.v1', 'image.failed.v1', 'image.ready.v1'])
})

test('a picture whose card is pressed comes before all that still wait', async () => {
  const { images, service, project } = desk(['first', 'second', 'newest'].map(stored))
  images.hold('/first.png')
  await service.synchronizeProject(project())
  void service.whenPrepared('newest')
  images.letGo('/first.png')
  await vi.waitFor(() => expect(images.prepared).toEqual(['/first.png', '/newest.png', '/second.png']))
})

test('a picture that another program has to read lets the others pass', async () => {
  const slow = testMaterial('slow', 'image', { source: { uri: 'external-file:slow', lastKnownPath: '/slow.bmp' } })
  const { images, service, project, told } = desk([slow, stored('quick')])
  images.hold('/slow.bmp')
  await service.synchronizeProject(project())
  await vi.waitFor(() => expect(told()).toContainEqual(['image.ready.v1', 'quick']))
})
