import { codedError, errorCode, failureOf } from '#contracts/core/coded-error.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import type { PdfCommand } from '#contracts/pdf/pdf-command.ts'
import type { PdfEvent, PdfFrame, PdfPageEvent, PdfReadyEvent, PdfSettingsEvent } from '#contracts/pdf/pdf-event.ts'
import { isMaterialSurface, MATERIAL_SURFACES, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { assertPdfDocumentPort } from '#ports/core/port-checks.ts'
import type { PdfDocument, PdfDocuments } from '#ports/pdf/pdf-documents.ts'
import { createPublisher } from '../core/publisher.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'
import { createPageSessions, shownPage, shownPages } from '../material/page-session.ts'
import { createPageShows, type PagedMaterial, type RefreshSurface } from '../material/page-shows.ts'

export interface PdfMaterialServiceOptions {
  readonly documents: PdfDocuments
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  readonly onMaterialChanged?: RefreshSurface
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial?: (materialId: string) => Promise<unknown>
}

type Payload<Type extends PdfCommand['type']> = Extract<PdfCommand, { type: Type }>['payload']

interface LoadedPdf extends PagedMaterial {
  readonly document: PdfDocument
  /** The drawn pages that are still needed. */
  readonly frames: Map<number, FrameFile>
}

const refuse = (code: string, message: string, details: object = {}) =>
  Object.assign(codedError(`PDF_${code}`, message, { details }), { name: 'PdfMaterialError' })

const frameUrl = (materialId: string, page: number): string => `lyr-pdf://frame/${encodeURIComponent(materialId)}/${page}`

/** A document may have fewer pages now than when the project was saved. */
const savedPage = (saved: unknown, count: number): number => Math.min(count, Math.max(1, Math.trunc(toNumber(saved)) || 1))

/** The PDF documents of the open project: each stands on a page of its own on every surface. */
export function createPdfMaterialService({
  documents,
  projectCoordinator,
  idFactory,
  onMaterialChanged = () => {},
  removeMaterial,
}: PdfMaterialServiceOptions) {
  assertPdfDocumentPort(documents)
  const events = createPublisher<PdfEvent>()
  const { publish } = events
  const library = createMaterialLibrary<'pdf', LoadedPdf, PdfReadyEvent>({
    kind: 'pdf',
    domain: 'pdf',
    projectCoordinator,
    idFactory,
    publish,
    load,
    relocate: ({ document }, { source: { lastKnownPath } }) => lastKnownPath && document.relocate(lastKnownPath),
    close,
    createMaterial,
    readyEvent: (pdf, material) => ({ type: 'pdf.ready.v1', material, frame: frameOn(pdf, 'preview'), playing: false }),
    failureCode: 'PDF_IMPORT_FAILED',
    isOverload: (error) => errorCode(error) === 'PDF_RENDER_TIMEOUT',
  })
  const { loaded, find: findMaterial } = library
  let disposed = false

  const shows = createPageShows<LoadedPdf, PdfPageEvent | undefined>({
    materials: loaded,
    findMaterial,
    onMaterialChanged,
    presentation: { kind: 'pdf', pageField: 'page' },
    superseded: ['PDF_SELECTION_SUPERSEDED', 'Выбор страницы устарел.'],
    onTurned(pdf, surface, isSearch) {
      keepNeeded(pdf)
      if (!isSearch) drawNext(pdf, surface)
      return publishSurface(isSearch ? 'pdf.scrub.preview.v1' : 'pdf.page.changed.v1', pdf.id, surface)
    },
    onPlaybackChanged: (materialId, surface) => void publishSurface('pdf.playback.changed.v1', materialId, surface),
    onPlaybackFailed: (materialId, surface, error) =>
      publish({ type: 'pdf.failed.v1', materialId, surface, error: failureOf(error, 'PDF_PLAYBACK_FAILED') }),
  })

  function keepNeeded({ document, frames, sessions }: LoadedPdf): void {
    const needed = [...new Set([1, ...shownPages(sessions)])]
    document.retainPages(needed)
    for (const page of [...frames.keys()]) if (!needed.includes(page)) frames.delete(page)
  }

  /** Speakers mostly go on to the next page: it is drawn by then. */
  function drawNext({ document, pageCount, sessions }: LoadedPdf, surface: MaterialSurface): void {
    const next = sessions[surface].page + 1
    if (next <= pageCount) document.renderPage(next).catch(() => {})
  }

  function frameOn({ id, frames, sessions, pageCount }: LoadedPdf, surface: MaterialSurface): PdfFrame | undefined {
    const page = shownPage(sessions[surface])
    const frame = frames.get(page)
    return frame && { page, pageCount, width: frame.width, height: frame.height, url: frameUrl(id, page) }
  }

  function publishSurface(type: PdfPageEvent['type'], materialId: string, surface: MaterialSurface): PdfPageEvent | undefined {
    const pdf = loaded.get(materialId)
    const material = findMaterial(materialId)
    if (!pdf || !material) return undefined
    const event = { type, material, surface, playing: pdf.sessions[surface].playing, frame: frameOn(pdf, surface) }
    publish(event)
    return event
  }

  async function load({
    id,
    source: { lastKnownPath = '' },
    positions = {},
    settings,
  }: Pick<Material, 'id' | 'source' | 'positions'> & { readonly settings?: Material['settings'] }): Promise<LoadedPdf> {
    const document = await documents.open(lastKnownPath)
    const { pageCount } = document
    const sessions = createPageSessions((surface) => savedPage(positions[surface] ?? settings?.['page'], pageCount))
    const frames = new Map<number, FrameFile>()
    const pdf: LoadedPdf = Object.freeze({
      id,
      document,
      frames,
      sessions,
      pageCount,
      isPrepared: (page: number) => frames.has(page),
      async prepare(page: number): Promise<void> {
        // Neither the page that is shown nor the one that comes may go meanwhile.
        document.retainPages([...new Set([1, page, ...shownPages(sessions)])])
        frames.set(page, await document.renderPage(page))
      },
    })
    try {
      for (const page of new Set([1, ...shownPages(sessions)])) await pdf.prepare(page)
      return pdf
    } catch (error) {
      await document.dispose()
      throw error
    }
  }

  function close(pdf: LoadedPdf): void {
    shows.end(pdf)
    pdf.document.dispose().catch((error: unknown) => console.error('[LYR2 PDF CLOSE FAILED]', error))
  }

  function need(materialId: string, surface?: unknown): LoadedPdf {
    const pdf = loaded.get(materialId)
    if (!pdf) throw refuse('NOT_READY', 'PDF ещё не готов.', { materialId, ...(surface !== undefined && { surface }) })
    return pdf
  }

  function updateSettings({ materialId, patch }: Payload<'pdf.settings.update.v1'>): PdfSettingsEvent {
    const pdf = need(materialId)
    projectCoordinator.updateActive((project) => {
      const material = project.workspace.materials.find(({ id, kind }) => id === materialId && kind === 'pdf')
      if (!material) throw refuse('MATERIAL_MISSING', 'PDF отсутствует в проекте.', { materialId })
      Object.assign(material.settings, patch)
    })
    shows.settingsChanged(pdf, patch)
    const material = findMaterial(materialId)
    if (!material) throw refuse('MATERIAL_MISSING', 'PDF отсутствует в проекте.', { materialId })
    const event = { type: 'pdf.settings.changed.v1', material } as const
    publish(event)
    return event
  }

  return Object.freeze({
    async importPdf(payload: MaterialImportPayload): Promise<PdfReadyEvent> {
      if (disposed) throw refuse('SERVICE_DISPOSED', 'PDF service закрыт.')
      return library.importMaterial(payload)
    },
    async removePdf({ materialId }: { readonly materialId: string }): Promise<MaterialRemovedEvent<'pdf'>> {
      if (disposed) throw refuse('SERVICE_DISPOSED', 'PDF service закрыт.')
      if (!findMaterial(materialId)) throw refuse('NOT_FOUND', 'PDF отсутствует в проекте.', { materialId })
      if (!removeMaterial) throw refuse('REMOVE_OWNER_UNAVAILABLE', 'Удаление PDF недоступно.')
      return library.remove(materialId, removeMaterial)
    },
    releaseMaterial: library.releaseMaterial,
    async synchronizeProject(project: ProjectDocument, options: { readonly signal?: AbortSignal } = {}): Promise<void> {
      if (options.signal?.aborted) return
      shows.reset()
      await library.synchronizeProject(project, options)
    },
    async selectPage({ materialId, page, surface, purpose }: Payload<'pdf.page.select.v1'>): Promise<PdfPageEvent | undefined> {
      const pdf = need(materialId, surface)
      if (!isMaterialSurface(surface)) throw refuse('NOT_READY', 'PDF ещё не готов.', { materialId, surface })
      if (!Number.isInteger(page) || page < 1 || page > pdf.pageCount)
        throw refuse('PAGE_MISSING', 'Страница PDF отсутствует.', { materialId, page })
      return shows.turnTo(pdf, surface, page, { isSearch: purpose === 'scrub-preview' })
    },
    async controlPlayback({
      materialId,
      action,
      surface,
    }: Payload<'pdf.playback.control.v1'>): Promise<PdfPageEvent | PdfSettingsEvent | undefined> {
      const pdf = need(materialId)
      if (action === 'toggle-loop')
        return updateSettings({ materialId, patch: { loop: findMaterial(materialId)?.settings['loop'] !== true } })
      if (!isMaterialSurface(surface)) throw refuse('SURFACE_INVALID', 'Неизвестная поверхность PDF.', { surface })
      await shows.control(pdf, surface, action)
      return publishSurface('pdf.playback.changed.v1', materialId, surface)
    },
    updateSettings,
    async resolveSceneSource(
      materialId: string,
      { surface = 'preview', sourceSurface = surface }: SceneSourceRequest = {},
    ): Promise<SceneSource | null> {
      const pdf = loaded.get(materialId)
      const settings = findMaterial(materialId)?.settings
      const session = pdf?.sessions[sourceSurface]
      const frame = pdf && frameOn(pdf, sourceSurface)
      if (!frame || !settings || !session) return null
      const isSearch = session.scrubPage !== undefined
      if (!isSearch) drawNext(pdf, sourceSurface)
      const presentation = Object.freeze({
        kind: 'pdf',
        ...frame,
        settings: isSearch ? { ...settings, transitionType: 'cut', transitionDurationMs: 0 } : settings,
      })
      return Object.freeze({ materialId, kind: 'pdf', presentation })
    },
    /** The file of a page that somebody shows. */
    getFrame: (materialId: string, page: number): FrameFile | null => loaded.get(materialId)?.frames.get(page) ?? null,
    getSurfaceState(materialId: string, surface: string) {
      const pdf = loaded.get(materialId)
      if (!pdf || !isMaterialSurface(surface)) return undefined
      const { page, playing } = pdf.sessions[surface]
      return { page, pageCount: pdf.pageCount, playing }
    },
    snapshotPositions: (): Record<string, Record<string, number>> =>
      Object.fromEntries(
        [...loaded.values()].map(({ id, sessions }) => [
          id,
          Object.fromEntries(MATERIAL_SURFACES.map((surface) => [surface, sessions[surface].page])),
        ]),
      ),
    /** What somebody has to hear who was not there before. */
    currentEvents: (): PdfEvent[] =>
      library.currentEvents().flatMap((event): PdfEvent[] => {
        const pdf = event.type === 'pdf.ready.v1' ? loaded.get(event.material.id) : undefined
        if (!pdf || event.type !== 'pdf.ready.v1') return [event]
        const playback = (surface: MaterialSurface): PdfPageEvent => ({
          type: 'pdf.playback.changed.v1',
          material: event.material,
          surface,
          playing: pdf.sessions[surface].playing,
          frame: frameOn(pdf, surface),
        })
        return [event, playback('program'), playback('preview')]
      }),
    commitScene: shows.commitScene,
    handleProgramChange: shows.handleProgramChange,
    commitStreamScene: shows.commitStreamScene,
    commitPhysicalSurface: shows.commitPhysicalSurface,
    releasePhysicalSurface: shows.releasePhysicalSurface,
    subscribe: events.subscribe,
    dispose(): void {
      disposed = true
      library.dispose()
      events.dispose()
    },
  })
}

export type PdfMaterialService = ReturnType<typeof createPdfMaterialService>

function createMaterial(id: string, { document, pageCount }: LoadedPdf, given: string): Material {
  return {
    id,
    kind: 'pdf',
    name: given.slice(given.lastIndexOf('/') + 1),
    source: { uri: `external-file:${id}`, lastKnownPath: document.location },
    settings: {
      ...DEFAULT_PICTURE_SETTINGS,
      page: 1,
      pageCount,
      autoplay: false,
      intervalMs: 5000,
      loop: false,
      transitionType: 'cut',
      transitionDurationMs: 500,
    },
  }
}
