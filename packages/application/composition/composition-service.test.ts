import { expect, test, vi } from 'vitest'
import type { CompositionLayerRequest } from '#contracts/composition/composition-presentation.ts'
import { normalizeComposition } from '#contracts/composition/composition.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import type { SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { removeMaterialsFromProject } from '#domain/scene/remove-materials.ts'
import { createProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { createPlayedLeases } from '../scene/played-studio.ts'
import { sceneError } from '../scene/scene-failure.ts'
import { createCompositionService } from './composition-service.ts'

const window = (id: string, materialId: string | null, fields: object = {}) => ({
  ...{ id, materialId, x: 0, y: 0, width: 50, height: 50 },
  ...fields,
})
const composition = (id: string, fields: object): Material =>
  testMaterial(id, 'composition', { composition: normalizeComposition({ windows: [], ...fields }) })

function create(materials: Material[]) {
  const project = createProjectStateCoordinator({
    repository: { read: async () => ({}), writeAtomic: async () => ({ location: '', bytes: 0, revision: 0 }) },
    migrate: (document) => document as ProjectDocument,
    now: () => '',
  })
  const open = () => {
    const document = testProject(structuredClone(materials), { activePageId: 'page-1' })
    project.activateNew(document)
  }
  open()
  const leases = createPlayedLeases()
  const broken = new Map<string, Error>()
  const requests = new Map<string, CompositionLayerRequest | undefined>()
  const refreshMaterial = vi.fn(async () => {})
  let count = 0
  const service = createCompositionService({
    projectCoordinator: project,
    materialSources: {
      async resolve(materialId: string, { compositionLayer }: SceneSourceRequest) {
        requests.set(materialId, compositionLayer)
        const failure = broken.get(materialId)
        if (failure) throw failure
        const lease = leases.give(materialId)
        return { materialId, presentation: { kind: materialId, url: lease.id }, resourceLease: lease }
      },
      canRestore: (materialId: string) => !broken.has(materialId),
    },
    removeMaterial: async () => {},
    refreshMaterial,
    idFactory: () => `new-${(count += 1)}`,
  })
  const run = (type: string, payload: object, commandId = `c${(count += 1)}`) =>
    service.handle({ type: `composition.${type}.v1`, commandId, createdAt: '', payload })
  const find = (materialId: string) => project.snapshot()?.workspace.materials.find(({ id }) => id === materialId)
  const order = () => project.snapshot()?.workspace.materials.map(({ id }) => id)
  return { service, project, open, leases, broken, requests, refreshMaterial, run, find, order }
}

test('nested layers are asked with their summed level, their pixels and their way', async () => {
  const { service, requests, leases } = create([
    testMaterial('video', 'video'),
    testMaterial('image'),
    composition('inner', { windows: [window('w', 'video', { gainDb: 10 }), window('v', 'image')] }),
    composition('outer', { windows: [window('n', 'inner', { width: 33, height: 33, gainDb: 10 })], backgroundId: 'image' }),
  ])
  const source = await service.resolveSceneSource('outer', { surface: 'program', sourceSurface: 'preview' })
  expect(requests.get('video')).toStrictEqual({
    key: '["outer","window:n","window:w"]',
    ownerMaterialId: 'outer',
    role: 'window',
    playing: true,
    gainDb: 12,
    bounds: { width: 317, height: 179 },
  })
  const layers = source?.presentation.layers ?? []
  expect(layers.map(({ id }) => id)).toStrictEqual(['background', 'window:n'])
  expect(layers[1]?.presentation.layers?.map(({ id }) => id)).toStrictEqual([
    '["window:n","window:w"]',
    '["window:n","window:v"]',
  ])
  expect(leases.open.size).toBe(3)
  await source?.resourceLease.release()
  await source?.resourceLease.release()
  expect([leases.open.size, leases.twice]).toStrictEqual([0, []])
})

test('songs and films of a composition that an opened project had on air are silent until it is taken', async () => {
  const layers = composition('dance', {
    windows: [window('1', 'song'), window('2', 'film'), window('3', 'camera', { gainDb: 0 })],
  })
  const files = [testMaterial('song', 'audio'), testMaterial('film', 'video'), testMaterial('camera', 'capture')]
  const { service, open, requests } = create([...files, layers])
  async function levels(sourceSurface: 'preview' | 'program') {
    await service.resolveSceneSource('dance', { surface: 'program', sourceSurface })
    return files.map(({ id }) => requests.get(id)?.gainDb)
  }
  expect(await levels('program')).toEqual([-90, -90, 0])
  expect(await levels('preview')).toEqual([0, 0, 0])
  expect(await levels('program')).toEqual([0, 0, 0])
  open()
  expect(await levels('program')).toEqual([-90, -90, 0])
})

test('one layer that fails releases the others and is named', async () => {
  const layers = composition('c', { windows: [window('1', 'a'), window('2', 'camera'), window('3', 'b')] })
  const { service, broken, leases } = create([testMaterial('a'), testMaterial('b'), testMaterial('camera', 'capture'), layers])
  broken.set('camera', new Error('Камера отключена.'))
  await expect(service.resolveSceneSource('c', {})).rejects.toMatchObject({
    code: 'COMPOSITION_LAYER_UNAVAILABLE',
    message: 'Не удалось подготовить слой «camera». Камера отключена.',
  })
  expect([leases.open.size, leases.twice]).toStrictEqual([0, []])
  expect([service.canRestore('c'), service.canRestore('a')]).toStrictEqual([false, undefined])
})

test('a layer whose file the opening did not find is not called one that will be ready soon', async () => {
  const lost = testMaterial('lost', 'image', { source: { uri: 'project-file:lost' } })
  const { service, broken } = create([lost, composition('c', { windows: [window('1', 'lost')] })])
  broken.set('lost', codedError('SCENE_SOURCE_NOT_READY', 'Источник материала ещё не готов.'))
  await expect(service.resolveSceneSource('c', {})).rejects.toMatchObject({
    code: 'ENOENT',
    message: 'Не удалось подготовить слой «lost». Файл не найден.',
  })
})

test('a copy stands behind its source, with windows of its own and a name that fits', async () => {
  const { run, order, find } = create([composition('c', { windows: [window('w', null)] }), testMaterial('a')])
  const result = await run('copy', { materialId: 'c', label: 'Н'.repeat(180) })
  expect(order()).toStrictEqual(['c', result.materialId, 'a'])
  const copy = find(result.materialId)
  expect(copy?.name).toBe(`${'Н'.repeat(172)} — копия`)
  expect(copy?.composition?.windows[0]?.id).toMatch(/^new-/)
})

test('copying a draft saves the draft as well, and a repeated command changes nothing', async () => {
  const { run, order } = create([])
  const draft = { materialId: null, label: 'Черновик', composition: { windows: [] } }
  const result = await run('copy', draft, 'once')
  expect(await run('copy', draft, 'once')).toStrictEqual(result)
  expect(order()).toStrictEqual([(result as { originalMaterialId?: string }).originalMaterialId, result.materialId])
})

test('a change that cannot be shown is taken back', async () => {
  const { run, refreshMaterial, find } = create([composition('c', {})])
  refreshMaterial.mockRejectedValueOnce(new Error('Нет кадра.'))
  const change = { materialId: 'c', label: 'Новая', composition: { windows: [window('w', null)] } }
  await expect(run('save', change)).rejects.toThrow('Нет кадра.')
  expect(find('c')).toMatchObject({ name: 'c', composition: { windows: [] } })
  expect(refreshMaterial).toHaveBeenCalledTimes(2)
  await run('save', change)
  expect(find('c')).toMatchObject({ name: 'Новая', composition: { windows: [{ id: 'w' }] } })
})

test('a change that is taken back brings no layer back that was removed meanwhile', async () => {
  const { run, project, refreshMaterial, find } = create([testMaterial('gone'), composition('c', { backgroundId: 'gone' })])
  refreshMaterial.mockImplementationOnce(async () => {
    project.updateActive((document) => removeMaterialsFromProject(document, new Set(['gone'])))
    throw new Error('Нет кадра.')
  })
  const payload = { materialId: 'c', label: 'Новая', composition: { windows: [] } }
  await expect(run('save', payload)).rejects.toThrow('Нет кадра.')
  expect(find('c')).toMatchObject({ name: 'c', composition: { backgroundId: null } })
})

test('a change is refused for the layer that is away, not for what was never lost', async () => {
  const { run, refreshMaterial, find } = create([composition('c', {})])
  // Both cameras are away, and one of them has just been taken out.
  for (const camera of ['Б', 'А'])
    refreshMaterial.mockRejectedValueOnce(sceneError('CAPTURE_SOURCE_ENDED', `Камера ${camera} отключена.`, { materialId: 'c' }))
  await expect(run('save', { materialId: 'c', label: 'Новая', composition: { windows: [] } })).rejects.toThrow(
    'Камера Б отключена.',
  )
  expect(find('c')?.name).toBe('c')
})

test.each([
  ['save', { materialId: 'c', label: 'c', composition: { windows: [], backgroundId: 'd' } }, 'COMPOSITION_CYCLE'],
  ['save', { materialId: null, label: '  ', composition: { windows: [] } }, 'COMPOSITION_INVALID'],
  ['save', { materialId: 'gone', label: 'c', composition: { windows: [] } }, 'COMPOSITION_NOT_FOUND'],
  ['save', { projectId: 'other', label: 'c', composition: { windows: [] } }, 'COMPOSITION_PROJECT_REPLACED'],
  ['remove', { materialId: null }, 'COMPOSITION_NOT_FOUND'],
  ['rename', {}, 'COMPOSITION_COMMAND_INVALID'],
])('%s with %j is refused: %s', async (type, payload, code) => {
  const { run } = create([composition('c', {}), composition('d', { backgroundId: 'c' })])
  await expect(run(type, payload)).rejects.toMatchObject({ code })
})

test('a command that waited through the opening of another project does not touch it', async () => {
  const { run, open, order, refreshMaterial } = create([composition('c', {})])
  let finish = () => {}
  refreshMaterial.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  const first = run('save', { materialId: 'c', label: 'Первая', composition: { windows: [] } })
  const second = run('save', { label: 'Вторая', composition: { windows: [] } })
  await vi.waitFor(() => expect(refreshMaterial).toHaveBeenCalled())
  open()
  finish()
  for (const each of [first, second]) await expect(each).rejects.toMatchObject({ code: 'COMPOSITION_PROJECT_REPLACED' })
  expect(order()).toStrictEqual(['c'])
})
