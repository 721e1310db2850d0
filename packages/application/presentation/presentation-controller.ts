import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import { PRESENTATION_ROUTES, type PresentationAnalysis } from '#contracts/presentation/presentation-analysis.ts'
import { assertPresentationControllerPort } from '#ports/core/port-checks.ts'
import type { SavedFile } from '#ports/files/saved-file.ts'
import type { PdfDocument, PdfDocuments } from '#ports/pdf/pdf-documents.ts'
import type { DeckPrinter } from '#ports/presentation/deck-printer.ts'
import type { LiveShows } from '#ports/presentation/live-shows.ts'
import type { PresentationControllerPort, StaticPresentationSession } from '#ports/presentation/presentation-controller.ts'
import { settlesWithin } from '../core/patiently.ts'

export interface PresentationControllerOptions {
  readonly analyze: (location: string) => Promise<PresentationAnalysis>
  readonly printer: DeckPrinter
  readonly documents: PdfDocuments
  /** The file as it is now. */
  readonly lookAt: (location: string) => Promise<SavedFile>
  /** Nothing where no program can run a show. */
  readonly liveShows: () => LiveShows | undefined
}

const WIDE_SCREEN = 16 / 9
/** A deck that is there does not wait longer for a disk to say whether its file has changed. */
const LOOK_MS = 250

/** Opens slide shows the way each can be shown: printed once as still pictures, or run by a program. */
export function createPresentationController({ analyze, printer, documents, lookAt, liveShows }: PresentationControllerOptions) {
  /** The printed slides of each material whose deck is still. */
  const printed = new Map<string, PdfDocument>()
  /** The file of each material as it was read. */
  const sources = new Map<string, SavedFile>()

  function liveShowOf(materialId: string): LiveShows {
    const shows = liveShows()
    if (!shows?.has(materialId)) throw new Error('PPTX_NOT_READY')
    return shows
  }

  async function prepareStill(
    location: string,
    materialId: string,
    { aspectRatio = WIDE_SCREEN, hiddenSlides }: PresentationAnalysis,
  ): Promise<StaticPresentationSession> {
    const document = await documents.open(await printer.print(location, { aspectRatio }))
    try {
      const frame = await document.renderPage(1)
      printed.set(materialId, document)
      return { mode: 'static', frame, slideCount: document.pageCount, hiddenSlides }
    } catch (error) {
      await document.dispose()
      throw error
    }
  }

  async function prepareLive(location: string, materialId: string, analysis: PresentationAnalysis) {
    const shows = liveShows()
    if (!shows) throw deckFaults.unavailable()
    return shows.prepare(location, { materialId, analysis })
  }

  /** Whether the file was saved anew since. */
  async function isOutdated(materialId: string, location: string): Promise<boolean> {
    const source = sources.get(materialId)
    source?.relocate(location)
    return (await source?.isOutdated()) === true
  }

  return Object.freeze(
    assertPresentationControllerPort({
      analyze,
      async prepare(location, { materialId }) {
        const analysis = await analyze(location)
        const source = await lookAt(location)
        const prepareIt = analysis.route === PRESENTATION_ROUTES.still ? prepareStill : prepareLive
        const session = await prepareIt(location, materialId, analysis)
        sources.set(materialId, source)
        return session
      },
      async open(materialId) {
        return printed.has(materialId) ? { mode: 'static' } : liveShowOf(materialId).open(materialId)
      },
      async printAnew(materialId, location) {
        if (!(await isOutdated(materialId, location))) return false
        const { route, aspectRatio = WIDE_SCREEN } = await analyze(location)
        if (route !== PRESENTATION_ROUTES.still) return false
        await printer.print(location, { aspectRatio })
        return true
      },
      async needsNewShow(materialId, location) {
        const look = isOutdated(materialId, location)
        if (!(await settlesWithin(look, LOOK_MS)) || !(await look)) return false
        const { route } = await analyze(location)
        return route === PRESENTATION_ROUTES.live || !printed.has(materialId)
      },
      isLiveSessionAvailable: (materialId) => liveShows()?.isAvailable(materialId) ?? false,
      readSlide: async (materialId) => (printed.has(materialId) ? null : ((await liveShows()?.readSlide(materialId)) ?? null)),
      async enterControl(materialId) {
        if (printed.has(materialId)) return { ok: true, mode: 'static' }
        return liveShowOf(materialId).enterControl(materialId)
      },
      async changeSlide(materialId, slide) {
        const document = printed.get(materialId)
        if (!document) return liveShowOf(materialId).changeSlide(materialId, slide)
        return { slide, mode: 'static', frame: await document.renderPage(slide) }
      },
      controlPlayback: async (materialId, action) =>
        // Still slides have nothing to play; whoever turns them does so by himself.
        printed.has(materialId) ? {} : liveShowOf(materialId).controlPlayback(materialId, action),
      setAudience: async (materialId, present) => liveShows()?.setAudience(materialId, present),
      setActiveProgram: async (materialId, settings, place) =>
        (await liveShows()?.setActiveProgram(materialId, settings, place)) ?? materialId,
      setProgramAudio: async (materialId, on) =>
        liveShows()?.has(materialId) ? liveShowOf(materialId).setProgramAudio(materialId, on) : { ok: true, skipped: true },
      drawAhead: (materialId, slide) => printed.get(materialId)?.drawAhead(slide),
      retainPages: (materialId, slides) => printed.get(materialId)?.retainPages(slides),
      async close(materialId) {
        const document = printed.get(materialId)
        printed.delete(materialId)
        sources.delete(materialId)
        await document?.dispose()
        await liveShows()?.close(materialId)
        return true
      },
      exportPdf: printer.exportPdf,
    } satisfies PresentationControllerPort),
  )
}
