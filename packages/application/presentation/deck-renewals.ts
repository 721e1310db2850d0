import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import { settlesWithin } from '../core/patiently.ts'
import type { DeckLibrary } from './deck-library.ts'
import type { DeckPreparations } from './deck-preparations.ts'
import type { DeckSessions } from './deck-sessions.ts'
import type { DeckStages } from './deck-stages.ts'
import { slidesOf, type LiveDeck, type StillDeck } from './deck.ts'
import type { StillDecks } from './still-decks.ts'

export interface DeckRenewalsOptions {
  readonly controller: Pick<PresentationControllerPort, 'printAnew' | 'needsNewShow'>
  readonly decks: DeckLibrary
  readonly stages: Pick<DeckStages, 'isOnAir' | 'showAgain'>
  readonly stills: Pick<StillDecks, 'goOn'>
  readonly sessions: Pick<DeckSessions, 'end'>
  readonly preparations: Pick<DeckPreparations, 'prepare'>
  readonly publish: (event: PresentationEvent) => void
}

/** Reading a large file takes a while: a deck that is there does not wait longer to hear what has become of its own. */
const LOOK_MS = 3_000

/** Whoever puts a deck on Preview is to see its file as it was saved last. */
export function createDeckRenewals({ controller, decks, stages, stills, sessions, preparations, publish }: DeckRenewalsOptions) {
  const { loaded, find, need } = decks
  /** Decks whose files are being looked at, and printed where they were saved anew; with the surfaces that have taken them since. */
  const followed = new Map<StillDeck, Set<MaterialSurface>>()

  /**
   * Printing takes its time: until then, and where it fails, the slides stand there that the deck has. Where it was on air before,
   * the new ones come with the next turn.
   */
  async function renewSlides(deck: StillDeck): Promise<void> {
    const { id, session } = deck
    if (followed.has(deck)) return
    const taken = new Set<MaterialSurface>()
    followed.set(deck, taken)
    try {
      if (!(await controller.printAnew?.(session, need(id).source.lastKnownPath ?? ''))) return
      const positions = slidesOf(deck)
      const next = await decks.load({ ...need(id), positions })
      if (next.mode !== 'static') return
      const isWanted = loaded.get(id) === deck && find(id) !== undefined
      if (isWanted) {
        decks.adopt(next)
        await stills.goOn(deck, next, positions)
        await stages.showAgain(id, (surface) => taken.has(surface) || !isLiveMaterialSurface(surface))
      }
      await sessions.end((isWanted ? deck : next).session)
    } catch (error) {
      console.error('[LYR2 PPTX RENEWAL FAILED]', error)
    } finally {
      followed.delete(deck)
    }
  }

  /** A program that runs a deck keeps to the file as it was: whoever chooses the deck gets a new show, unless an audience sees it. */
  async function renewShow(deck: StillDeck | LiveDeck): Promise<void> {
    const { id, session } = deck
    try {
      const look = Promise.resolve(controller.needsNewShow?.(session, need(id).source.lastKnownPath ?? ''))
      if (!(await settlesWithin(look, LOOK_MS)) || !(await look)) return
      if (loaded.get(id) !== deck) return
      if (stages.isOnAir([deck])) publish({ type: 'pptx.outdated.v1', material: need(id) })
      else await preparations.prepare(id)
    } catch (error) {
      console.error('[LYR2 PPTX RENEWAL FAILED]', error)
    }
  }

  return Object.freeze({
    renewShow,
    /** A surface takes the slides: as they stand on another one, or as the file has them. */
    follow(deck: StillDeck, surface: MaterialSurface, sourceSurface: MaterialSurface): void {
      if (surface !== sourceSurface) followed.get(deck)?.add(surface)
      else if (!isLiveMaterialSurface(surface)) void renewSlides(deck)
    },
  })
}
