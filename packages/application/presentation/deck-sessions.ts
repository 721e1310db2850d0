import type { FrameFile } from '#contracts/frame/frame-file.ts'
import { PRESENTATION_ROUTES } from '#contracts/presentation/presentation-analysis.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import { settleOwners } from '../core/settle-owners.ts'
import { drawPages } from '../material/drawn-pages.ts'
import { refuse, type LiveDeck, type StillDeck } from './deck.ts'
import type { LiveDecks } from './live-decks.ts'

export interface DeckSessionsOptions {
  readonly controller: PresentationControllerPort
  readonly lives: LiveDecks
  readonly idFactory: () => string
}

/** Opens the files of slide shows, and sees to it that whatever was opened ends. */
export function createDeckSessions({ controller, lives, idFactory }: DeckSessionsOptions) {
  /** Those that could not end stay here and are tried again with the next. */
  const ending = new Set<string>()

  async function end(...sessions: readonly string[]): Promise<void> {
    for (const session of sessions) ending.add(session)
    const endings = [...ending].map((session) => async () => {
      await controller.close(session)
      ending.delete(session)
    })
    await settleOwners(endings, 'Не все ресурсы презентаций удалось освободить.').catch((error: unknown) => {
      throw Object.assign(error as AggregateError, { code: 'PPTX_CLEANUP_FAILED' })
    })
  }

  /** The file itself decides how it is shown: it may have changed since the project was saved. */
  async function open({
    id,
    source,
    positions = {},
    metadata,
  }: Pick<Material, 'id' | 'source' | 'positions' | 'metadata'>): Promise<StillDeck | LiveDeck> {
    // A show that has not ended yet may take the place of this one.
    await end().catch(() => {})
    const session = idFactory()
    const opened = await controller.prepare(source.lastKnownPath ?? '', { materialId: session })
    const counted = opened.slideCount > 0 && { slideCount: opened.slideCount, slideCountPending: false }
    const stay = { id, session, metadata: { ...metadata, ...counted, route: PRESENTATION_ROUTES.still } }
    try {
      if (opened.mode === 'live') {
        const known = { ...stay.metadata, route: PRESENTATION_ROUTES.live, preparationRequired: false }
        const [program = 1, preview = 1] = [positions['program'], positions['preview']].map((slide) => Number(slide) || 1)
        return await lives.join(opened, { ...stay, metadata: known }, program === 1 ? preview : program)
      }
      const drawer = {
        pageCount: opened.slideCount,
        hiddenPages: new Set(opened.hiddenSlides),
        renderPage: (slide: number) => drawSlide(session, slide),
        drawAhead: (slide: number) => controller.drawAhead?.(session, slide),
        retainPages: (slides: readonly number[]) => controller.retainPages?.(session, slides),
      }
      const pages = await drawPages(id, drawer, (surface) => positions[surface])
      return Object.freeze({ ...pages, ...stay, mode: 'static' })
    } catch (error) {
      await end(session).catch(() => {})
      throw error
    }
  }

  async function drawSlide(session: string, slide: number): Promise<FrameFile> {
    const drawn = await controller.changeSlide(session, slide)
    if (drawn.mode === 'static') return drawn.frame
    throw refuse('FRAME_NOT_READY')
  }

  return Object.freeze({ open, end })
}

export type DeckSessions = ReturnType<typeof createDeckSessions>
