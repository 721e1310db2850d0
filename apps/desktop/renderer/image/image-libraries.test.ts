import { expect, test, vi } from 'vitest'
import type { ImageEvent } from '#contracts/material/image-event.ts'
import type { ImageFolderEvent } from '#contracts/material/image-folder-event.ts'
import { testMaterial } from '#contracts/project/test-project.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import { createImageFolderLibraryController, type ImageFolderActions } from './image-folder-library-controller.ts'
import { createImageLibraryController } from './image-library-controller.ts'

function feed<Event>() {
  const listeners = new Set<(event: Event) => void>()
  return {
    subscribe(listener: (event: Event) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    /** Only what the test is about has to be said. */
    tell(event: object): void {
      for (const listener of listeners) listener(event as Event)
    },
  }
}

const shownNames = (render: { mock: { lastCall?: [readonly MaterialCardEntry[]] | undefined } }) =>
  render.mock.lastCall?.[0].map(({ material, status }) => `${material.name}: ${status}`)

const stamps = { idFactory: () => 'id', now: () => 'now' }

test.each([
  ['[IMAGE_MATERIAL_NOT_FOUND] IMAGE_MATERIAL_NOT_FOUND', ['cat: ready']],
  ['[SCENE_SOURCE_TIMEOUT] Источник не ответил вовремя.', ['cat: ready', 'Изображение недоступно: failed']],
])('of a picture that failed, a removal that ends with "%s" leaves %j', async (message, left) => {
  const events = feed<ImageEvent>()
  const renderImages = vi.fn<(entries: readonly MaterialCardEntry[]) => void>()
  let remove: (materialId: string) => unknown = () => {}
  createImageLibraryController({
    view: { renderImages, bindImageActions: (actions) => void (remove = actions.remove) },
    commandPort: { handle: () => Promise.reject(new Error(message)) },
    events,
    ...stamps,
  })
  events.tell({ type: 'image.ready.v1', material: testMaterial('cat') })
  events.tell({ type: 'image.preparing.v1', materialId: 'bad' })
  events.tell({ type: 'image.failed.v1', materialId: 'bad', error: { code: 'X', message: 'Y' } })
  expect(shownNames(renderImages)).toEqual(['cat: ready', 'Изображение недоступно: failed'])
  await remove('bad')
  expect(shownNames(renderImages)).toEqual(left)
})

function folderDesk() {
  const events = feed<ImageFolderEvent>()
  const sceneEvents = feed<SceneEvent>()
  const renderImageFolders = vi.fn<(entries: readonly MaterialCardEntry[]) => void>()
  const transports = vi.fn<(stages: object) => void>()
  const sent: unknown[] = []
  let actions: ImageFolderActions | undefined
  createImageFolderLibraryController({
    view: {
      renderImageFolders,
      renderImageFolderTransport: transports,
      bindImageFolderActions: (given) => void (actions = given),
    },
    commandPort: { handle: async (command) => void sent.push((command as { payload: unknown }).payload) },
    events,
    sceneEvents,
    report: () => {},
    ...stamps,
  })
  const material = testMaterial('trip', 'image-folder')
  const at = (index: number) => ({ material, frame: { index, count: 9 } })
  events.tell({ type: 'image-folder.ready.v1', ...at(1) })
  return { events, sceneEvents, renderImageFolders, transports, sent, actions, at }
}

test('the transports follow what stands on their stages', () => {
  const { events, sceneEvents, renderImageFolders, transports, at } = folderDesk()
  expect(transports).toHaveBeenLastCalledWith({ preview: null, program: null })
  const presentation = { kind: 'image-folder', index: 4, count: 9 }
  const on = (previewMaterialId: string | null, programMaterialId: string | null) => ({ previewMaterialId, programMaterialId })
  sceneEvents.tell({ type: 'scene.preview.changed.v1', scene: on('trip', null), presentation })
  const place = { materialId: 'trip', index: 4, count: 9, playing: false }
  expect(transports).toHaveBeenLastCalledWith({ preview: place, program: null })

  const taken = { programPresentation: presentation, previewPresentation: null }
  sceneEvents.tell({ type: 'scene.program.committed.v1', scene: on(null, 'trip'), ...taken })
  events.tell({ type: 'image-folder.playback.changed.v1', surface: 'program', playing: true, ...at(5) })
  expect(transports).toHaveBeenLastCalledWith({ preview: null, program: { ...place, index: 5, playing: true } })
  events.tell({ type: 'image-folder.item.changed.v1', surface: 'physical-1', playing: false, ...at(8) })
  events.tell({ type: 'image-folder.scrub.preview.v1', surface: 'program', playing: true, ...at(7) })
  expect(transports).toHaveBeenLastCalledWith({ preview: null, program: { ...place, index: 7, playing: true } })
  expect(renderImageFolders.mock.lastCall?.[0][0]?.frame?.index).toBe(5)
})

test('a page that comes back hears from the scene that a show plays', () => {
  const { sceneEvents, transports } = folderDesk()
  const programPresentation = { kind: 'image-folder', index: 4, count: 9, playing: true }
  const scene = { previewMaterialId: null, programMaterialId: 'trip' }
  sceneEvents.tell({ type: 'scene.program.committed.v1', scene, previewPresentation: null, programPresentation })
  const place = { materialId: 'trip', index: 4, count: 9, playing: true }
  expect(transports).toHaveBeenLastCalledWith({ preview: null, program: place })
})

test('a damaged picture stays named on the card while the next ones come', () => {
  const { events, renderImageFolders, at } = folderDesk()
  const error = { code: 'IMAGE_FOLDER_PICTURE_DAMAGED', message: 'Изображение «2.png» повреждено.' }
  events.tell({ type: 'image-folder.failed.v1', materialId: 'trip', surface: 'program', error })
  events.tell({ type: 'image-folder.item.changed.v1', surface: 'program', playing: true, ...at(3) })
  expect(renderImageFolders.mock.lastCall?.[0]).toMatchObject([{ status: 'ready', error }])
})

test('buttons and the position bar send what they say, within the folder', async () => {
  const { sceneEvents, sent, actions } = folderDesk()
  await actions?.transport('preview', 'next')
  expect(sent).toEqual([])
  const scene = { previewMaterialId: 'trip', programMaterialId: null }
  sceneEvents.tell({ type: 'scene.surface.refreshed.v1', scene })
  await actions?.transport('preview', 'previous')
  // Faster than a picture comes.
  await Promise.all([actions?.transport('preview', 'next'), actions?.transport('preview', 'next')])
  await actions?.transport('preview', 'play')
  await Promise.all([actions?.seek('preview', 5, { preview: false }), actions?.transport('preview', 'next')])
  await actions?.seek('preview', 6, { preview: true })
  const [materialId, surface] = ['trip', 'preview']
  expect(sent).toEqual([
    { materialId, surface, index: 1, purpose: 'navigation' },
    { materialId, surface, index: 2, purpose: 'navigation' },
    { materialId, surface, index: 3, purpose: 'navigation' },
    { materialId, surface, action: 'play' },
    { materialId, surface, index: 5, purpose: 'navigation' },
    { materialId, surface, index: 6, purpose: 'navigation' },
    { materialId, surface, index: 6, purpose: 'scrub-preview' },
  ])
})
