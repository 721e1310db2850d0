import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { changedStages } from '#domain/scene/changed-stages.ts'
import { createPlayedStudio } from './played-studio.ts'
import { createPresentationSurfaceManager } from './presentation-surface-manager.ts'
import { createSceneCoordinator } from './scene-coordinator.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

const types = ({ events }: ReturnType<typeof createPlayedStudio>) => events.map(({ type }) => type)
const soon = () => vi.advanceTimersByTimeAsync(0)

test('a take swaps the surfaces, the project and the picture together', async () => {
  const studio = createPlayedStudio()
  const { scene, project, screen, leases } = studio
  await scene.assignPreview('a')
  await scene.take()
  await scene.assignPreview('b')
  const event = await scene.take({ type: 'wipe-left', durationMs: -5 }, { materialId: 'b', sessionGeneration: 1 })

  expect(event).toMatchObject({
    type: 'scene.program.committed.v1',
    scene: { revision: 4, previewMaterialId: 'a', programMaterialId: 'b' },
    transition: { type: 'wipe-left', durationMs: 0 },
  })
  expect(project.snapshot()?.workspace.scene).toStrictEqual({ previewMaterialId: 'a', programMaterialId: 'b' })
  expect(screen.onAir()).toBe('b')
  await soon()
  expect(leases.open.size).toBe(2)
})

test('a change of Program says that Preview goes on as it is, a take changes both', async () => {
  const { scene, events } = createPlayedStudio()
  await scene.assignPreview('b')
  await scene.take()
  await scene.assignPreview('a')
  await scene.refreshMaterial('b')
  await scene.removeMaterials(['b'])
  await soon()
  const committed = events.filter(({ type }) => type === 'scene.program.committed.v1')
  expect(committed.map(changedStages)).toEqual([['preview', 'program'], ['program'], ['program']])
})

test('two takes 10 ms apart with a slow source: the first ends as superseded and leaves nothing behind', async () => {
  const studio = createPlayedStudio()
  const { scene, sources, leases } = studio
  await scene.assignPreview('a')
  sources.set('a', { ms: 300 })
  const first = expect(scene.take()).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  await vi.advanceTimersByTimeAsync(10)
  const second = scene.take()
  await first
  await vi.advanceTimersByTimeAsync(1000)

  expect(await second).toMatchObject({ scene: { revision: 2, previewMaterialId: null, programMaterialId: 'a' } })
  expect(types(studio)).not.toContain('scene.take.failed.v1')
  expect(scene.diagnostics()).toStrictEqual({ staged: 0, active: 1, pending: 0, failures: 0 })
  expect([leases.open.size, leases.twice]).toStrictEqual([1, []])
})

test('a take that waits for its picture gives way to a newer one, and says so', async () => {
  const studio = createPlayedStudio()
  const { scene, screen } = studio
  await scene.assignPreview('a')
  screen.behaviour.prepare = { ms: 300 }
  const first = expect(scene.take()).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  await vi.advanceTimersByTimeAsync(10)
  const second = scene.take()
  await first
  await vi.advanceTimersByTimeAsync(1000)
  await second
  expect(studio.events.filter(({ type }) => type === 'scene.take.failed.v1')).toMatchObject([
    { error: { code: 'SCENE_OPERATION_SUPERSEDED' } },
  ])
  expect([screen.onAir(), screen.openStages()]).toStrictEqual(['a', 0])
})

test.each([
  [0, 200],
  [10, 200],
  [150, 200],
  [300, 200],
  [450, 200],
  [100, 900],
])('presses on cards %i ms apart wait for little, and what is shown anew within %i ms comes nevertheless', async (apart, ms) => {
  const { scene, screen, events, leases } = createPlayedStudio()
  await scene.assignPreview('a')
  await scene.take()
  screen.behaviour.prepare = { ms }
  const press = async (materialId: string) => {
    await vi.advanceTimersByTimeAsync(apart)
    const chosen = scene.assignPreview(materialId)
    await vi.advanceTimersByTimeAsync(1000)
    expect(scene.snapshot().previewMaterialId).toBe(materialId)
    await chosen
  }

  const turned = scene.refreshSurface('a', 'program', { transition: { type: 'dissolve', durationMs: 0 } })
  for (const card of ['b', 'c', 'b']) await press(card)
  const changed = scene.refreshMaterial('a')
  await press('c')
  await vi.advanceTimersByTimeAsync(1000)
  await Promise.all([turned, changed])
  const removed = scene.removeMaterials(['a'])
  await press('b')
  await vi.advanceTimersByTimeAsync(1000)
  await removed

  const shownAnew = events.filter((event) => 'refreshedMaterialId' in event || event.type === 'scene.surface.refreshed.v1')
  expect(shownAnew.map(({ type }) => type).sort()).toStrictEqual(['scene.program.committed.v1', 'scene.surface.refreshed.v1'])
  expect(events.map(({ type }) => type)).not.toContain('scene.take.failed.v1')
  expect([screen.onAir(), screen.openStages(), leases.open.size]).toStrictEqual([null, 0, 1])
})

test.each([
  ['its source', { source: 300, picture: 0 }],
  ['its picture', { source: 0, picture: 300 }],
])('a take that waits for %s ends at a press on a card, and the operator is told at once', async (_part, { source, picture }) => {
  const { scene, screen, sources, events } = createPlayedStudio()
  await scene.assignPreview('a')
  sources.set('a', { ms: source })
  screen.behaviour.prepare = { ms: picture }
  const ended = expect(scene.take()).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  await vi.advanceTimersByTimeAsync(100)
  sources.set('b', { ms: 300 })
  const chosen = scene.assignPreview('b')
  await ended
  expect(events.at(-1)).toMatchObject({ type: 'scene.take.failed.v1', error: { code: 'SCENE_TAKE_INTERRUPTED' } })
  await vi.advanceTimersByTimeAsync(300)
  await chosen
  expect(scene.snapshot()).toMatchObject({ previewMaterialId: 'b', programMaterialId: null })
})

test('however often TAKE is pressed during a transition, one more follows it', async () => {
  const { scene, screen, events } = createPlayedStudio()
  await scene.assignPreview('a')
  await scene.take()
  await scene.assignPreview('b')
  await scene.take({ type: 'dissolve', durationMs: 3000 })
  const pressed = Promise.allSettled([scene.take(), scene.take(), scene.take()])
  await vi.advanceTimersByTimeAsync(3000)
  expect((await pressed).map(({ status }) => status)).toStrictEqual(['rejected', 'rejected', 'fulfilled'])
  expect([screen.onAir(), events.at(-1)?.type]).toStrictEqual(['a', 'scene.program.committed.v1'])
})

test('a take that waits only for the transition before it comes, though the next card is chosen meanwhile', async () => {
  const { scene, screen } = createPlayedStudio()
  await scene.assignPreview('a')
  await scene.take({ type: 'dissolve', durationMs: 3000 })
  await scene.assignPreview('b')
  const taken = scene.take()
  await vi.advanceTimersByTimeAsync(1000)
  const chosen = scene.assignPreview('c')
  await vi.advanceTimersByTimeAsync(3000)
  await Promise.all([taken, chosen])
  expect([screen.onAir(), scene.snapshot().previewMaterialId]).toStrictEqual(['b', 'c'])
})

test.each([
  ['right after a press on a card means that card, though it comes late', 100, 'b', false],
  ['long after a press on a card that does not come means what Preview shows', 2500, 'a', false],
  ['means what Preview shows while a card is on its way that nobody has pressed', 100, 'a', true],
])('a take %s', async (_rule, after, taken, isAutomatic) => {
  const { scene, sources } = createPlayedStudio()
  await scene.assignPreview('a')
  sources.set('b', { ms: 3000 })
  const chosen = scene.assignPreview('b', isAutomatic)
  await vi.advanceTimersByTimeAsync(after)
  const pressed = scene.take()
  await vi.advanceTimersByTimeAsync(6000)
  await Promise.all([chosen, pressed])
  expect(scene.snapshot().programMaterialId).toBe(taken)
})

test('a take that waits for its card is told when the card does not come', async () => {
  const { scene, sources, events } = createPlayedStudio()
  await scene.assignPreview('a')
  sources.set('b', { ms: 500, fails: true })
  const lost = expect(scene.assignPreview('b')).rejects.toThrow('Источник b недоступен.')
  const failed = expect(scene.take()).rejects.toThrow('Источник b недоступен.')
  await vi.advanceTimersByTimeAsync(500)
  await Promise.all([lost, failed])
  await expect(scene.take()).rejects.toThrow('Источник b недоступен.')

  sources.set('b', { ms: 500 })
  const replaced = expect(scene.assignPreview('b')).rejects.toThrow('Выбран другой материал Preview.')
  const ended = expect(scene.take()).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  const chosen = scene.assignPreview('c')
  await ended
  expect(events.at(-1)).toMatchObject({ type: 'scene.take.failed.v1', error: { code: 'SCENE_TAKE_INTERRUPTED' } })
  await Promise.all([chosen, replaced, vi.advanceTimersByTimeAsync(500)])
  expect(scene.snapshot()).toMatchObject({ previewMaterialId: 'c', programMaterialId: null })
})

test('a take waits no longer for a card that is still being prepared than anybody expects it', async () => {
  const { scene, sourceResolver } = createPlayedStudio()
  await scene.assignPreview('a')
  Object.assign(sourceResolver, { whenPrepared: () => new Promise(() => {}) })
  const chosen = expect(scene.assignPreview('b')).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  const take = expect(scene.take()).rejects.toMatchObject({ code: 'SCENE_SOURCE_NOT_READY' })
  await vi.advanceTimersByTimeAsync(20_000)
  await take
  expect(scene.snapshot()).toMatchObject({ previewMaterialId: 'a', programMaterialId: null })
  await scene.dispose()
  await chosen
})

test('a take waits for the material that Preview shows where that is being prepared anew', async () => {
  const { scene, sourceResolver } = createPlayedStudio()
  await scene.assignPreview('a')
  let finish = () => {}
  const preparation = new Promise<void>((resolve) => (finish = resolve))
  Object.assign(sourceResolver, { whenPrepared: () => preparation })
  const chosen = scene.assignPreview('a')
  await vi.advanceTimersByTimeAsync(3000)
  const taken = scene.take()
  await vi.advanceTimersByTimeAsync(0)
  expect(scene.snapshot().programMaterialId).toBe(null)
  finish()
  await Promise.all([chosen, taken])
  expect(scene.snapshot().programMaterialId).toBe('a')
})

test('a take no longer means a material that was to come anew once that has failed, or has left Preview', async () => {
  const { scene, sources, sourceResolver } = createPlayedStudio()
  await scene.assignPreview('a')
  sources.set('a', { ms: 0, fails: true })
  Object.assign(sourceResolver, { whenPrepared: async () => {} })
  await expect(scene.assignPreview('a')).rejects.toThrow('Источник a недоступен.')
  sources.delete('a')
  await scene.take()
  expect(scene.snapshot().programMaterialId).toBe('a')

  await scene.assignPreview('b')
  Object.assign(sourceResolver, { whenPrepared: () => new Promise(() => {}) })
  const chosen = expect(scene.assignPreview('b')).rejects.toMatchObject({ code: 'SCENE_OPERATION_SUPERSEDED' })
  await scene.removeMaterials(['b'])
  await scene.take()
  expect(scene.snapshot()).toMatchObject({ previewMaterialId: 'a', programMaterialId: null })
  await scene.dispose()
  await chosen
})

test('a material that changes on its way to Preview is shown there as it is now', async () => {
  const { scene, sources, requests, events } = createPlayedStudio()
  sources.set('a', { ms: 200 })
  const chosen = scene.assignPreview('a')
  await vi.advanceTimersByTimeAsync(100)
  await Promise.all([scene.refreshMaterial('a'), scene.refreshSurface('a', 'preview'), scene.refreshMaterial('b')])
  await vi.advanceTimersByTimeAsync(400)
  await chosen
  expect(requests).toHaveLength(2)
  expect(events.map(({ type }) => type)).toStrictEqual(['scene.preview.changed.v1', 'scene.surface.refreshed.v1'])
})

test('only the material chosen last arrives on Preview', async () => {
  const { scene, sources, leases } = createPlayedStudio()
  sources.set('a', { ms: 100 })
  const older = expect(scene.assignPreview('a')).rejects.toMatchObject({ message: 'Выбран другой материал Preview.' })
  const newer = scene.assignPreview('b')
  expect(scene.comingToPreview()).toBe('b')
  await newer
  expect(scene.comingToPreview()).toBeUndefined()
  await vi.advanceTimersByTimeAsync(100)
  await older
  expect(scene.snapshot().previewMaterialId).toBe('b')
  expect(leases.open.size).toBe(1)
})

test('a source that answers after 20 s fails the change and is released when it comes', async () => {
  const { scene, sources, leases } = createPlayedStudio()
  sources.set('a', { ms: 21_000 })
  const late = expect(scene.assignPreview('a')).rejects.toMatchObject({
    code: 'SCENE_SOURCE_TIMEOUT',
    message: 'Источник материала «a» не ответил вовремя.',
  })
  await vi.advanceTimersByTimeAsync(22_000)
  await late
  expect([scene.snapshot().revision, leases.open.size]).toStrictEqual([0, 0])
})

test.each([
  ['both surfaces empty', undefined, { code: 'SCENE_PREVIEW_EMPTY', message: 'Нечего переводить в Program.' }],
  ['another project', { materialId: 'a', sessionGeneration: 9 }, { code: 'SCENE_PREVIEW_CHANGED' }],
])('a take is refused without a trace: %s', async (_case, expected, refusal) => {
  const studio = createPlayedStudio()
  if (expected) await studio.scene.assignPreview('a')
  const before = studio.events.length
  await expect(studio.scene.take(undefined, expected)).rejects.toMatchObject(refusal)
  expect(studio.events).toHaveLength(before)
})

test('a Program material that got lost leaves Preview empty, and the take goes on', async () => {
  const { scene, sources } = createPlayedStudio()
  await scene.assignPreview('a')
  await scene.take()
  await scene.assignPreview('b')
  sources.set('a', { ms: 0, fails: true })
  expect(await scene.take()).toMatchObject({
    scene: { previewMaterialId: null, programMaterialId: 'b' },
    unavailablePreviewMaterialId: 'a',
    outgoingSourceError: { code: 'SCENE_SOURCE_NOT_READY', message: 'Источник a недоступен.' },
  })
  await expect(scene.take()).rejects.toThrow('Источник a недоступен.')
  expect(scene.snapshot()).toMatchObject({ programMaterialId: 'b' })
})

test('sound that does not get ready takes everything back', async () => {
  const { scene, sound, screen, project, events, leases } = createPlayedStudio()
  await scene.assignPreview('a')
  sound.activate = { ms: 0, fails: true }
  await expect(scene.take()).rejects.toThrow('SOUND_FAILED')
  await soon()
  expect(events.at(-1)).toMatchObject({ error: { code: 'SCENE_PROGRAM_COMMIT_FAILED', message: 'SOUND_FAILED' } })
  expect(project.snapshot()?.workspace.scene).toStrictEqual({ previewMaterialId: 'a', programMaterialId: null })
  expect([screen.onAir(), screen.openStages(), sound.active, leases.open.size]).toStrictEqual([null, 0, 0, 1])
})

test.each([
  [true, ['scene.take.failed.v1', 'scene.take.failed.v1']],
  [false, ['scene.take.failed.v1']],
])('a take the project refuses changes nothing (with a picture: %s)', async (withCompositor, failures) => {
  const studio = createPlayedStudio({ withCompositor })
  const { scene, project } = studio
  await scene.assignPreview('a')
  const stop = scene.subscribe(({ type }) => {
    if (type === 'scene.take.prepared.v1')
      project.updateActive(({ workspace }) => {
        workspace.scene.previewMaterialId = null
        workspace.materials = []
      })
  })
  await expect(scene.take()).rejects.toMatchObject({ code: 'PROJECT_DANGLING_MATERIAL_REFERENCE' })
  stop()
  expect(types(studio).slice(-failures.length - 1)).toStrictEqual(['scene.take.prepared.v1', ...failures])
  expect(scene.snapshot()).toMatchObject({ revision: 1, programMaterialId: null })
})

test('whoever gave up on a change cannot commit it afterwards', async () => {
  const { project, sourceResolver } = createPlayedStudio()
  let commitLate = () => {}
  const scene = createSceneCoordinator({
    sourceResolver,
    previewSurface: createPresentationSurfaceManager(),
    projectCoordinator: project,
    async previewCommit(_request, commitState) {
      commitLate = commitState
      throw new Error('gave up')
    },
  })
  await expect(scene.assignPreview('a')).rejects.toThrow('gave up')
  expect(() => commitLate()).toThrow('Подготовленный кадр устарел.')
  expect(project.snapshot()?.workspace.scene.previewMaterialId).toBeNull()
})

test('a camera missing at the opening stays in the project and comes back to Program', async () => {
  const { scene, sources, project, events } = createPlayedStudio()
  const stored = { previewMaterialId: 'b', programMaterialId: 'a' }
  project.updateActive(({ workspace }) => void (workspace.scene = stored))
  sources.set('a', { ms: 0, fails: true })
  await scene.restore(stored)
  expect(events.at(-1)).toMatchObject({
    restored: true,
    unavailableMaterialIds: ['a'],
    scene: { previewMaterialId: 'b', programMaterialId: null },
  })
  expect(scene.currentEvents()).toMatchObject([{ unavailableMaterialIds: ['a'] }])
  expect(project.snapshot()?.workspace.scene).toStrictEqual(stored)

  // What happens on the other surface doesn't count.
  await scene.assignPreview('c')
  sources.delete('a')
  expect(await scene.recoverSource('a')).toMatchObject({ revision: 3, programMaterialId: 'a', previewMaterialId: 'c' })
  expect(events.at(-1)).toMatchObject({ type: 'scene.program.committed.v1', recoveredMaterialId: 'a' })
})

test('when Program is back before Preview, the operator still reads what Preview waits for', async () => {
  const { scene, sources, events } = createPlayedStudio()
  for (const id of ['a', 'b']) sources.set(id, { ms: 0, fails: true })
  await scene.restore({ previewMaterialId: 'b', programMaterialId: 'a' })
  sources.delete('a')
  await scene.recoverSource('a')
  expect(events.at(-1)).toMatchObject({ scene: { programMaterialId: 'a' }, awaited: { preview: 'b' } })
})

test('nothing of the project before stays when a scene comes back that could not be shown at the opening', async () => {
  const { scene, sound, project, leases, document } = createPlayedStudio()
  await scene.assignPreview('b')
  project.activateNew(document(['a', 'b', 'c'], { previewMaterialId: null, programMaterialId: 'a' }))
  sound.activate = { ms: 0, fails: true }
  await expect(scene.restoreProject()).rejects.toThrow()
  sound.activate = { ms: 0 }
  await scene.removeMaterials(['c'])
  expect(await scene.recoverSource('a')).toMatchObject({ previewMaterialId: null, programMaterialId: 'a' })
  await soon()
  expect(leases.open.size).toBe(1)
})

test('a camera whose first picture comes too late at the opening, on a busy machine, is shown all the same', async () => {
  const { scene, screen, project } = createPlayedStudio()
  const stored = { previewMaterialId: 'b', programMaterialId: 'a' }
  project.updateActive(({ workspace }) => void (workspace.scene = stored))
  vi.spyOn(screen.compositor, 'prepare').mockRejectedValueOnce(codedError('NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT', 'late'))
  expect(await scene.restoreProject()).toMatchObject(stored)
  expect(screen.onAir()).toBe('a')
})

test('the hall keeps its picture while the next project is opened, whatever changes and comes back meanwhile', async () => {
  const { scene, sources, project, document, screen } = createPlayedStudio()
  await scene.assignPreview('a')
  await scene.take()
  project.activateNew(document(['a', 'b'], { previewMaterialId: null, programMaterialId: 'a' }))
  sources.set('a', { ms: 0, fails: true })
  await scene.refreshMaterial('b')
  await scene.recoverSource('b')
  expect(screen.onAir()).toBe('a')
})

test('a surface that was left empty waits for nothing any more once somebody has changed it', async () => {
  const { scene, sources, project } = createPlayedStudio()
  const stored = { previewMaterialId: 'b', programMaterialId: 'a' }
  project.updateActive(({ workspace }) => void (workspace.scene = { ...stored }))
  sources.set('a', { ms: 0, fails: true })
  await scene.restoreProject()
  await scene.take()
  expect(project.snapshot()?.workspace.scene).toStrictEqual({ previewMaterialId: 'a', programMaterialId: 'b' })
  await scene.removeMaterials(['a'], { keepMaterials: true })
  sources.delete('a')
  expect(await scene.recoverSource('a')).toMatchObject({ previewMaterialId: null, programMaterialId: 'b' })
})

test('an operator who is quicker than the opening of his project loses nothing of it', async () => {
  const { scene, sources, project } = createPlayedStudio()
  project.updateActive(({ workspace }) => void (workspace.scene = { previewMaterialId: 'b', programMaterialId: 'a' }))
  sources.set('a', { ms: 500 })
  const restored = scene.restoreProject()
  await vi.advanceTimersByTimeAsync(100)
  await Promise.all([scene.assignPreview('c'), restored, vi.advanceTimersByTimeAsync(1000)])
  expect(scene.snapshot()).toMatchObject({ previewMaterialId: 'c', programMaterialId: 'a' })
  expect(project.snapshot()?.workspace.scene).toStrictEqual({ previewMaterialId: 'c', programMaterialId: 'a' })
})

test('a take during the opening of a project leaves what was to come to Program waiting on Preview', async () => {
  const { scene, sources, project } = createPlayedStudio()
  project.updateActive(({ workspace }) => void (workspace.scene = { previewMaterialId: null, programMaterialId: 'a' }))
  sources.set('a', { ms: 500 })
  const restored = scene.restoreProject()
  await vi.advanceTimersByTimeAsync(100)
  await Promise.all([scene.assignPreview('b'), scene.take(), restored, vi.advanceTimersByTimeAsync(2000)])
  expect(scene.snapshot()).toMatchObject({ previewMaterialId: 'a', programMaterialId: 'b' })
})

test('a card pressed while its source goes on air gets another one', async () => {
  const { scene, sound, sourceResolver, leases } = createPlayedStudio()
  const resolve = sourceResolver.resolve
  const onAir: unknown[] = []
  sourceResolver.resolve = async (...request) => {
    onAir.push(scene.snapshot().programMaterialId)
    return resolve(...request)
  }
  await scene.assignPreview('a')
  sound.activate = { ms: 50 }
  const taken = scene.take()
  await vi.advanceTimersByTimeAsync(10)
  await Promise.all([taken, scene.assignPreview('a'), vi.advanceTimersByTimeAsync(200)])
  expect(onAir.at(-1)).toBe('a')
  expect(leases.open.size).toBe(2)
})

test('a failed refresh of Preview gives its source back at once', async () => {
  const { scene, sound, leases } = createPlayedStudio()
  await scene.assignPreview('a')
  sound.activate = { ms: 0, fails: true }
  await expect(scene.refreshSurface('a', 'preview')).rejects.toThrow('SOUND_FAILED')
  await soon()
  expect([leases.open.size, scene.diagnostics().staged]).toStrictEqual([1, 0])
})

test('a queue loop goes on through refreshes of Program until its own step ends it', async () => {
  const { scene, requests, sourceResolver } = createPlayedStudio()
  const resolve = sourceResolver.resolve
  sourceResolver.resolve = async (materialId, request) => {
    const source = await resolve(materialId, request)
    return { ...source, presentation: { ...source.presentation, queueVideoLoop: request.queueVideoLoop ?? null } }
  }
  const loop = { enabled: true, token: 'step' }
  await scene.assignPreview('a')
  await scene.take(undefined, { materialId: 'a', sessionGeneration: 1 }, loop)
  await scene.refreshMaterial('a')
  await scene.releaseQueueVideoLoop('another step')
  await scene.releaseQueueVideoLoop('step')
  expect(requests.slice(1).map((request) => request.queueVideoLoop)).toStrictEqual([loop, loop, null])
})

test.each([
  ['a', {}, 'scene.program.committed.v1', ['b', 'c']],
  ['b', {}, 'scene.surface.refreshed.v1', ['a', 'c']],
  ['c', {}, 'scene.catalog.changed.v1', ['a', 'b']],
  ['a', { keepMaterials: true }, 'scene.program.committed.v1', ['a', 'b', 'c']],
])('removing %s with %j tells %s', async (materialId, options, type, left) => {
  const { scene, project, screen, leases } = createPlayedStudio()
  await scene.assignPreview('a')
  await scene.take()
  await scene.assignPreview('b')
  const event = await scene.removeMaterials([materialId], options)
  expect(event.type).toBe(type)
  expect(project.snapshot()?.workspace.materials.map(({ id }) => id)).toStrictEqual(left)
  expect(screen.onAir()).toBe(materialId === 'a' ? null : 'a')
  await soon()
  expect(leases.open.size).toBe(materialId === 'c' ? 2 : 1)
})

test('closing ends what waits and releases everything', async () => {
  const { scene, sources, leases } = createPlayedStudio()
  await scene.assignPreview('a')
  sources.set('b', { ms: 500 })
  const waiting = expect(scene.assignPreview('b')).rejects.toMatchObject({ code: 'SCENE_DISPOSED' })
  await soon()
  await scene.dispose()
  await waiting
  await vi.advanceTimersByTimeAsync(500)
  await expect(scene.take()).rejects.toMatchObject({ code: 'SCENE_DISPOSED' })
  expect([leases.open.size, leases.twice]).toStrictEqual([0, []])
})
