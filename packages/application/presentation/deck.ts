import { codedError } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { createMaterialSurfaceStates, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { PRESENTATION_ROUTES } from '#contracts/presentation/presentation-analysis.ts'
import type { PptxFrameView } from '#contracts/presentation/presentation-event.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { DrawnPages } from '../material/drawn-pages.ts'
import { shownPage } from '../material/page-session.ts'
import type { LiveShow } from './live-decks.ts'

interface DeckOf<Mode extends string> {
  readonly id: string
  readonly mode: Mode
  /** What the material is to know of its file. */
  readonly metadata: NonNullable<Material['metadata']>
}

/** Its slides are still pictures: every surface stands on a slide of its own. */
export interface StillDeck extends DeckOf<'static'>, DrawnPages {
  readonly session: string
}

/** A program runs it: all surfaces show the same. */
export interface LiveDeck extends DeckOf<'live'> {
  readonly session: string
  readonly show: LiveShow
}

/** A program will run it once the operator has it prepared. */
export interface DeferredDeck extends DeckOf<'deferred'> {
  readonly slides: Readonly<Record<MaterialSurface, number>>
}

export type Deck = StillDeck | LiveDeck | DeferredDeck

export const refuse = (code: string, message: string = `PPTX_${code}`) => codedError(`PPTX_${code}`, message)

export const isLiveRoute = (metadata: unknown): boolean => ownField(metadata, 'route') === PRESENTATION_ROUTES.live

/** Until a picture tells. */
const FULL_HD = Object.freeze({ width: 1920, height: 1080 })

/** Pages keep what they know by its address: the slides of a file that was saved anew need others. */
const slideUrl = ({ id, session }: StillDeck, slide: number): string =>
  `lyr-pptx://frame/${encodeURIComponent(id)}/${slide}/${encodeURIComponent(session)}`

export function deferDeck({ id, positions = {}, metadata = {} }: Pick<Material, 'id' | 'positions' | 'metadata'>): DeferredDeck {
  const count = Number(metadata['slideCount']) || 1
  const savedSlide = (surface: MaterialSurface) => Math.min(count, Math.max(1, Math.trunc(Number(positions[surface])) || 1))
  return Object.freeze({ id, mode: 'deferred', slides: createMaterialSurfaceStates(savedSlide), metadata })
}

/** Where the deck stands on every surface. */
export function slidesOf(deck: Deck): Readonly<Record<MaterialSurface, number>> {
  if (deck.mode === 'deferred') return deck.slides
  return createMaterialSurfaceStates((surface) => (deck.mode === 'live' ? deck.show.slide : deck.sessions[surface].page))
}

export const isPlayingOn = (deck: Deck, surface: MaterialSurface): boolean =>
  deck.mode === 'live' ? deck.show.playing : deck.mode === 'static' && deck.sessions[surface].playing

export function viewOn(deck: Deck, surface: MaterialSurface): PptxFrameView {
  if (deck.mode === 'static') {
    const slide = shownPage(deck.sessions[surface])
    const { width, height } = deck.frameOf(slide) ?? FULL_HD
    const url = slideUrl(deck, slide)
    return { thumbnailUrl: url, url, slide, slideCount: deck.pageCount, width, height }
  }
  const { slideCount, thumbnailUrl } =
    deck.mode === 'live' ? deck.show : { slideCount: Number(deck.metadata['slideCount']), thumbnailUrl: '' }
  return { thumbnailUrl, url: '', slide: slidesOf(deck)[surface], slideCount: slideCount || 1, ...FULL_HD }
}

export function deckMaterial(id: string, { metadata }: Pick<Deck, 'metadata'>, location: string): Material {
  return {
    id,
    kind: 'presentation',
    name: location.slice(location.lastIndexOf('/') + 1),
    source: { uri: `external-file:${id}`, lastKnownPath: location },
    settings: {
      ...DEFAULT_PICTURE_SETTINGS,
      autoplay: false,
      intervalMs: 5000,
      loop: false,
      transitionType: 'cut',
      transitionDurationMs: 500,
    },
    metadata: { ...metadata },
  }
}
