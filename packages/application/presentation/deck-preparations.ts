import { errorCode, failureOf } from '#contracts/core/coded-error.ts'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import type { PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { createMaterialOperationScope, type OpenProjectSource } from '../core/material-operation-scope.ts'
import type { DeckLibrary } from './deck-library.ts'
import type { DeckSessions } from './deck-sessions.ts'
import { deferDeck, refuse, slidesOf, type Deck, type LiveDeck, type StillDeck } from './deck.ts'
import { closedEvent, type LiveDecks } from './live-decks.ts'

export interface DeckPreparationsOptions {
  readonly projectCoordinator: OpenProjectSource
  readonly decks: DeckLibrary
  readonly lives: Pick<LiveDecks, 'findIdle' | 'isClosed'>
  readonly sessions: Pick<DeckSessions, 'open'>
  /** Ends all that runs for a deck. */
  readonly end: (deck: Deck) => Promise<void>
  readonly publish: (event: PresentationEvent) => void
}

interface Preparation {
  readonly instead: Deck | undefined
  result: Promise<unknown>
  /** Nobody waits for it yet. */
  isAhead: boolean
}

/** Prepares slide shows for the stages. Only a few run at once: one that stands nowhere gives way. */
export function createDeckPreparations({ projectCoordinator, decks, lives, sessions, end, publish }: DeckPreparationsOptions) {
  const { loaded, find, need } = decks
  const preparations = new Map<string, Preparation>()
  const scope = createMaterialOperationScope(projectCoordinator)

  async function openWithRoom(material: Material, preparation: Preparation): Promise<StillDeck | LiveDeck> {
    try {
      return await sessions.open(material)
    } catch (error) {
      if (errorCode(error) !== 'PPTX_SESSION_LIMIT' || preparation.isAhead) throw error
      const idle = lives.findIdle()
      if (!idle) {
        const lively = [...loaded.values()].filter((deck) => deck.mode === 'live' && !lives.isClosed(deck))
        // Cards of one file share its show.
        throw deckFaults.allShown([...new Set(lively.map(({ id }) => need(id).name))])
      }
      for (const { id } of idle.decks) {
        decks.rest(id)
        publish({ type: 'pptx.failed.v1', materialId: id, error: failureOf(deckFaults.showReplaced(material.name), '') })
      }
      // One that is still being prepared ends only with that.
      await Promise.allSettled([...idle.decks].flatMap(({ id }) => preparations.get(id)?.result ?? []))
      return openWithRoom(material, preparation)
    }
  }

  /** Prepares a deck in place of what there is of it: nothing, one that waited for it, or one whose show has ended. */
  function prepare(materialId: string, isAhead = false): Promise<unknown> {
    const material = need(materialId)
    const instead = loaded.get(materialId)
    const running = preparations.get(materialId)
    if (running && running.instead === instead) {
      running.isAhead &&= isAhead
      return running.result
    }

    const preparation: Preparation = { instead, result: Promise.resolve(), isAhead }
    preparations.set(materialId, preparation)
    preparation.result = run(material, preparation).finally(() => {
      if (preparations.get(materialId) === preparation) preparations.delete(materialId)
    })
    return preparation.result
  }

  async function run(material: Material, preparation: Preparation): Promise<void> {
    const { id, name, source } = material
    const { instead } = preparation
    const token = scope.begin()
    /** Not when the deck was closed, removed or left behind with its project meanwhile. */
    const isWanted = () => scope.current(token) && loaded.get(id) === instead && find(id) !== undefined

    publish({ type: 'pptx.preparing.v1', materialId: id, location: source.lastKnownPath ?? name })
    const stored = { ...material, ...(instead && { positions: slidesOf(instead) }) }
    try {
      if (instead) await end(instead).catch(() => {})
      const deck = await openWithRoom(stored, preparation)
      if (!isWanted()) {
        await end(deck).catch(() => {})
        throw refuse('OPERATION_CANCELLED', 'Подготовка презентации отменена.')
      }
      decks.adopt(deck)
    } catch (error) {
      const waitsForPlace = preparation.isAhead && errorCode(error) === 'PPTX_SESSION_LIMIT'
      // One that had ended stays so: its last picture may still stand somewhere.
      if (isWanted() && waitsForPlace && instead?.mode === 'live') publish(closedEvent(id))
      else if (isWanted() && waitsForPlace) decks.adopt(deferDeck(stored))
      else if (isWanted()) publish({ type: 'pptx.failed.v1', materialId: id, error: failureOf(error, 'PPTX_PREPARE_FAILED') })
      throw error
    }
  }

  return Object.freeze({
    prepare,
    whenPrepared: (materialId: string): Promise<unknown> | undefined =>
      preparations.get(materialId)?.result.catch(() => undefined),
    dispose: scope.dispose,
  })
}

export type DeckPreparations = ReturnType<typeof createDeckPreparations>
