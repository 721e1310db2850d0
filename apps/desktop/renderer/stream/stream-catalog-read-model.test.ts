// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createStreamCatalogReadModel, type StageSceneEvent } from './stream-catalog-read-model.ts'

type Listener<Event> = (event: Event) => void

function source<Event>() {
  const listeners = new Set<Listener<Event>>()
  return {
    subscribe: (listener: Listener<Event>) => (listeners.add(listener), () => listeners.delete(listener)),
    send: (event: Event) => listeners.forEach((listener) => listener(event)),
  }
}

function openModel(materialIds: readonly string[], listed: readonly string[]) {
  const projects = source<{ readonly project?: ProjectDocument }>()
  const videos = source<DomainEvent>()
  const scenes = source<StageSceneEvent>()
  const onPageMissing = vi.fn()
  const model = createStreamCatalogReadModel({
    onPageMissing,
    projectEvents: projects,
    materialEvents: { video: videos },
    sceneEvents: scenes,
  })
  const materials = materialIds.map((id) => ({
    ...{ id, kind: id === 'composed' ? 'composition' : 'video' },
    ...{ name: id, source: { uri: '' }, settings: {} },
  }))
  const workspace = { materials, streamScene: { materialIds: listed }, scene: { programMaterialId: materialIds[0] } }
  projects.send({ project: { projectId: 'p', workspace } as unknown as ProjectDocument })
  const tell = (type: string, fields: object = {}) => videos.send({ type, ...fields })
  const item = (id: string) => model.snapshot().items.find(({ material }) => material.id === id)
  return { model, tell, item, scenes, onPageMissing }
}

test('materials are listed in the order of the stream, each as its owner last told of it', () => {
  const { model, tell, item, onPageMissing } = openModel(['a', 'b', 'composed'], ['b', 'gone', 'a', 'composed'])
  expect(model.snapshot().items.map(({ material, status }) => [material.id, status])).toEqual([
    ['b', 'preparing'],
    ['a', 'preparing'],
    ['composed', 'ready'],
  ])
  expect(model.snapshot().studioProgram?.id).toBe('a')
  tell('video.ready.v1', { material: { id: 'a' }, frame: { duration: 5 }, deferred: true })
  expect(item('a')).toMatchObject({ status: 'needs-prepare', frame: { duration: 5 } })
  tell('video.runtime.failed.v1', { materialId: 'a', error: { message: 'Декодер.' } })
  tell('image-folder.failed.v1', { materialId: 'a', surface: 'stream-program', error: { message: 'Одно изображение.' } })
  expect(item('a')).toMatchObject({ status: 'needs-prepare', error: null })
  expect(onPageMissing.mock.calls).toEqual([[{ message: 'Одно изображение.' }]])
  tell('video.failed.v1', { materialId: 'a', error: { message: 'Нет.' } })
  tell('video.position.changed.v1', { material: { id: 'a' }, surface: 'stream-preview', state: { position: 3 }, playing: true })
  expect(item('a')).toMatchObject({
    status: 'failed',
    error: { message: 'Нет.' },
    surfaces: { 'stream-preview': { position: 3, playing: true } },
  })
  tell('video.library.reset.v1')
  expect(item('a')).toMatchObject({ status: 'preparing', frame: null, surfaces: {} })
})

test('readers hear of many changes at once, and of none on the stages of others', async () => {
  const { model, tell, scenes } = openModel(['a'], ['a'])
  const reader = vi.fn()
  await new Promise(requestAnimationFrame)
  model.subscribe(reader)
  expect(reader).toHaveBeenCalledOnce()
  tell('video.position.changed.v1', { materialId: 'a', surface: 'program', purpose: 'clock-observation' })
  await new Promise(requestAnimationFrame)
  expect(reader).toHaveBeenCalledOnce()

  const stages = { previewMode: 'custom', previewMaterialId: 'a', liveMode: 'mirror', liveMaterialId: null } as const
  const presentation = { kind: 'video', position: 2 }
  scenes.send({ scene: { revision: 4, ...stages }, surfaces: ['stream-preview'], presentation })
  scenes.send({ scene: { revision: 5, ...stages } })
  await new Promise(requestAnimationFrame)
  expect(reader).toHaveBeenCalledTimes(2)
  expect(reader.mock.lastCall?.[0]).toMatchObject({
    scene: { revision: 5 },
    presentations: { preview: presentation, live: null },
    items: [{ surfaces: { 'stream-preview': presentation } }],
  })
})
