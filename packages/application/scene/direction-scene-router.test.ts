import { expect, test, vi } from 'vitest'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import { isAdditionalDirection, type DirectionId } from '#contracts/output/directions.ts'
import type { ProgramCommit } from '#ports/scene/scene-commits.ts'
import { createDirectionSceneRouter } from './direction-scene-router.ts'
import { createPhysicalDirection } from './physical-direction.ts'
import { createPlayedStudio } from './played-studio.ts'
import { createPresentationSurfaceManager } from './presentation-surface-manager.ts'
import { createStudioSceneRemoval } from './studio-scene-removal.ts'

interface Played {
  readonly onSelect?: (directionId: DirectionId) => unknown
  /** A direction whose first picture fails. */
  readonly broken?: DirectionId
}

function createDirections({ onSelect, broken }: Played = {}) {
  const studio = createPlayedStudio({ withCompositor: false })
  let hasFailed = false
  const programCommit: ProgramCommit = async (_, commitState) => {
    if (hasFailed) return commitState()
    hasFailed = true
    throw new Error('no picture')
  }
  const router = createDirectionSceneRouter({
    primary: studio.scene,
    createDirection(directionId) {
      if (!isAdditionalDirection(directionId)) throw new Error(directionId)
      return createPhysicalDirection({
        directionId,
        project: studio.project,
        sourceResolver: studio.sourceResolver,
        previewSurface: createPresentationSurfaceManager(),
        ...(directionId === broken && { programCommit }),
      })
    },
    ...(onSelect && { onSelect }),
  })
  return { ...studio, router, stored: () => studio.project.snapshot()?.workspace }
}

test('a physical direction keeps a scene of its own and asks for its own surfaces', async () => {
  const { router, requests, stored } = createDirections()
  await router.assignPreview('a', 'main')
  await router.assignPreview('b', 'physical-1')
  await router.take(undefined, 'physical-1')
  expect(stored()?.scene).toStrictEqual({ previewMaterialId: 'a', programMaterialId: null })
  expect(stored()?.directionScenes).toStrictEqual({ 'physical-1': { previewMaterialId: null, programMaterialId: 'b' } })
  expect(requests.at(-1)).toMatchObject({ surface: 'physical-1', sourceSurface: 'physical-1-preview' })
  expect(router.presentation('physical-1')).toMatchObject({ materialId: 'b', surfaceId: 'studio-program' })
  expect(router.diagnostics().map(({ created }) => created)).toStrictEqual([true, true, false])
})

test('whoever needs a direction while the next project is opened does not turn its display black', async () => {
  const { router, project, document, sources } = createDirections()
  const opened = document(['b'])
  opened.workspace.directionScenes = { 'physical-1': { previewMaterialId: null, programMaterialId: 'b' } }
  project.activateNew(opened)
  await router.reset(new AbortController().signal)
  sources.set('b', { ms: 0, fails: true })
  const events: SceneEvent[] = []
  router.subscribeAll((event) => events.push(event))
  await router.owner('physical-1').ready?.()
  expect(events).toEqual([])
  sources.clear()
  await router.restore(opened)
  expect(router.presentation('physical-1')).toMatchObject({ materialId: 'b' })
})

test('a direction for which the opening of its project had no time comes back when it is needed', async () => {
  const { router, project, document } = createDirections()
  const opened = document(['b'])
  opened.workspace.directionScenes = { 'physical-1': { previewMaterialId: null, programMaterialId: 'b' } }
  project.activateNew(opened)
  await router.reset(AbortSignal.abort())
  await router.owner('physical-1').ready?.()
  expect(router.presentation('physical-1')).toMatchObject({ materialId: 'b' })
})

test('only the newest selection takes effect, and its events alone are heard', async () => {
  const gates = new Map<string, () => void>()
  const onSelect = (directionId: DirectionId) => new Promise<void>((resolve) => gates.set(directionId, resolve))
  const { router } = createDirections({ onSelect })
  const heard: SceneEvent[] = []
  router.subscribe((event) => heard.push(event))
  const older = router.select('physical-1')
  const newer = router.select('physical-2')
  gates.get('physical-2')?.()
  await newer
  gates.get('physical-1')?.()
  expect(await older).toMatchObject({ directionId: 'physical-2' })
  await router.assignPreview('a', 'main')
  await router.assignPreview('b')
  expect(heard).toMatchObject([
    { type: 'scene.program.committed.v1', selectionOnly: true, directionId: 'physical-2' },
    { type: 'scene.preview.changed.v1', directionId: 'physical-2' },
  ])
})

test.each([
  ['pdf.page.v1', 'physical-1', 'program', 'physical-1'],
  ['pdf.page.v1', 'physical-1', 'preview', 'physical-1-preview'],
  ['pdf.page.v1', undefined, 'preview', 'preview'],
  ['pdf.page.v1', 'physical-1', 'stream-program', 'stream-program'],
  ['audio-material.clock.v1', 'physical-1', 'program', 'program'],
])('%s of %s for "%s" goes to %s', (type, directionId, surface, own) => {
  const { router } = createDirections()
  const command = { type, commandId: 'c', createdAt: '', payload: { surface }, ...(directionId && { directionId }) }
  expect(router.mapCommand(command)).toStrictEqual({ ...command, payload: { surface: own } })
})

test('a project brings its directions back, and the next one starts without them', async () => {
  const { router, project, document, leases } = createDirections()
  const opened = document(['a'])
  opened.workspace.directionScenes = { 'physical-2': { previewMaterialId: null, programMaterialId: 'a' } }
  project.activateNew(opened)
  await router.restore(opened)
  expect(router.diagnostics()[2]).toMatchObject({ scene: { programMaterialId: 'a' } })
  await router.reset()
  expect(router.diagnostics().map(({ created }) => created)).toStrictEqual([true, false, false])
  expect(leases.open.size).toBe(0)
})

test('a removal that fails in the main scene puts the physical ones back, on the surface and in the project', async () => {
  const { router, project, stored } = createDirections()
  await router.assignPreview('a', 'physical-1')
  const removal = createStudioSceneRemoval({
    getProject: project.snapshot,
    mainScene: () => ({ removeMaterials: () => Promise.reject(new Error('refused')) }),
    directions: () => router,
    refreshOneMaterial: vi.fn(),
  })
  await expect(removal.removeMaterials(['a'])).rejects.toThrow('refused')
  expect(router.owner('physical-1').snapshot().previewMaterialId).toBe('a')
  expect(stored()?.directionScenes?.['physical-1']).toStrictEqual({ previewMaterialId: 'a', programMaterialId: null })
})

test('a camera that is missing on a physical direction can be removed', async () => {
  const { router, scene, sources, project, document, stored } = createDirections()
  const opened = document(['camera', 'a'])
  opened.workspace.directionScenes = { 'physical-1': { previewMaterialId: 'a', programMaterialId: 'camera' } }
  project.activateNew(opened)
  sources.set('camera', { ms: 0, fails: true })
  await router.restore(opened)
  const removal = createStudioSceneRemoval({
    getProject: project.snapshot,
    mainScene: () => scene,
    directions: () => router,
    refreshOneMaterial: vi.fn(),
  })
  await removal.removeMaterials(['camera'])
  expect(stored()?.materials.map(({ id }) => id)).toStrictEqual(['a'])
  expect(stored()?.directionScenes).toStrictEqual({ 'physical-1': { previewMaterialId: 'a', programMaterialId: null } })
})

test('a removal leaves a physical direction that is still on its way back the rest of its scene', async () => {
  const { router, scene, sources, requests, project, document } = createDirections()
  const opened = document(['slow', 'a'])
  opened.workspace.directionScenes = { 'physical-1': { previewMaterialId: 'slow', programMaterialId: 'a' } }
  project.activateNew(opened)
  sources.set('slow', { ms: 50 })
  const restoring = router.restore(opened)
  await vi.waitFor(() => expect(requests).toHaveLength(2), { interval: 1 })
  const removal = createStudioSceneRemoval({
    getProject: project.snapshot,
    mainScene: () => scene,
    directions: () => router,
    refreshOneMaterial: vi.fn(),
  })
  await Promise.all([removal.removeMaterials(['a']), restoring])
  expect(router.owner('physical-1').snapshot()).toMatchObject({ previewMaterialId: 'slow', programMaterialId: null })
})

test('a material that reaches a physical direction while it is removed does not stay there', async () => {
  const { router, scene, sources, project } = createDirections()
  sources.set('a', { ms: 20 })
  const removal = createStudioSceneRemoval({
    getProject: project.snapshot,
    mainScene: () => ({
      async removeMaterials(...removed) {
        await chosen
        return scene.removeMaterials(...removed)
      },
    }),
    directions: () => router,
    refreshOneMaterial: vi.fn(),
  })
  const chosen = router.assignPreview('a', 'physical-1')
  await removal.removeMaterials(['a'])
  expect(router.presentation('physical-1', 'preview')).toBeNull()
})

test('the operator at work on a physical direction does not cost it the program that is still on its way back', async () => {
  const { router, sources, requests, project, document } = createDirections({
    onSelect: (directionId) => router.owner(directionId).ready?.(),
  })
  const opened = document(['camera', 'a'])
  opened.workspace.directionScenes = { 'physical-1': { previewMaterialId: null, programMaterialId: 'camera' } }
  project.activateNew(opened)
  sources.set('camera', { ms: 50 })
  const restoring = router.restore(opened)
  await vi.waitFor(() => expect(requests).toHaveLength(1), { interval: 1 })
  await router.assignPreview('a', 'physical-1')
  await restoring
  expect(router.owner('physical-1').snapshot()).toMatchObject({ previewMaterialId: 'a', programMaterialId: 'camera' })
  expect(await router.select('physical-1')).toMatchObject({ directionId: 'physical-1' })
})

test('a physical direction that does not come back leaves the other one its picture, and comes when it is needed next', async () => {
  const { router, project, document } = createDirections({ broken: 'physical-1' })
  const opened = document(['a'])
  const scene = { previewMaterialId: null, programMaterialId: 'a' }
  opened.workspace.directionScenes = { 'physical-1': scene, 'physical-2': scene }
  project.activateNew(opened)
  await expect(router.restore(opened)).rejects.toThrow('no picture')
  expect(router.diagnostics().map((one) => one.scene?.programMaterialId)).toStrictEqual([null, null, 'a'])
  await router.owner('physical-1').ready?.()
  expect(router.owner('physical-1').snapshot()).toMatchObject({ programMaterialId: 'a' })
})
