import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import type { PdfEvent } from '#contracts/pdf/pdf-event.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { testMaterial } from '#contracts/project/test-project.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createPlayedProject } from '../image/played-images.ts'
import { createPdfMaterialService } from './pdf-material-service.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const PAGES = 3

function desk(materials: Material[] = [], refresh: () => unknown = () => undefined) {
  const retained: (readonly number[])[] = []
  const document = {
    location: '',
    relocate: () => {},
    pageCount: PAGES,
    title: '',
    renderPage: async (page: number) => ({ page, width: 1920, height: 1080 }) as Partial<FrameFile> as FrameFile,
    drawAhead: () => {},
    retainPages: (pages: readonly number[]) => void retained.push(pages),
    dispose: async () => {},
  }
  const projectCoordinator = createPlayedProject(materials)
  const shown: unknown[] = []
  const service = createPdfMaterialService({
    documents: { open: async () => document },
    projectCoordinator,
    idFactory: () => 'talk',
    onMaterialChanged(_id, surface, { transition }) {
      shown.push([surface, transition.type])
      return refresh()
    },
  })
  const events: PdfEvent[] = []
  service.subscribe((event) => void events.push(event))
  const pages = () => events.flatMap((event) => (event.type === 'pdf.page.changed.v1' ? [event.frame?.page] : []))
  return { service, projectCoordinator, document, shown, retained, pages }
}

test('a show goes through the pages by time, with its transition, and begins again when it loops', async () => {
  const { service, shown, pages } = desk()
  await service.importPdf({ location: '/talk.pdf', catalogScope: 'studio' })
  service.updateSettings({ materialId: 'talk', patch: { intervalMs: 250, loop: true, transitionType: 'dissolve' } })
  await service.controlPlayback({ materialId: 'talk', action: 'play', surface: 'program' })
  await vi.advanceTimersByTimeAsync(3 * 250 + 10)
  expect(pages()).toEqual([2, 3, 1])
  expect(shown).toEqual(Array(3).fill(['program', 'dissolve']))
  service.updateSettings({ materialId: 'talk', patch: { loop: false } })
  await vi.advanceTimersByTimeAsync(10 * 250)
  expect(service.getSurfaceState('talk', 'program')).toEqual({ page: PAGES, pageCount: PAGES, playing: false })
})

test('a looping show goes on when its document is saved anew with fewer pages', async () => {
  const { service, document, pages } = desk()
  await service.importPdf({ location: '/sponsors.pdf', catalogScope: 'studio' })
  service.updateSettings({ materialId: 'talk', patch: { intervalMs: 250, loop: true } })
  await service.controlPlayback({ materialId: 'talk', action: 'play', surface: 'program' })
  await vi.advanceTimersByTimeAsync(260)
  vi.spyOn(document, 'renderPage').mockImplementationOnce(async () => {
    document.pageCount = 2
    throw new Error('PDF_PAGE_MISSING')
  })
  await vi.advanceTimersByTimeAsync(2 * 250)
  expect(pages()).toEqual([2, 1, 2])
})

test('a show waits while a new version of its document is being copied, and says so once', async () => {
  const { service, document, pages } = desk()
  await service.importPdf({ location: '/sponsors.pdf', catalogScope: 'studio' })
  service.updateSettings({ materialId: 'talk', patch: { intervalMs: 250 } })
  const failed = vi.fn<() => void>()
  service.subscribe(({ type }) => type === 'pdf.failed.v1' && failed())
  const copied = vi.spyOn(document, 'renderPage').mockRejectedValue(codedError('PDF_FILE_CHANGED', 'Half'))
  await service.controlPlayback({ materialId: 'talk', action: 'play', surface: 'program' })
  await vi.advanceTimersByTimeAsync(3 * 250 + 10)
  copied.mockRestore()
  await vi.advanceTimersByTimeAsync(2 * 250)
  expect(pages()).toEqual([2, 3])
  expect(failed).toHaveBeenCalledOnce()
})

test('a searched page is looked at without leaving the one that stands', async () => {
  const { service, retained } = desk()
  await service.importPdf({ location: '/talk.pdf', catalogScope: 'studio' })
  await service.selectPage({ materialId: 'talk', page: 3, surface: 'preview', purpose: 'scrub-preview' })
  const look = await service.resolveSceneSource('talk', { surface: 'preview' })
  expect(look?.presentation).toMatchObject({ page: 3, settings: { transitionType: 'cut', transitionDurationMs: 0 } })
  expect(service.getSurfaceState('talk', 'preview')?.page).toBe(1)
  expect(retained.at(-1)).toEqual([1, 3])
  await expect(
    service.selectPage({ materialId: 'talk', page: 4, surface: 'preview', purpose: 'navigation' }),
  ).rejects.toMatchObject({ code: 'PDF_PAGE_MISSING' })
})

test('when the page that a search ended on does not come, the one looked at last stays, and a show goes on from there', async () => {
  const { service, document } = desk()
  await service.importPdf({ location: '/talk.pdf', catalogScope: 'studio' })
  const select = (page: number, purpose: 'navigation' | 'scrub-preview') =>
    service.selectPage({ materialId: 'talk', page, surface: 'program', purpose })
  await select(2, 'scrub-preview')
  vi.spyOn(document, 'renderPage').mockRejectedValueOnce(new Error('PDF_FILE_CHANGED'))
  await expect(select(3, 'navigation')).rejects.toThrow('PDF_FILE_CHANGED')
  expect(service.getSurfaceState('talk', 'program')?.page).toBe(2)
})

test('a surface whose turn fails still has the page that it stood on, whatever others turned to meanwhile', async () => {
  let fail: (error: Error) => void = () => {}
  const outcomes = [undefined, new Promise((_, reject) => (fail = reject)), undefined]
  const { service } = desk([], () => outcomes.shift())
  await service.importPdf({ location: '/talk.pdf', catalogScope: 'studio' })
  const turn = (surface: MaterialSurface, page: number) =>
    service.selectPage({ materialId: 'talk', page, surface, purpose: 'navigation' })
  await turn('preview', 2)
  const failing = expect(turn('preview', 3)).rejects.toThrow('taken')
  await turn('program', 1)
  fail(new Error('taken'))
  await failing
  expect(await service.resolveSceneSource('talk', { surface: 'preview' })).toMatchObject({ presentation: { page: 2 } })
})

test('a document that has lost pages comes to Preview with its last one when its former page is gone', async () => {
  const { service, document } = desk()
  await service.importPdf({ location: '/talk.pdf', catalogScope: 'studio' })
  await service.selectPage({ materialId: 'talk', page: 3, surface: 'preview', purpose: 'navigation' })
  const render = document.renderPage
  document.renderPage = async (page) => {
    document.pageCount = 2
    if (page > 2) throw codedError('PDF_PAGE_MISSING', 'Gone')
    return render(page)
  }
  expect(await service.resolveSceneSource('talk')).toMatchObject({ presentation: { page: 2, pageCount: 2 } })
})

test('a document that has lost pages since it was saved stands on its last one', async () => {
  const source = { uri: 'external-file:old', lastKnownPath: '/old.pdf' }
  const { service, projectCoordinator } = desk([testMaterial('old', 'pdf', { source, positions: { program: 7 } })])
  await service.synchronizeProject(projectCoordinator.snapshot()!)
  await vi.waitFor(() => expect(service.snapshotPositions()['old']).toMatchObject({ program: PAGES, preview: 1 }))
})

test('a page that comes to Preview has its picture, also when the program it came from was turned on just then', async () => {
  const { service } = desk()
  await service.importPdf({ location: '/talk.pdf', catalogScope: 'studio' })
  const turnTo = (page: number) => service.selectPage({ materialId: 'talk', page, surface: 'program', purpose: 'navigation' })
  await turnTo(3)
  const source = await service.resolveSceneSource('talk', { surface: 'preview', sourceSurface: 'program' })
  await turnTo(2)
  const scene = { revision: 1, previewMaterialId: 'talk', programMaterialId: null }
  const presentation = (source ?? expect.fail()).presentation as ScenePresentation
  service.commitScene({ type: 'scene.preview.changed.v1', scene, presentation })
  await vi.advanceTimersByTimeAsync(0)
  expect(service.getFrame('talk', 3)).toMatchObject({ page: 3 })
})
