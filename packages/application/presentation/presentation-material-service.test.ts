import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { testMaterial } from '#contracts/project/test-project.ts'
import type { PresentationChanges, ScenePresentation } from '#contracts/scene/scene-source.ts'
import { removeMaterialsFromProject } from '#domain/scene/remove-materials.ts'
import { createPlayedProject } from '../image/played-images.ts'
import { createPlayedDecks } from './played-decks.ts'
import { createPresentationMaterialService } from './presentation-material-service.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const WATCH_MS = 850

function desk(materials: Material[] = []) {
  const decks = createPlayedDecks()
  const projectCoordinator = createPlayedProject(materials)
  const refreshed: unknown[] = []
  const released: string[] = []
  let ids = 0
  const service = createPresentationMaterialService({
    controller: decks.controller,
    projectCoordinator,
    idFactory: () => `id-${++ids}`,
    async onMaterialChanged(id, surface, { transition }) {
      refreshed.push([id, surface, transition.type])
      if (id === 'broken') throw new Error('A camera of it is away')
    },
    removeMaterial: async (removed) =>
      projectCoordinator.updateActive((project) => removeMaterialsFromProject(project, new Set([removed]))),
    clearScenes: async () => {},
    prepareLiveSource: async () => ({ width: 1280, height: 720 }),
    releaseLiveSource: (captureId) => released.push(captureId),
  })
  const events: PresentationEvent[] = []
  service.subscribe((event) => void events.push(event))
  const told = (type: PresentationEvent['type']) => events.filter((event) => event.type === type)
  const add = async (location: string) =>
    String((await service.importPresentation({ location, catalogScope: 'studio' })).material.id)
  const stage = (materialId: string, on: 'previewMaterialId' | 'programMaterialId') =>
    projectCoordinator.updateActive(({ workspace }) => void (workspace.scene[on] = materialId))
  const metadataOf = (materialId: string) =>
    projectCoordinator.snapshot()?.workspace.materials.find(({ id }) => id === materialId)?.metadata
  return { decks, projectCoordinator, service, refreshed, released, events, told, add, stage, metadataOf }
}

const shown = (materialId: string, kind: string) => ({ materialId, kind, settings: {} }) as Partial<ScenePresentation>

test('a simple deck turns by itself until its end, and a slide that the operator chooses stands for its whole time', async () => {
  const { service, add, told, refreshed } = desk()
  const materialId = await add('/talk.pptx')
  service.updateSettings({ materialId, patch: { intervalMs: 1000, transitionType: 'dissolve' } })
  const control = (action: 'last' | 'previous' | 'play') => service.controlPlayback({ materialId, action, surface: 'program' })
  await control('last')
  await control('previous')
  await control('play')
  await vi.advanceTimersByTimeAsync(900)
  await control('previous')
  await vi.advanceTimersByTimeAsync(900)
  expect(service.snapshotPositions()[materialId]).toMatchObject({ program: 8, preview: 1 })
  await vi.advanceTimersByTimeAsync(3200)
  expect(told('pptx.playback.changed.v1').at(-1)).toMatchObject({ surface: 'program', playing: false, frame: { slide: 10 } })
  expect(refreshed).toEqual(Array(5).fill([materialId, 'program', 'dissolve']))
})

test('a deck stops turning once another material has taken its place on Preview', async () => {
  const { service, add, told } = desk()
  const materialId = await add('/talk.pptx')
  await service.controlPlayback({ materialId, action: 'play', surface: 'preview' })
  const scene = { previewMaterialId: 'film', programMaterialId: null }
  service.commitScene({ type: 'scene.preview.changed.v1', scene, presentation: shown('film', 'video') } as never)
  expect(told('pptx.playback.changed.v1').at(-1)).toMatchObject({ surface: 'preview', playing: false })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(service.snapshotPositions()[materialId]).toMatchObject({ preview: 1 })
})

test.each([true, false])('whether a deck begins anew counts when its last slide is over: %s', async (loop) => {
  const { service, add } = desk()
  const materialId = await add('/talk.pptx')
  service.updateSettings({ materialId, patch: { intervalMs: 1000, loop: !loop } })
  for (const action of ['last', 'play'] as const) await service.controlPlayback({ materialId, action, surface: 'program' })
  await vi.advanceTimersByTimeAsync(900)
  service.updateSettings({ materialId, patch: { loop } })
  await vi.advanceTimersByTimeAsync(200)
  expect(service.snapshotPositions()[materialId]?.program).toBe(loop ? 1 : 10)
  expect(service.isTurning(materialId, 'program')).toBe(loop)
})

test('a deck that was saved anew stands as it was until its new slides are there, and goes on from where it is then', async () => {
  const { decks, service, add, stage, refreshed } = desk()
  const materialId = await add('/talk.pptx')
  for (const on of ['previewMaterialId', 'programMaterialId'] as const) stage(materialId, on)
  let print = (_isNew: boolean) => {}
  decks.controller.printAnew = () => new Promise((resolve) => (print = resolve))
  const former = await service.resolveSceneSource(materialId)
  await service.changeSlide({ materialId, slide: 4, surface: 'program' })
  await service.controlPlayback({ materialId, action: 'play', surface: 'program' })
  let open = () => {}
  decks.pause = new Promise((resolve) => (open = resolve))
  print(true)
  await vi.advanceTimersByTimeAsync(10)
  await service.changeSlide({ materialId, slide: 2, surface: 'preview' })
  open()
  await vi.waitFor(() => expect(decks.sessions.size).toBe(1))
  expect(refreshed.at(-1)).toEqual([materialId, 'preview', 'cut'])
  expect(await service.resolveSceneSource(materialId)).not.toEqual(former)
  expect(service.snapshotPositions()[materialId]).toMatchObject({ program: 4, preview: 2 })
  expect(service.isTurning(materialId, 'program')).toBe(true)
})

test('a corrected deck that is taken while its new slides are printed brings them on air', async () => {
  const { decks, service, add, stage, refreshed } = desk()
  const materialId = await add('/talk.pptx')
  decks.controller.printAnew = async () => true
  await service.resolveSceneSource(materialId)
  await service.resolveSceneSource(materialId, { surface: 'program', sourceSurface: 'preview' })
  stage(materialId, 'programMaterialId')
  await vi.waitFor(() => expect(refreshed).toEqual([[materialId, 'program', 'cut']]))
})

test('a live deck that was saved anew gets a new show when it is chosen, but not on air, which is told', async () => {
  const { decks, service, add, stage, told } = desk()
  const materialId = await add('/live.pptx')
  await service.openPresentation({ materialId })
  decks.controller.needsNewShow = async () => true
  const choose = async () => {
    await service.whenPrepared(materialId)
    return [...decks.sessions.keys()]
  }
  const [before] = decks.sessions.keys()
  const renewed = await choose()
  expect(renewed).toEqual([expect.not.stringContaining(before!)])
  expect(told('pptx.outdated.v1')).toEqual([])
  stage(materialId, 'programMaterialId')
  expect(await choose()).toEqual(renewed)
  expect(told('pptx.outdated.v1')).toHaveLength(1)
})

test('quick fingers count, also while the slides are still being drawn', async () => {
  const { service, add } = desk()
  const materialId = await add('/talk.pptx')
  const next = () => service.controlPlayback({ materialId, action: 'next', surface: 'preview' })
  await Promise.allSettled([next(), next(), next()])
  expect(await service.resolveSceneSource(materialId)).toMatchObject({ presentation: { kind: 'pptx-static', slide: 4 } })
})

test('hidden slides are passed over by buttons and time, and come when they are chosen by their number', async () => {
  const { service, add } = desk()
  const materialId = await add('/hidden.pptx')
  service.updateSettings({ materialId, patch: { intervalMs: 1000, loop: true } })
  const slide = () => service.snapshotPositions()[materialId]?.program
  const press = async (action: 'next' | 'previous' | 'first' | 'last' | 'play') => {
    await service.controlPlayback({ materialId, action, surface: 'program' })
    return slide()
  }
  expect(slide()).toBe(2)
  expect([await press('next'), await press('next'), await press('previous'), await press('previous')]).toEqual([5, 6, 5, 2])
  await service.changeSlide({ materialId, slide: 3, surface: 'program' })
  expect([slide(), await press('last'), await press('next')]).toEqual([3, 9, 9])
  await press('play')
  await vi.advanceTimersByTimeAsync(2_050)
  expect(slide()).toBe(5)
})

test('a deck within a composition keeps the slide that it went on air with', async () => {
  const { service, add } = desk()
  const materialId = await add('/talk.pptx')
  const turn = (slide: number) => service.changeSlide({ materialId, slide, surface: 'preview' })
  await turn(4)
  const taken = await service.resolveSceneSource(materialId, { surface: 'program', sourceSurface: 'preview' })
  const programPresentation = { kind: 'composition', layers: [{ materialId, presentation: taken?.presentation }] }
  const scene = { previewMaterialId: materialId, programMaterialId: 'hall' }
  service.commitScene({ type: 'scene.program.committed.v1', scene, programPresentation } as never)
  await turn(7)
  expect(await service.resolveSceneSource(materialId, { surface: 'program' })).toMatchObject({ presentation: { slide: 4 } })
  expect(service.getFrame(materialId, 4)).not.toBeNull()
})

test('a deck with animations waits to be prepared, then goes click by click on all surfaces at once', async () => {
  const { service, decks, add, told, stage, projectCoordinator, metadataOf } = desk()
  const materialId = await add('/live.pptx')
  expect(projectCoordinator.snapshot()?.workspace.catalog.pages).toContainEqual(
    expect.objectContaining({ id: 'complex-pptx', materialIds: [materialId] }),
  )
  expect(service.canRestore(materialId)).toBe(false)
  await expect(service.resolveSceneSource(materialId)).rejects.toMatchObject({ code: 'PPTX_PREPARATION_REQUIRED' })

  await Promise.all([service.openPresentation({ materialId }), service.openPresentation({ materialId })])
  expect(told('pptx.preparing.v1')).toHaveLength(2)
  expect(decks.sessions.size).toBe(1)
  expect(metadataOf(materialId)).toMatchObject({ preparationRequired: false })

  stage(materialId, 'programMaterialId')
  const next = () => service.controlPlayback({ materialId, action: 'next', surface: 'program' })
  await next()
  expect(told('pptx.slide.changed.v1')).toEqual([])
  await next()
  expect(told('pptx.slide.changed.v1')).toMatchObject([
    { surface: 'preview', frame: { slide: 2 } },
    { surface: 'program', frame: { slide: 2 } },
  ])
  expect(await service.resolveSceneSource(materialId, { surface: 'program' })).toMatchObject({
    presentation: { kind: 'pptx', captureId: 'window:1:0', slide: 2, width: 1280 },
  })
})

test('a deck with animations begins anew from its first slide, too', async () => {
  const { service, add } = desk()
  const materialId = await add('/live.pptx')
  await service.openPresentation({ materialId })
  for (const action of ['next', 'first', 'next'] as const)
    await service.controlPlayback({ materialId, action, surface: 'preview' })
  expect(service.liveShowOf(materialId)).toMatchObject({ slide: 1 })
})

test('two decks of one file are one show: it moves for both, and goes on for the one that stays', async () => {
  const { service, released, add, told } = desk()
  const [one, two] = [await add('/live.pptx'), await add('/live.pptx')]
  await service.openPresentation({ materialId: one })
  await service.changeSlide({ materialId: one, slide: 40, surface: 'preview' })
  await service.openPresentation({ materialId: two })
  expect(told('pptx.opened.v1').at(-1)).toMatchObject({ frame: { slide: 10 } })
  await service.changeSlide({ materialId: two, slide: 5, surface: 'preview' })
  expect(service.snapshotPositions()).toMatchObject({ [one]: { program: 5 }, [two]: { program: 5 } })
  await service.removePresentation({ materialId: one })
  expect(released).toEqual([])
  await service.removePresentation({ materialId: two })
  expect(released).toEqual(['window:1:0'])
})

test('a show that ends from outside is told once; prepared again it begins where it stood, on every surface', async () => {
  const { service, decks, refreshed, add, told, stage, projectCoordinator } = desk()
  const materialId = await add('/live.pptx')
  const composition = { backgroundId: materialId, backgroundGainDb: 0, loopBackground: false, frameId: null, windows: [] }
  projectCoordinator.updateActive(
    ({ workspace }) => void workspace.materials.push(testMaterial('both', 'composition', { composition })),
  )
  await service.openPresentation({ materialId })
  stage('both', 'previewMaterialId')
  stage(materialId, 'programMaterialId')
  await decks.controller.changeSlide([...decks.sessions.keys()][0]!, 7)
  await vi.advanceTimersByTimeAsync(WATCH_MS + 50)
  expect(told('pptx.slide.changed.v1').at(-1)).toMatchObject({ surface: 'program', frame: { slide: 7 } })

  decks.shows.clear()
  await vi.advanceTimersByTimeAsync(5 * WATCH_MS)
  await expect(service.controlPlayback({ materialId, action: 'next', surface: 'program' })).rejects.toMatchObject({
    code: 'PPTX_SHOW_CLOSED',
  })
  const closed = { type: 'pptx.failed.v1', materialId, error: { code: 'PPTX_SHOW_CLOSED' } }
  expect(told('pptx.failed.v1')).toMatchObject([closed])
  expect(service.currentEvents().at(-1)).toMatchObject(closed)

  await service.openPresentation({ materialId })
  expect(told('pptx.opened.v1').at(-1)).toMatchObject({ frame: { slide: 7 } })
  expect(refreshed).toEqual([
    [materialId, 'program', 'cut'],
    ['both', 'preview', 'cut'],
  ])
  // Whoever saw the former show sees films and times of this one from their beginning.
  await service.resolveSceneSource(materialId, { surface: 'program' })
  expect(decks.audiences).toEqual([true])
})

test('a show that ended comes back to all stages that can show it, also when it found no place at first', async () => {
  const { service, decks, refreshed, add, told, stage, projectCoordinator } = desk()
  const open = async (name: string) => service.openPresentation({ materialId: await add(`/live ${name}.pptx`) })
  const { id: materialId } = (await open('a')).material
  const composition = { backgroundId: materialId, backgroundGainDb: 0, loopBackground: false, frameId: null, windows: [] }
  const compositions = ['broken', 'whole'].map((id) => testMaterial(id, 'composition', { composition }))
  projectCoordinator.updateActive(({ workspace }) => void workspace.materials.push(...compositions))
  stage('broken', 'previewMaterialId')
  stage('whole', 'programMaterialId')
  decks.shows.clear()
  for (const name of ['b', 'c', 'd']) await open(name)
  await expect(service.openPresentation({ materialId, ahead: true })).rejects.toThrow('Three')
  expect(told('pptx.failed.v1')).toMatchObject([{ materialId, error: { code: 'PPTX_SHOW_CLOSED' } }])

  vi.spyOn(console, 'error').mockReturnValueOnce()
  await service.openPresentation({ materialId })
  expect(refreshed).toEqual([
    ['broken', 'preview', 'cut'],
    ['whole', 'program', 'cut'],
  ])
})

test('a show that hangs keeps nobody from hearing that another has ended', async () => {
  const { service, decks, add, told } = desk()
  for (const name of ['a', 'b']) await service.openPresentation({ materialId: await add(`/live ${name}.pptx`) })
  vi.spyOn(decks.controller, 'readSlide').mockReturnValue(new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(WATCH_MS)
  decks.shows.delete('/live b.pptx')
  await vi.advanceTimersByTimeAsync(2 * WATCH_MS)
  expect(told('pptx.failed.v1')).toHaveLength(1)
})

test('only the live deck on air is heard, and a take that fails gives the sound back', async () => {
  const { service, decks, add } = desk()
  const materialId = await add('/live.pptx')
  await service.openPresentation({ materialId })
  const take = (program: Partial<ScenePresentation>) => service.prepareSceneActivation({ program } as PresentationChanges)
  await take(shown(materialId, 'pptx')).activate()
  expect(decks.heard.get('program')).toBe('/live.pptx')
  const still = take(shown('picture', 'image'))
  await still.activate()
  expect(decks.heard.get('program')).toBeNull()
  await still.rollback()
  expect(decks.heard.get('program')).toBe('/live.pptx')
})

test('a fourth deck takes the place of one that stands nowhere, and tells whose; it is refused while all are shown', async () => {
  const { service, add, stage, told, projectCoordinator } = desk()
  const ids: string[] = []
  for (const name of ['a', 'b', 'c', 'd', 'e']) ids.push(await add(`/live ${name}.pptx`))
  const [a = '', b = '', c = '', d = '', e = ''] = ids
  const prepare = (materialId: string) => service.openPresentation({ materialId })
  const replaced = () => told('pptx.failed.v1').map((event) => 'materialId' in event && event.materialId)
  for (const materialId of [a, b, c]) await prepare(materialId)
  await expect(service.openPresentation({ materialId: d, ahead: true })).rejects.toThrow('Three')
  expect(replaced()).toEqual([])
  stage(c, 'programMaterialId')
  stage(a, 'programMaterialId')
  stage(b, 'programMaterialId')
  await prepare(d)
  expect(replaced()).toEqual([c])
  expect(told('pptx.failed.v1')).toMatchObject([{ error: { message: expect.stringContaining('«live d.pptx»') as string } }])
  expect(service.canRestore(c)).toBe(false)
  stage(d, 'previewMaterialId')
  projectCoordinator.updateActive(({ workspace }) => void (workspace.streamScene.previewMaterialId = a))
  await expect(prepare(e)).rejects.toThrow('«live a.pptx», «live b.pptx», «live d.pptx»')
  stage(e, 'previewMaterialId')
  await prepare(e)
  expect(replaced()).toEqual([c, e, d])
})

test('a deck that has to give way while it is still being prepared is told so once', async () => {
  const { service, decks, add, told } = desk()
  const [first, second] = [await add('/live a.pptx'), await add('/live b.pptx')]
  await service.openPresentation({ materialId: first })
  await service.changeSlide({ materialId: first, slide: 5, surface: 'preview' })
  await service.closePresentation({ materialId: first })
  let finish = () => {}
  const turned = new Promise<void>((resolve) => (finish = resolve)).then(() => ({ mode: 'live', slide: 5 }) as const)
  vi.spyOn(decks.controller, 'changeSlide').mockReturnValueOnce(turned)
  const replaced = expect(service.openPresentation({ materialId: first })).rejects.toThrow('отменена')
  await vi.advanceTimersByTimeAsync(0)

  const prepare = vi.spyOn(decks.controller, 'prepare').mockRejectedValueOnce(codedError('PPTX_SESSION_LIMIT', 'Three'))
  prepare.mockReturnValue(new Promise(() => {}))
  void service.openPresentation({ materialId: second })
  await vi.advanceTimersByTimeAsync(0)
  expect(prepare).toHaveBeenCalledTimes(1)
  finish()
  await replaced
  await vi.waitFor(() => expect(prepare).toHaveBeenCalledTimes(2))
  expect(told('pptx.failed.v1')).toHaveLength(1)
})

test('a deck that is prepared anew begins with the slide that is chosen meanwhile', async () => {
  const { service, decks, add } = desk()
  const materialId = await add('/live.pptx')
  await service.openPresentation({ materialId })
  await service.changeSlide({ materialId, slide: 7, surface: 'preview' })
  Object.assign(decks.controller, { needsNewShow: async () => true })
  let finish = () => {}
  decks.pause = new Promise((resolve) => (finish = resolve))
  const prepared = service.whenPrepared(materialId)
  await vi.advanceTimersByTimeAsync(0)
  const chosen = service.controlPlayback({ materialId, action: 'first', surface: 'preview' })
  finish()
  await Promise.all([prepared, chosen])
  expect(service.snapshotPositions()[materialId]).toMatchObject({ preview: 1 })
})

test('a live show knows whether anybody sees it, on whatever displays', async () => {
  const { service, add, decks } = desk()
  const materialId = await add('/live.pptx')
  await service.openPresentation({ materialId })
  const show = async (surface: MaterialSurface) => (await service.resolveSceneSource(materialId, { surface }))?.resourceLease
  expect(await show('preview')).toBeUndefined()
  expect(decks.audiences).toEqual([])
  const hall = await show('program')
  const foyer = await show('physical-1')
  await hall?.release()
  // Shown anew it stays where it is.
  const foyerAnew = await show('physical-1')
  await foyer?.release()
  expect(decks.audiences).toEqual([true])
  await foyerAnew?.release()
  await show('stream-program')
  expect(decks.audiences).toEqual([true, false, true])
})

test('a take waits only a moment for a show that does not answer', async () => {
  const { service, add, decks } = desk()
  const materialId = await add('/live.pptx')
  await service.openPresentation({ materialId })
  vi.spyOn(decks.controller, 'setAudience').mockReturnValue(new Promise(() => {}))
  const taken = vi.fn()
  void service.resolveSceneSource(materialId, { surface: 'program', sourceSurface: 'preview' }).then(taken)
  await vi.advanceTimersByTimeAsync(500)
  expect(taken).toHaveBeenCalled()
})

test.each([true, false])('a protected deck asks first; accepted: %s', async (accepted) => {
  const { service, add, told, projectCoordinator } = desk()
  const materialId = await add('/protected.pptx')
  const count = () => projectCoordinator.snapshot()?.workspace.materials.length
  expect([count(), service.currentEvents()]).toMatchObject([0, [{ type: 'pptx.readonly.required.v1', materialId }]])
  await service.confirmReadOnly({ materialId, accepted })
  expect(count()).toBe(accepted ? 1 : 0)
  expect(told('pptx.ready.v1')).toMatchObject(accepted ? [{ deferred: true }] : [])
})

test('a deck that is closed while it is prepared stays closed, and its session ends, if need be later', async () => {
  const { service, decks, add } = desk()
  const materialId = await add('/live.pptx')
  let finish = () => {}
  decks.pause = new Promise((resolve) => (finish = resolve))
  const opening = expect(service.openPresentation({ materialId })).rejects.toMatchObject({ code: 'PPTX_OPERATION_CANCELLED' })
  await service.closePresentation({ materialId })
  decks.isStuck = true
  finish()
  await opening
  expect(service.canRestore(materialId)).toBe(false)
  expect(decks.sessions.size).toBe(1)
  decks.isStuck = false
  await service.dispose()
  expect(decks.sessions.size).toBe(0)
})

test('an opened project has every deck in its state: no program starts, and a damaged file holds nobody up', async () => {
  const stored = (id: string, route: string) =>
    testMaterial(id, 'presentation', {
      source: { uri: `external-file:${id}`, lastKnownPath: `/${id}.pptx` },
      metadata: { route, slideCount: 10 },
      positions: { preview: 4 },
    })
  const [still, live] = ['quicklook-pdf', 'powerpoint-capture']
  const { service, decks, projectCoordinator, told, metadataOf } = desk([
    stored('bad', still!),
    stored('simple', still!),
    stored('live', live!),
    stored('live by now', still!),
  ])
  await service.synchronizeProject(projectCoordinator.snapshot()!)
  await vi.waitFor(() => expect(told('pptx.ready.v1')).toHaveLength(3))
  expect(told('pptx.ready.v1')).toMatchObject([
    { material: { id: 'live' }, deferred: true, frame: { slide: 4 } },
    { material: { id: 'simple' }, frame: { slide: 4, url: expect.stringMatching('lyr-pptx://frame/simple/4/') } },
    { material: { id: 'live by now' }, deferred: true, frame: { slide: 4 } },
  ])
  expect(told('pptx.failed.v1')).toMatchObject([{ materialId: 'bad', error: { code: 'PPTX_PACKAGE_INVALID' } }])
  expect([decks.shows.size, metadataOf('live by now')?.['route']]).toEqual([0, live])
  // Its speaker has left that slide out since.
  vi.spyOn(decks.controller, 'changeSlide').mockResolvedValueOnce({ mode: 'live', slide: 5 })
  expect(await service.openPresentation({ materialId: 'live' })).toMatchObject({ frame: { slide: 5 } })
})
