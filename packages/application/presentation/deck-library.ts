import { isTimeout } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { PptxReadyEvent, PptxSlideEvent, PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'
import type { DeckSessions } from './deck-sessions.ts'
import { deckMaterial, deferDeck, isLiveRoute, isPlayingOn, refuse, slidesOf, viewOn, type Deck } from './deck.ts'

export interface DeckLibraryOptions {
  readonly controller: Pick<PresentationControllerPort, 'analyze'>
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  readonly publish: (event: PresentationEvent) => void
  readonly sessions: Pick<DeckSessions, 'open'>
  /** Ends all that runs for a deck. */
  readonly end: (deck: Deck) => Promise<void>
}

/** The decks of the open project, each with its material: what the project knows of them, and what can be shown. */
export function createDeckLibrary({ controller, projectCoordinator, idFactory, publish, sessions, end }: DeckLibraryOptions) {
  const library = createMaterialLibrary<'pptx', Deck, PptxReadyEvent>({
    kind: 'presentation',
    domain: 'pptx',
    projectCoordinator,
    idFactory,
    publish,
    load,
    comesAtOnce: isLiveSlideShow,
    // Slides are drawn from a copy, and a program that runs a show has the file open.
    relocate: () => {},
    close: (deck) => end(deck).catch((error: unknown) => console.error('[LYR2 PPTX CLOSE FAILED]', error)),
    createMaterial: deckMaterial,
    readyEvent: (deck, material) => ({
      type: 'pptx.ready.v1',
      material,
      frame: viewOn(deck, 'preview'),
      ...(deck.mode === 'deferred' && { deferred: true }),
    }),
    failureCode: 'PPTX_IMPORT_FAILED',
    isOverload: isTimeout,
  })
  const { loaded, find } = library

  function need(materialId: string): Material {
    const material = find(materialId)
    if (!material) throw refuse('NOT_FOUND')
    return material
  }

  function change(materialId: string, edit: (material: Material) => void): void {
    projectCoordinator.updateActive((project) => {
      const material = project.workspace.materials.find(({ id, kind }) => id === materialId && kind === 'presentation')
      if (!material) throw refuse('NOT_FOUND')
      edit(material)
    })
  }

  /** Writes down what was learnt of the file, unless the project knows it. */
  function keepMetadata(deck: Deck): Deck {
    const { id, metadata } = deck
    const stored = find(id)
    if (stored && !deepEqual(stored.metadata, metadata)) change(id, (material) => void (material.metadata = { ...metadata }))
    return deck
  }

  /** Opening a project starts no program: a deck that needs one waits, also when it was simple before somebody edited it. */
  async function load(stored: Pick<Material, 'id' | 'source' | 'positions' | 'metadata'>): Promise<Deck> {
    if (isLiveRoute(stored.metadata)) return deferDeck(stored)
    const analysis = await controller.analyze(stored.source.lastKnownPath ?? '')
    if (!isLiveRoute(analysis)) return keepMetadata(await sessions.open(stored))
    return keepMetadata(deferDeck({ ...stored, metadata: { ...analysis, preparationRequired: true } }))
  }

  /** From now on this is what can be shown of its material. */
  function adopt(deck: Deck): void {
    keepMetadata(deck)
    library.adopt(need(deck.id), deck)
  }

  /** Ends what runs for the deck, and remembers where it stood. */
  function rest(materialId: string): Material {
    const deck = loaded.get(materialId)
    if (deck) change(materialId, (material) => void (material.positions = { ...slidesOf(deck) }))
    const material = need(materialId)
    library.unload(materialId)
    if (deck && deck.mode !== 'static') adopt(deferDeck(material))
    return material
  }

  function surfaceEvent(type: PptxSlideEvent['type'], materialId: string, surface: MaterialSurface): PptxSlideEvent | undefined {
    const deck = loaded.get(materialId)
    const material = find(materialId)
    return deck && material && { type, material, surface, playing: isPlayingOn(deck, surface), frame: viewOn(deck, surface) }
  }

  function publishSurface(...of: Parameters<typeof surfaceEvent>): PptxSlideEvent | undefined {
    const event = surfaceEvent(...of)
    if (event) publish(event)
    return event
  }

  return Object.freeze({ ...library, need, change, load, adopt, rest, surfaceEvent, publishSurface })
}

export type DeckLibrary = ReturnType<typeof createDeckLibrary>
