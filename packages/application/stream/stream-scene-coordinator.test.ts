import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { ProjectDocument, StreamScene } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import type { StreamViewsChange } from '#contracts/stream/stream-views.ts'
import { createPresentationSurfaceManager } from '../scene/presentation-surface-manager.ts'
import { createStreamSceneCommandHandler } from './stream-scene-command-handler.ts'
import { createStreamSceneCoordinator } from './stream-scene-coordinator.ts'

/** A stream over a project whose materials are shown at once, except for "slow" and "broken". */
function setUp({ isBroken = (_materialId: string, _surface?: string): boolean => false } = {}) {
  const streamScene: StreamScene = { materialIds: ['a', 'b'], previewMixId: 'physical-1' }
  const project = { workspace: { streamScene } } as unknown as ProjectDocument
  const held: string[] = []
  let session = 1
  const resolve = vi.fn(async (materialId: string, { surface = 'preview', signal }: SceneSourceRequest): Promise<SceneSource> => {
    if (isBroken(materialId, surface)) throw Object.assign(new Error('Файл недоступен.'), { code: 'GONE' })
    if (materialId === 'slow')
      await new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error)))
    const lease = `${materialId} on ${surface}`
    held.push(lease)
    return {
      materialId,
      presentation: { kind: 'image', url: `lyr-image://${materialId}` },
      resourceLease: { release: () => void held.splice(held.indexOf(lease), 1) },
    }
  })
  const commitViews = vi.fn(async (_change: StreamViewsChange, commitState: () => void) => commitState())
  const whenPrepared = vi.fn<(materialId: string) => Promise<unknown> | undefined>()
  const stream = createStreamSceneCoordinator({
    sourceResolver: { resolve, whenPrepared, canRestore: (materialId) => materialId !== 'never' },
    surfaceManager: createPresentationSurfaceManager(),
    projectCoordinator: {
      snapshot: () => project,
      sessionToken: () => session,
      updateActive(mutator) {
        mutator(project)
        return project
      },
    },
    resolveMix: async (directionId) => ({ kind: 'capture', nativeSourceId: `final-program:${directionId}` }),
    commitViews,
  })
  const events: string[] = []
  stream.subscribe(({ type }) => events.push(type))
  return { stream, held, resolve, whenPrepared, events, commitViews, project, openAnother: () => (session += 1) }
}

const both = { mode: 'custom', materialId: 'a' } as const

test('Preview is taken to Live and back, with its sources and in the project', async () => {
  const { stream, held, commitViews, project } = setUp()
  expect(stream.snapshot()).toEqual({
    revision: 0,
    previewMode: 'custom',
    previewMaterialId: null,
    liveMode: 'mirror',
    liveMaterialId: null,
  })
  const { handle } = createStreamSceneCommandHandler({ coordinator: stream })
  await handle({ type: 'stream.scene.preview.assign.v1', ...both })
  await handle({ type: 'stream.scene.take.v1' })
  expect(held).toEqual(['a on stream-program'])
  expect(commitViews.mock.lastCall?.[0]).toMatchObject({
    targets: ['stream-preview', 'stream-program'],
    preview: { mode: 'mirror', transition: null },
    live: { mode: 'custom', materialId: 'a', presentation: { surfaceId: 'stream-program' }, revision: 2 },
  })
  // What belongs to others stays in the project's record; what the new stages have no use for goes.
  expect(project.workspace.streamScene).toEqual({
    materialIds: ['a', 'b'],
    previewMode: 'mirror',
    previewMaterialId: null,
    liveMode: 'custom',
    liveMaterialId: 'a',
  })
  await stream.take()
  expect(stream.snapshot()).toMatchObject({ revision: 3, previewMaterialId: 'a', liveMode: 'mirror' })
  expect(held).toEqual(['a on stream-preview'])

  await stream.assignPreview({ mode: 'mix', mixId: 'physical-2', materialId: 'a' })
  expect(stream.snapshot()).toMatchObject({ previewMode: 'mix', previewMixId: 'physical-2', previewMaterialId: null })
  await expect(stream.assignPreview({ mode: 'mix', mixId: 'physical-3' })).rejects.toThrow('Неверный микс трансляции.')
  await stream.dispose()
  expect(held).toEqual([])
  await expect(stream.take()).rejects.toThrow('STREAM_SCENE_DISPOSED')
})

test('a take goes on when what it replaces can not be shown again', async () => {
  const { stream } = setUp({ isBroken: (materialId, surface) => materialId === 'b' && surface === 'stream-preview' })
  await stream.restore({ previewMaterialId: 'a', liveMode: 'custom', liveMaterialId: 'b' })
  expect(await stream.take()).toMatchObject({
    scene: { previewMode: 'custom', previewMaterialId: null, liveMaterialId: 'a' },
    unavailablePreviewMaterialId: 'b',
    outgoingSourceError: { code: 'GONE' },
  })
})

test('a take waits for nothing that has left Live empty', async () => {
  const gone = new Set(['slow'])
  const { stream, project } = setUp({ isBroken: (materialId) => gone.has(materialId) })
  await stream.restore({ previewMaterialId: 'a', liveMode: 'custom', liveMaterialId: 'slow' })
  gone.clear()
  await stream.take()
  expect(stream.snapshot()).toMatchObject({ previewMaterialId: null, liveMaterialId: 'a' })
  expect(project.workspace.streamScene).toMatchObject({ previewMaterialId: 'slow', liveMaterialId: 'a' })
})

test('what is away when a project is opened stays in it, and comes back to the stages that nobody has changed', async () => {
  const gone = new Set(['b', 'c'])
  const { stream, project, events } = setUp({ isBroken: (materialId) => gone.has(materialId) })
  const stored = { previewMode: 'custom', previewMaterialId: 'c', liveMode: 'custom', liveMaterialId: 'b' } as const
  project.workspace.streamScene = { ...stored }
  await stream.restoreProject()
  expect(project.workspace.streamScene).toEqual(stored)
  expect(stream.snapshot()).toMatchObject({ previewMaterialId: null, liveMode: 'custom', liveMaterialId: null })
  await expect(stream.recoverSource('b')).rejects.toMatchObject({ code: 'GONE' })

  await stream.assignPreview(both)
  expect(project.workspace.streamScene).toEqual({ ...stored, previewMaterialId: 'a' })
  gone.clear()
  for (const materialId of ['b', 'c', 'b']) await stream.recoverSource(materialId)
  expect(stream.snapshot()).toMatchObject({ revision: 3, previewMaterialId: 'a', liveMaterialId: 'b' })
  expect(project.workspace.streamScene).toMatchObject({ previewMaterialId: 'a', liveMaterialId: 'b' })
  expect(events.slice(1)).toEqual(['stream.scene.preview.changed.v1', 'stream.scene.live.committed.v1'])
})

test('who is at work before the sources of his project are back keeps what he did, and the project the rest', async () => {
  const { stream, project, openAnother, resolve } = setUp()
  await stream.restore({ previewMaterialId: 'a', liveMode: 'custom', liveMaterialId: 'a' })
  project.workspace.streamScene = { previewMode: 'custom', previewMaterialId: 'slow', liveMode: 'custom', liveMaterialId: 'c' }
  openAnother()
  await stream.recoverSource('c')
  const calls = resolve.mock.calls.length
  const restored = stream.restoreProject()
  await vi.waitFor(() => expect(resolve.mock.calls.length).toBeGreaterThan(calls))
  await Promise.all([stream.assignPreview({ materialId: 'b' }), restored])
  expect(stream.snapshot()).toMatchObject({ previewMaterialId: 'b', liveMaterialId: 'c' })
  expect(project.workspace.streamScene).toMatchObject({ previewMaterialId: 'b', liveMaterialId: 'c' })
})

test('nothing of the project before stays on Live when the stages of the next one could not be shown at first', async () => {
  const { stream, held, project, openAnother, commitViews } = setUp()
  await stream.restore({ liveMode: 'custom', liveMaterialId: 'a' })
  project.workspace.streamScene = { previewMaterialId: 'b', liveMode: 'mirror' }
  openAnother()
  commitViews.mockRejectedValueOnce(new Error('No picture came'))
  await expect(stream.restoreProject()).rejects.toThrow('No picture came')
  await stream.recoverSource('b')
  expect(held).toEqual(['b on stream-preview'])
  expect(commitViews.mock.lastCall?.[0].live).toMatchObject({ mode: 'mirror', materialId: null })
})

test('a camera whose first picture comes too late at the opening, on a busy machine, is streamed all the same', async () => {
  const { stream, project, commitViews } = setUp()
  project.workspace.streamScene = { liveMode: 'custom', liveMaterialId: 'a' }
  commitViews.mockRejectedValueOnce(codedError('NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT', 'late'))
  expect(await stream.restoreProject()).toMatchObject({ liveMaterialId: 'a' })
})

test('a newer command ends what is still being prepared, and another project everything', async () => {
  const { stream, held, resolve, openAnother } = setUp()
  const slow = stream.assignPreview({ materialId: 'slow' })
  const refused = expect(slow).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  await vi.waitFor(() => expect(resolve).toHaveBeenCalled())
  await stream.assignPreview(both)
  await refused
  const late = stream.take()
  openAnother()
  await expect(late).rejects.toThrow('STREAM_SCENE_PROJECT_REPLACED')
  expect([stream.snapshot().revision, held]).toEqual([1, ['a on stream-preview']])
})

test('cards pressed while a picture changes keep nobody waiting, and a take right after them means the last one', async () => {
  const { stream, commitViews } = setUp()
  let change = () => {}
  commitViews.mockImplementationOnce(async (_, commitState) => {
    await new Promise<void>((resolve) => (change = resolve))
    commitState()
  })
  const first = stream.assignPreview(both)
  await vi.waitFor(() => expect(commitViews).toHaveBeenCalled())
  const passedOver = ['b', 'slow', 'a'].map((materialId) =>
    expect(stream.assignPreview({ materialId })).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' }),
  )
  const last = stream.assignPreview({ materialId: 'b' })
  const taken = stream.take()
  change()
  await Promise.all([first, last, taken, ...passedOver])
  expect(stream.snapshot()).toMatchObject({ revision: 3, liveMode: 'custom', liveMaterialId: 'b' })
})

test('a take waits for the material that Preview shows where that is being prepared anew', async () => {
  const { stream, whenPrepared } = setUp()
  await stream.assignPreview(both)
  let finish = () => {}
  whenPrepared.mockReturnValue(new Promise<void>((resolve) => (finish = resolve)))
  vi.useFakeTimers()
  const chosen = stream.assignPreview(both)
  await vi.advanceTimersByTimeAsync(3000)
  const taken = stream.take()
  await vi.advanceTimersByTimeAsync(0)
  expect(stream.snapshot().liveMaterialId).toBe(null)
  finish()
  await Promise.all([chosen, taken])
  vi.useRealTimers()
  expect(stream.snapshot().liveMaterialId).toBe('a')
})

test('a picture that fails before the change leaves everything, and one that fails after it nothing behind', async () => {
  const { stream, held, events, commitViews } = setUp()
  commitViews.mockRejectedValueOnce(new Error('no picture'))
  await expect(stream.assignPreview(both)).rejects.toThrow('no picture')
  expect([stream.snapshot().revision, held, events]).toEqual([0, [], []])
  commitViews.mockImplementationOnce(async (_, commitState) => {
    commitState()
    throw new Error('lost picture')
  })
  await expect(stream.assignPreview(both)).rejects.toThrow('lost picture')
  expect([stream.snapshot().previewMaterialId, held, events.length]).toEqual(['a', ['a on stream-preview'], 1])
})

test('whoever returns to the main program gives up a take that still waits for its card', async () => {
  const { stream, whenPrepared } = setUp()
  let finish = () => {}
  whenPrepared.mockReturnValue(new Promise<void>((resolve) => (finish = resolve)))
  const chosen = stream.assignPreview(both)
  const taken = expect(stream.take()).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  await stream.returnToMirror()
  finish()
  await Promise.all([chosen, taken])
  expect(stream.snapshot()).toMatchObject({ previewMaterialId: 'a', liveMode: 'mirror' })
})

test('a material that is chosen while it leaves the project does not stay, and any other choice does', async () => {
  const { stream } = setUp()
  for (const [materialId, stays] of [['a', 'a'] as const, ['b', null] as const]) {
    await Promise.all([stream.assignPreview({ materialId }), stream.forgetMaterials(['b'])])
    expect(stream.snapshot().previewMaterialId).toBe(stays)
  }
})

test('removed materials leave both stages at once, and the mirror tells what the main program shows', async () => {
  const { stream, events } = setUp()
  await stream.restore({ previewMaterialId: 'a', liveMode: 'custom', liveMaterialId: 'a' })
  await stream.removeMaterials(['b'])
  await stream.removeMaterials(['a'])
  expect(stream.snapshot()).toMatchObject({ revision: 2, previewMaterialId: null, liveMode: 'custom', liveMaterialId: null })
  await stream.returnToMirror()
  const presentation = { kind: 'image', url: 'lyr-image://main' }
  stream.updateProgramMirror({ revision: 7, presentation })
  stream.updateProgramMirror({ revision: 7, presentation: null })
  expect(stream.outputSnapshot()).toMatchObject({ programRevision: 7, liveMode: 'mirror', livePresentation: presentation })
  expect(events.slice(1)).toEqual([
    'stream.scene.live.committed.v1',
    'stream.scene.live.committed.v1',
    'stream.scene.mirror.updated.v1',
  ])
})
