import type { FrameFile } from '#contracts/frame/frame-file.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { isLiveMaterialSurface, isMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { PresentationCommand } from '#contracts/presentation/presentation-command.ts'
import type {
  PptxMaterialEvent,
  PptxOpenedEvent,
  PptxReadyEvent,
  PptxSettingsEvent,
  PresentationEvent,
} from '#contracts/presentation/presentation-event.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { assertPresentationControllerPort } from '#ports/core/port-checks.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import { createPublisher } from '../core/publisher.ts'
import type { MaterialProject } from '../material/material-library.ts'
import type { RefreshSurface } from '../material/page-shows.ts'
import { createDeckImports } from './deck-imports.ts'
import { createDeckLibrary } from './deck-library.ts'
import { createDeckPreparations } from './deck-preparations.ts'
import { createDeckRenewals } from './deck-renewals.ts'
import { createDeckSessions } from './deck-sessions.ts'
import { createDeckStages } from './deck-stages.ts'
import { refuse, slidesOf, viewOn, type Deck, type LiveDeck, type StillDeck } from './deck.ts'
import { closedEvent, createLiveDecks, type LiveShow } from './live-decks.ts'
import { createPresentationPdfExport } from './presentation-pdf-export.ts'
import { createShowSound } from './show-sound.ts'
import { createStillDecks } from './still-decks.ts'

/** The screen of a live show, wanted for a surface. */
export interface LiveSourceWish {
  readonly captureId: string
  readonly surface: MaterialSurface
  /** Width over height of a slide; 0 while nobody knows. */
  readonly aspectRatio: number
}

export interface PresentationMaterialServiceOptions {
  readonly controller: PresentationControllerPort
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  readonly onMaterialChanged: RefreshSurface
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial: (materialId: string) => Promise<unknown>
  /** Takes a material off every scene and leaves it in the project. */
  readonly clearScenes: (materialId: string) => Promise<unknown>
  /** Answers with the size of the first picture. */
  readonly prepareLiveSource: (wish: LiveSourceWish) => Promise<{ readonly width: number; readonly height: number }>
  readonly releaseLiveSource: (captureId: string) => unknown
}

type Payload<Type extends PresentationCommand['type']> = Extract<PresentationCommand, { type: Type }>['payload']

/** The slide shows of the open project: simple ones as still pictures, the others run by a program once they are prepared. */
export function createPresentationMaterialService({
  controller,
  projectCoordinator,
  idFactory,
  onMaterialChanged,
  removeMaterial,
  clearScenes,
  prepareLiveSource,
  releaseLiveSource,
}: PresentationMaterialServiceOptions) {
  assertPresentationControllerPort(controller)
  const events = createPublisher<PresentationEvent>()
  const { publish } = events
  let disposed = false

  const stages = createDeckStages({ projectCoordinator, onMaterialChanged })
  const lives = createLiveDecks({
    controller,
    stages,
    releaseLiveSource,
    onMoved({ id }, isAnotherSlide) {
      // The card counts along with Preview, also while the deck stands nowhere.
      for (const surface of new Set<MaterialSurface>(['preview', ...stages.surfacesOf(id)]))
        decks.publishSurface(isAnotherSlide ? 'pptx.slide.changed.v1' : 'pptx.playback.changed.v1', id, surface)
    },
    onClosed: ({ id }) => publish(closedEvent(id)),
  })
  const sessions = createDeckSessions({ controller, lives, idFactory })
  const decks = createDeckLibrary({ controller, projectCoordinator, idFactory, publish, sessions, end })
  const { loaded, need } = decks
  const stopFollowing = projectCoordinator.subscribe(lives.followScenes)
  const stills = createStillDecks({ decks, onMaterialChanged, publish })
  const imports = createDeckImports({ controller, decks, sessions, publish })
  const preparations = createDeckPreparations({ projectCoordinator, decks, lives, sessions, end, publish })
  const renewals = createDeckRenewals({ controller, decks, stages, stills, sessions, preparations, publish })

  const sound = createShowSound({
    async setActive(materialId, settings, surface) {
      const deck = materialId === null ? undefined : loaded.get(materialId)
      await controller.setActiveProgram?.(deck?.mode === 'live' ? deck.session : null, settings, { surface })
    },
  })

  const exportPdf = createPresentationPdfExport({
    controller,
    findFile: (materialId) => decks.find(materialId)?.source.lastKnownPath,
    isClosing: () => disposed,
  })

  async function end(deck: Deck): Promise<void> {
    if (deck.mode === 'deferred') return
    sound.forget(deck.id)
    if (deck.mode === 'static') stills.end(deck)
    else lives.leave(deck)
    await sessions.end(deck.session)
  }

  function needShowable(materialId: string): StillDeck | LiveDeck {
    const deck = loaded.get(materialId)
    if (!deck) throw refuse('NOT_READY')
    if (deck.mode === 'deferred') throw refuse('PREPARATION_REQUIRED', 'Сначала подготовьте сложную PPTX.')
    return deck
  }

  async function importPresentation(payload: MaterialImportPayload): Promise<PptxReadyEvent | PptxMaterialEvent> {
    if (disposed) throw refuse('SERVICE_DISPOSED')
    return imports.add(payload)
  }

  async function openPresentation({ materialId, ahead = false }: Payload<'pptx.open.v1'>): Promise<PptxOpenedEvent> {
    need(materialId)
    const before = loaded.get(materialId)
    const hadClosed = before?.mode === 'live' && lives.isClosed(before)
    if (before && before.mode !== 'deferred' && !hadClosed) await controller.open(before.session)
    else await preparations.prepare(materialId, ahead)
    // What still shows the last picture of the former show takes the new one.
    if (hadClosed) await stages.showAgain(materialId)
    const frame = viewOn(needShowable(materialId), 'preview')
    const event = { type: 'pptx.opened.v1', material: need(materialId), frame } as const
    publish(event)
    return event
  }

  async function enterControl({ materialId }: Payload<'pptx.control.enter.v1'>): Promise<PptxMaterialEvent> {
    const material = need(materialId)
    const deck = needShowable(materialId)
    if (deck.mode === 'live') lives.assertOpen(deck)
    await controller.enterControl?.(deck.session)
    const event = { type: 'pptx.control.entered.v1', materialId, material } as const
    publish(event)
    return event
  }

  /** Ends what runs for the deck. It stays in the project. */
  async function closePresentation({ materialId }: Payload<'pptx.close.v1'>): Promise<PptxMaterialEvent> {
    need(materialId)
    await clearScenes(materialId)
    const material = decks.rest(materialId)
    const event = { type: 'pptx.closed.v1', materialId, material } as const
    publish(event)
    return event
  }

  async function removePresentation({ materialId }: Payload<'material.pptx.remove.v1'>): Promise<MaterialRemovedEvent<'pptx'>> {
    need(materialId)
    return decks.remove(materialId, removeMaterial)
  }

  async function changeSlide({ materialId, slide, surface, purpose }: Payload<'pptx.slide.change.v1'>) {
    // Whoever chooses a slide of a deck that is just being prepared anew wants it there.
    const preparation = preparations.whenPrepared(materialId)
    if (preparation) await preparation
    const deck = needShowable(materialId)
    if (!isMaterialSurface(surface)) throw refuse('SURFACE_INVALID')
    if (deck.mode === 'static') return stills.turnTo(deck, surface, slide, purpose === 'scrub-preview')
    await lives.turnTo(deck, slide)
    return decks.surfaceEvent('pptx.slide.changed.v1', materialId, surface)
  }

  async function controlPlayback({ materialId, action, surface }: Payload<'pptx.playback.control.v1'>) {
    // Steps from a slide that is gone don't count.
    const preparation = action === 'first' || action === 'last' ? preparations.whenPrepared(materialId) : undefined
    if (preparation) await preparation
    const deck = needShowable(materialId)
    if (!isMaterialSurface(surface)) throw refuse('SURFACE_INVALID')
    if (deck.mode === 'static') return stills.control(deck, surface, action)
    await lives.control(deck, action)
    return decks.surfaceEvent('pptx.playback.changed.v1', materialId, surface)
  }

  function updateSettings({ materialId, patch }: Payload<'pptx.settings.update.v1'>): PptxSettingsEvent {
    const deck = stills.get(materialId)
    if (!deck) throw refuse('STATIC_SETTINGS_REQUIRED')
    decks.change(materialId, ({ settings }) => void Object.assign(settings, patch))
    stills.settingsChanged(deck, patch)
    const event = { type: 'pptx.settings.changed.v1', material: need(materialId) } as const
    publish(event)
    return event
  }

  async function resolveSceneSource(
    materialId: string,
    { surface = 'preview', sourceSurface = surface }: SceneSourceRequest = {},
  ): Promise<SceneSource | null> {
    const material = decks.find(materialId)
    if (!material) return null
    const deck = needShowable(materialId)
    if (deck.mode === 'static') renewals.follow(deck, surface, sourceSurface)
    const shown =
      deck.mode === 'live'
        ? await showLive(deck, material, surface)
        : { presentation: Object.freeze(stills.presentationOn(deck, sourceSurface, material)) }
    return Object.freeze({ materialId, kind: 'presentation', ...shown })
  }

  async function showLive(deck: LiveDeck, { id, settings, metadata }: Material, surface: MaterialSurface) {
    lives.assertOpen(deck)
    const { captureId } = deck.show
    const aspectRatio = Number(metadata?.['aspectRatio']) || 0
    const { width, height } = await prepareLiveSource({ captureId, surface, aspectRatio })
    const resourceLease = isLiveMaterialSurface(surface) ? await lives.admitAudience(deck) : undefined
    if (loaded.get(id) !== deck) {
      void resourceLease?.release()
      throw refuse('SOURCE_REPLACED', 'Презентация изменилась во время подготовки кадра.')
    }
    const { slide, slideCount, thumbnailUrl: url } = viewOn(deck, surface)
    const presentation = { kind: 'pptx', captureId, slide, slideCount, width, height, url, settings }
    return { presentation: Object.freeze(presentation), ...(resourceLease && { resourceLease }) }
  }

  /** What somebody has to hear who was not there before. */
  function currentEvents(): PresentationEvent[] {
    const ofDecks = decks.currentEvents().flatMap((event): PresentationEvent[] => {
      if (event.type !== 'pptx.ready.v1' || event.deferred) return [event]
      const { id } = event.material
      const deck = loaded.get(id)
      return [
        event,
        ...(['program', 'preview'] as const).flatMap((each) => decks.surfaceEvent('pptx.playback.changed.v1', id, each) ?? []),
        ...(deck?.mode === 'live' && lives.isClosed(deck) ? [closedEvent(id)] : []),
      ]
    })
    return [...ofDecks, ...imports.openQuestions()]
  }

  return Object.freeze({
    importPresentation,
    confirmReadOnly: imports.confirmReadOnly,
    openPresentation,
    enterControl,
    closePresentation,
    removePresentation,
    releaseMaterial: decks.releaseMaterial,
    changeSlide,
    controlPlayback,
    updateSettings,
    exportPdf,
    resolveSceneSource,
    whenPrepared(materialId: string): Promise<unknown> | undefined {
      const preparation = preparations.whenPrepared(materialId) ?? decks.whenPrepared(materialId)
      const deck = loaded.get(materialId)
      return preparation ?? (deck && deck.mode !== 'deferred' ? renewals.renewShow(deck) : undefined)
    },
    /** A deck that a program has to run first can't come back by itself. */
    canRestore: (materialId: string): boolean | undefined =>
      decks.find(materialId) && loaded.get(materialId)?.mode !== 'deferred',
    /** The file of a slide that somebody shows. */
    getFrame: (materialId: string, slide: number): FrameFile | null => stills.get(materialId)?.frameOf(slide) ?? null,
    /** Whether the slides turn by themselves there; nothing for the materials of others. */
    isTurning: (materialId: string, surface: MaterialSurface): boolean | undefined =>
      stills.get(materialId)?.sessions[surface].playing,
    /** Where the program that runs the show has it now; nothing for all that no program runs. */
    liveShowOf(materialId: string): Pick<LiveShow, 'slide' | 'playing'> | undefined {
      const deck = loaded.get(materialId)
      return deck?.mode === 'live' ? { slide: deck.show.slide, playing: deck.show.playing } : undefined
    },
    snapshotPositions: () => Object.fromEntries([...loaded.values()].map((deck) => [deck.id, slidesOf(deck)])),
    async synchronizeProject(project: ProjectDocument, options: { readonly signal?: AbortSignal } = {}): Promise<void> {
      if (options.signal?.aborted) return
      imports.reset()
      stills.reset()
      await decks.synchronizeProject(project, options)
    },
    currentEvents,
    prepareSceneActivation: sound.prepareSceneActivation,
    physicalSound: sound.physicalOutputs,
    commitScene: stills.commitScene,
    handleProgramChange: stills.handleProgramChange,
    commitStreamScene: stills.commitStreamScene,
    commitPhysicalSurface: stills.commitPhysicalSurface,
    releasePhysicalSurface: stills.releasePhysicalSurface,
    subscribe: events.subscribe,
    async dispose(): Promise<void> {
      disposed = true
      preparations.dispose()
      decks.dispose()
      stopFollowing()
      lives.dispose()
      events.dispose()
      await sessions.end()
    },
  })
}

export type PresentationMaterialService = ReturnType<typeof createPresentationMaterialService>
