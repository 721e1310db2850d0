import { codedError, errorCode, failureOf } from '#contracts/core/coded-error.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import type { PdfCommand } from '#contracts/pdf/pdf-command.ts'
import type { PdfEvent, PdfFrame, PdfPageEvent, PdfReadyEvent, PdfSettingsEvent } from '#contracts/pdf/pdf-event.ts'
import {
  isLiveMaterialSurface,
  isMaterialSurface,
  MATERIAL_SURFACES,
  type MaterialSurface,
} from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { assertPdfDocumentPort } from '#ports/core/port-checks.ts'
import type { PdfDocument, PdfDocuments } from '#ports/pdf/pdf-documents.ts'
import { createPublisher } from '../core/publisher.ts'
import { drawPages, type DrawnPages } from '../material/drawn-pages.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'
import { shownPage, turnSettings } from '../material/page-session.ts'
import { createPageShows, type RefreshSurface } from '../material/page-shows.ts'

export interface PdfMaterialServiceOptions {
  readonly documents: PdfDocuments
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  readonly onMaterialChanged?: RefreshSurface
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial?: (materialId: string) => Promise<unknown>
}

type Payload<Type extends PdfCommand['type']> = Extract<PdfCommand, { type: Type }>['payload']

interface LoadedPdf extends DrawnPages {
  readonly document: PdfDocument
}

const refuse = (code: string, message: string, details: object = {}) =>
  Object.assign(codedError(`PDF_${code}`, message, { details }), { name: 'PdfMaterialError' })

/** Another picture has another address, also when it shows the same page. */
const frameUrl = (materialId: string, { page, version }: FrameFile): string =>
  `lyr-pdf://frame/${encodeURIComponent(materialId)}/${page}${version === undefined ? '' : `/${version}`}`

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
      pdf.keepNeeded()
      if (!isSearch) pdf.drawNext(surface)
      return publishSurface(isSearch ? 'pdf.scrub.preview.v1' : 'pdf.page.changed.v1', pdf.id, surface)
    },
    onPlaybackChanged: (materialId, surface) => void publishSurface('pdf.playback.changed.v1', materialId, surface),
    onPlaybackFailed: (materialId, surface, error) =>
      publish({ type: 'pdf.failed.v1', materialId, surface, error: failureOf(error, 'PDF_PLAYBACK_FAILED') }),
  })

  function frameOn({ id, frameOf, sessions, pageCount }: LoadedPdf, surface: MaterialSurface): PdfFrame | undefined {
    const page = shownPage(sessions[surface])
    const frame = frameOf(page)
    return frame && { page, pageCount, width: frame.width, height: frame.height, url: frameUrl(id, frame) }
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
    try {
      const pages = await drawPages(id, document, (surface) => positions[surface] ?? settings?.['page'])
      return Object.freeze({
        ...pages,
        document,
        get pageCount() {
          return document.pageCount
        },
      })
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
      try {
        return await shows.turnTo(pdf, surface, page, { isSearch: purpose === 'scrub-preview' })
      } catch (error) {
        // The file has fewer pages now than the operator was told.
        if (errorCode(error) === 'PDF_PAGE_MISSING') publishSurface('pdf.playback.changed.v1', materialId, surface)
        throw error
      }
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
      // Whoever puts it on Preview is to see the file as it is now. What fails there leaves the page as it was.
      if (session && surface === sourceSurface && !isLiveMaterialSurface(surface)) {
        await pdf.prepare(shownPage(session)).catch(() => undefined)
        const last = pdf.pageCount
        const turnBack = () => Object.assign(session, { page: last, scrubPage: undefined })
        if (shownPage(session) > last) await pdf.prepare(last).then(turnBack, () => undefined)
      }
      const frame = pdf && frameOn(pdf, sourceSurface)
      if (!frame || !settings || !session) return null
      if (session.scrubPage === undefined) pdf.drawNext(sourceSurface)
      const presentation = Object.freeze({
        kind: 'pdf',
        ...frame,
        settings: turnSettings(session, settings),
      })
      return Object.freeze({ materialId, kind: 'pdf', presentation })
    },
    /** The file of a page that somebody shows. */
    getFrame: (materialId: string, page: number): FrameFile | null => loaded.get(materialId)?.frameOf(page) ?? null,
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
    whenPrepared: library.whenPrepared,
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
