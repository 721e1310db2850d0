import { failureOf } from '#contracts/core/coded-error.ts'
import { MATERIAL_SURFACES, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { PlaybackAction } from '#contracts/presentation/presentation-command.ts'
import type { PptxSlideEvent, PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { neighbourPage, turnSettings } from '../material/page-session.ts'
import { createPageShows, type RefreshSurface } from '../material/page-shows.ts'
import type { DeckLibrary } from './deck-library.ts'
import { viewOn, type slidesOf, type StillDeck } from './deck.ts'

export interface StillDecksOptions {
  readonly decks: Pick<DeckLibrary, 'loaded' | 'find' | 'publishSurface'>
  readonly onMaterialChanged: RefreshSurface
  readonly publish: (event: PresentationEvent) => void
}

/** Turns the decks whose slides are still pictures: by the operator, by time, and after what the scenes commit. */
export function createStillDecks({ decks, onMaterialChanged, publish }: StillDecksOptions) {
  const { loaded, publishSurface } = decks

  function get(materialId: string): StillDeck | undefined {
    const deck = loaded.get(materialId)
    return deck?.mode === 'static' ? deck : undefined
  }

  const shows = createPageShows<StillDeck, PptxSlideEvent | undefined>({
    materials: { get, values: () => [...loaded.keys()].flatMap((id) => get(id) ?? []) },
    findMaterial: decks.find,
    onMaterialChanged,
    presentation: { kind: 'pptx-static', pageField: 'slide' },
    loopsAtLast: true,
    superseded: ['PPTX_SELECTION_SUPERSEDED', 'Выбор слайда устарел.'],
    onTurned(deck, surface, isSearch) {
      deck.keepNeeded()
      if (!isSearch) deck.drawNext(surface)
      return publishSurface(isSearch ? 'pptx.scrub.preview.v1' : 'pptx.slide.changed.v1', deck.id, surface)
    },
    onPlaybackChanged: (materialId, surface) => void publishSurface('pptx.playback.changed.v1', materialId, surface),
    onPlaybackFailed: (materialId, surface, error) =>
      publish({ type: 'pptx.failed.v1', materialId, surface, error: failureOf(error, 'PPTX_PLAYBACK_FAILED') }),
  })

  async function turnTo(deck: StillDeck, surface: MaterialSurface, slide: number, isSearch = false) {
    const event = await shows.turnTo(deck, surface, Math.min(deck.pageCount, slide), { isSearch })
    // A slide that the operator chose stands for its whole time.
    if (!isSearch && deck.sessions[surface].playing) await shows.control(deck, surface, 'play')
    return event
  }

  async function control(deck: StillDeck, surface: MaterialSurface, action: PlaybackAction) {
    const { page, wantedPage = page } = deck.sessions[surface]
    const slide = slideAfter(action, wantedPage, deck)
    if (slide !== wantedPage) return turnTo(deck, surface, slide)
    if (action === 'play' || action === 'pause') await shows.control(deck, surface, action)
    return publishSurface('pptx.playback.changed.v1', deck.id, surface)
  }

  /** Has a deck turn where the one before it did, and to the slides that somebody has turned that to since. */
  async function goOn({ sessions }: StillDeck, next: StillDeck, since: ReturnType<typeof slidesOf>): Promise<void> {
    const turns = MATERIAL_SURFACES.map(async (surface) => {
      const { page, wantedPage = page, playing } = sessions[surface]
      if (playing) await shows.control(next, surface, 'play')
      if (wantedPage !== since[surface]) await turnTo(next, surface, wantedPage)
      else if (playing) publishSurface('pptx.playback.changed.v1', next.id, surface)
    })
    await Promise.allSettled(turns)
  }

  /** What a stage gets to show that takes the deck as it stands on this surface. */
  function presentationOn(deck: StillDeck, surface: MaterialSurface, { settings }: Material) {
    const session = deck.sessions[surface]
    if (session.scrubPage === undefined) deck.drawNext(surface)
    const { thumbnailUrl: _thumbnailUrl, ...frame } = viewOn(deck, surface)
    return { kind: 'pptx-static', ...frame, settings: turnSettings(session, settings) }
  }

  return Object.freeze({ ...shows, get, turnTo, control, goOn, presentationOn })
}

export type StillDecks = ReturnType<typeof createStillDecks>

/** Slides that the speaker has hidden are passed over. */
function slideAfter(action: PlaybackAction, slide: number, deck: StillDeck): number {
  if (action === 'play' || action === 'pause') return slide
  const from = { first: 0, last: deck.pageCount + 1, previous: slide, next: slide }[action]
  return neighbourPage(from, action === 'first' || action === 'next' ? 1 : -1, deck) ?? slide
}
