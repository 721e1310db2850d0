import { codedError, errorCode, failureOf, isTimeout } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import {
  isLiveMaterialSurface,
  isMaterialSurface,
  MATERIAL_SURFACES,
  type MaterialSurface,
} from '#contracts/presentation/material-surfaces.ts'
import { PRESENTATION_ROUTES } from '#contracts/presentation/presentation-analysis.ts'
import type { PlaybackAction, PresentationCommand } from '#contracts/presentation/presentation-command.ts'
import type {
  PptxMaterialEvent,
  PptxOpenedEvent,
  PptxReadyEvent,
  PptxSettingsEvent,
  PptxSlideEvent,
  PresentationEvent,
} from '#contracts/presentation/presentation-event.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { compositionsUsing } from '#domain/composition/compositions-using.ts'
import { shownMaterials, surfacesShowing } from '#domain/scene/shown-materials.ts'
import { assertPresentationControllerPort } from '#ports/core/port-checks.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import { settlesWithin } from '../core/patiently.ts'
import { createPublisher } from '../core/publisher.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'
import { neighbourPage, turnSettings } from '../material/page-session.ts'
import { createPageShows, type RefreshSurface } from '../material/page-shows.ts'
import { createDeckSessions } from './deck-sessions.ts'
import { deferDeck, isPlayingOn, slidesOf, viewOn, type Deck, type LiveDeck, type StillDeck } from './deck.ts'
import { createLiveDecks, type LiveShow } from './live-decks.ts'
import { createPresentationPdfExport } from './presentation-pdf-export.ts'
import { createShowSound } from './show-sound.ts'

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

const CUT = Object.freeze({ type: 'cut', durationMs: 0 } as const)
/** A deck that is there does not wait longer to hear whether its file has changed. */
const LOOK_MS = 3_000

interface Preparation {
  readonly instead: Deck | undefined
  result: Promise<unknown>
  /** Nobody waits for it yet. */
  isAhead: boolean
}

const refuse = (code: string, message: string = `PPTX_${code}`) => codedError(`PPTX_${code}`, message)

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
    createMaterial,
    readyEvent: (deck, material) => ({
      type: 'pptx.ready.v1',
      material,
      frame: viewOn(deck, 'preview'),
      ...(deck.mode === 'deferred' && { deferred: true }),
    }),
    failureCode: 'PPTX_IMPORT_FAILED',
    isOverload: isTimeout,
  })
  const { loaded, find: findMaterial } = library

  /** Protected slide shows that wait for the operator's answer, and how they are taken in. */
  const questions = new Map<string, { readonly material: Material; readonly accept: () => Promise<PptxReadyEvent> }>()
  const preparations = new Map<string, Preparation>()
  /** Decks whose files are being looked at, and printed where they were saved anew; with the surfaces that have taken them since. */
  const followed = new Map<StillDeck, Set<MaterialSurface>>()
  let disposed = false

  const stillDeck = (deck: Deck | undefined): StillDeck | undefined => (deck?.mode === 'static' ? deck : undefined)
  const stills = createPageShows<StillDeck, PptxSlideEvent | undefined>({
    materials: {
      get: (id) => stillDeck(loaded.get(id)),
      values: () => [...loaded.values()].flatMap((deck) => stillDeck(deck) ?? []),
    },
    findMaterial,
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

  /** Whether an audience can see any of these, also as a layer of a composition. */
  const isOnAir = (...ids: readonly string[]): boolean =>
    projectCoordinator.read((project) => {
      const showing = [...ids, ...compositionsUsing(project, ids)]
      return project !== null && showing.some((id) => surfacesShowing(project, id).some(isLiveMaterialSurface))
    })

  const lives = createLiveDecks({
    controller,
    releaseLiveSource,
    isOnAir: ({ decks }) => isOnAir(...[...decks].map(({ id }) => id)),
    isShown: ({ decks }) =>
      projectCoordinator.read((project) => {
        const shown = project && shownMaterials(project)
        return [...decks].some(({ id }) => shown?.has(id))
      }),
    onMoved({ id }, isAnotherSlide) {
      // The card counts along with Preview, also while the deck stands nowhere.
      for (const surface of new Set<MaterialSurface>(['preview', ...surfacesOf(id)]))
        publishSurface(isAnotherSlide ? 'pptx.slide.changed.v1' : 'pptx.playback.changed.v1', id, surface)
    },
    onClosed: ({ id }) => publish(closedEvent(id)),
  })
  const sessions = createDeckSessions({ controller, lives, idFactory })
  const stopFollowing = projectCoordinator.subscribe(lives.followScenes)

  const sound = createShowSound({
    async setActive(materialId, settings, surface) {
      const deck = materialId === null ? undefined : loaded.get(materialId)
      await controller.setActiveProgram?.(deck?.mode === 'live' ? deck.session : null, settings, { surface })
    },
  })

  const exportPdf = createPresentationPdfExport({
    controller,
    findFile: (materialId) => findMaterial(materialId)?.source.lastKnownPath,
    isClosing: () => disposed,
  })

  const surfacesOf = (materialId: string): readonly MaterialSurface[] =>
    projectCoordinator.read((project) => project && surfacesShowing(project, materialId)) ?? []

  function surfaceEvent(type: PptxSlideEvent['type'], materialId: string, surface: MaterialSurface): PptxSlideEvent | undefined {
    const deck = loaded.get(materialId)
    const material = findMaterial(materialId)
    return deck && material && { type, material, surface, playing: isPlayingOn(deck, surface), frame: viewOn(deck, surface) }
  }

  function publishSurface(...of: Parameters<typeof surfaceEvent>): PptxSlideEvent | undefined {
    const event = surfaceEvent(...of)
    if (event) publish(event)
    return event
  }

  function need(materialId: string): Material {
    const material = findMaterial(materialId)
    if (!material) throw refuse('NOT_FOUND')
    return material
  }

  function needShowable(materialId: string): StillDeck | LiveDeck {
    const deck = loaded.get(materialId)
    if (!deck) throw refuse('NOT_READY')
    if (deck.mode === 'deferred') throw refuse('PREPARATION_REQUIRED', 'Сначала подготовьте сложную PPTX.')
    return deck
  }

  function change(materialId: string, edit: (material: Material) => void): void {
    projectCoordinator.updateActive((project) => {
      const material = project.workspace.materials.find(({ id, kind }) => id === materialId && kind === 'presentation')
      if (!material) throw refuse('NOT_FOUND')
      edit(material)
    })
  }

  /** Writes down what was learnt of the file, unless the project knows it. */
  function keepMetadata<Known extends Deck>(deck: Known): Known {
    const { id, metadata } = deck
    const stored = findMaterial(id)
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

  async function end(deck: Deck): Promise<void> {
    if (deck.mode === 'deferred') return
    sound.forget(deck.id)
    if (deck.mode === 'static') stills.end(deck)
    else lives.leave(deck)
    await sessions.end(deck.session)
  }

  /** Only a few shows run at once: one that stands nowhere gives way. */
  async function openWithRoom(material: Material, isAhead: () => boolean): Promise<StillDeck | LiveDeck> {
    try {
      return await sessions.open(material)
    } catch (error) {
      if (errorCode(error) !== 'PPTX_SESSION_LIMIT' || isAhead()) throw error
      const idle = lives.findIdle()
      if (!idle) {
        const lively = [...loaded.values()].filter((deck) => deck.mode === 'live' && !lives.isClosed(deck))
        // Cards of one file share its show.
        throw deckFaults.allShown([...new Set(lively.map(({ id }) => need(id).name))])
      }
      for (const { id } of idle.decks) {
        rest(id)
        publish({ type: 'pptx.failed.v1', materialId: id, error: failureOf(deckFaults.showReplaced(material.name), '') })
      }
      // One that is still being prepared ends only with that.
      await Promise.allSettled([...idle.decks].flatMap(({ id }) => preparations.get(id)?.result ?? []))
      return openWithRoom(material, isAhead)
    }
  }

  /** Prepares a deck in place of what there is of it: nothing, one that waited for it, or one whose show has ended. */
  function prepare(material: Material, instead: Deck | undefined, isAhead: boolean): Promise<unknown> {
    const { id, name, source } = material
    const running = preparations.get(id)
    if (running && running.instead === instead) {
      running.isAhead &&= isAhead
      return running.result
    }

    const project = projectCoordinator.sessionToken()
    /** Null when the deck was closed, removed or left behind with its project meanwhile. */
    const wanted = () =>
      (!disposed && project === projectCoordinator.sessionToken() && loaded.get(id) === instead && findMaterial(id)) || null

    async function run(): Promise<void> {
      publish({ type: 'pptx.preparing.v1', materialId: id, location: source.lastKnownPath ?? name })
      const stored = { ...material, ...(instead && { positions: slidesOf(instead) }) }
      try {
        if (instead) await end(instead).catch(() => {})
        const deck = await openWithRoom(stored, () => preparation.isAhead)
        if (!wanted()) {
          await end(deck).catch(() => {})
          throw refuse('OPERATION_CANCELLED', 'Подготовка презентации отменена.')
        }
        keepMetadata(deck)
        library.adopt(need(id), deck)
      } catch (error) {
        const waitsForPlace = preparation.isAhead && errorCode(error) === 'PPTX_SESSION_LIMIT'
        // One that had ended stays so: its last picture may still stand somewhere.
        if (wanted() && waitsForPlace && instead?.mode === 'live') publish(closedEvent(id))
        else if (wanted() && waitsForPlace) library.adopt(need(id), deferDeck(stored))
        else if (wanted()) publish({ type: 'pptx.failed.v1', materialId: id, error: failureOf(error, 'PPTX_PREPARE_FAILED') })
        throw error
      }
    }
    const preparation: Preparation = { instead, result: Promise.resolve(), isAhead }
    preparations.set(id, preparation)
    preparation.result = run().finally(() => {
      if (preparations.get(id) === preparation) preparations.delete(id)
    })
    return preparation.result
  }

  /**
   * Whoever puts a deck on Preview is to see its file as it is now. Printing takes its time: until then, and where it fails, the
   * slides stand there that the deck has. Where it was on air before, the new ones come with the next turn.
   */
  async function followFile(deck: StillDeck): Promise<void> {
    const { id, session } = deck
    if (followed.has(deck)) return
    const taken = new Set<MaterialSurface>()
    followed.set(deck, taken)
    try {
      if (!(await controller.printAnew?.(session, need(id).source.lastKnownPath ?? ''))) return
      const positions = slidesOf(deck)
      const next = stillDeck(await load({ ...need(id), positions }))
      const material = next && loaded.get(id) === deck && findMaterial(id)
      if (material) {
        library.adopt(material, next)
        await goOn(deck, next, positions)
        await showAgain(id, (surface) => taken.has(surface) || !isLiveMaterialSurface(surface))
      }
      if (next) await sessions.end((material ? deck : next).session)
    } catch (error) {
      console.error('[LYR2 PPTX RENEWAL FAILED]', error)
    } finally {
      followed.delete(deck)
    }
  }

  /** A program that runs a deck keeps to the file as it was: whoever chooses the deck gets a new show, unless an audience sees it. */
  async function followShow(deck: StillDeck | LiveDeck): Promise<void> {
    const { id, session } = deck
    try {
      const look = Promise.resolve(controller.needsNewShow?.(session, need(id).source.lastKnownPath ?? ''))
      if (!(await settlesWithin(look, LOOK_MS)) || !(await look)) return
      if (loaded.get(id) === deck && !isOnAir(id)) await prepare(need(id), deck, false)
    } catch (error) {
      console.error('[LYR2 PPTX RENEWAL FAILED]', error)
    }
  }

  /** Has a deck turn where the one before it did, and to the slides that somebody has turned that to since. */
  async function goOn({ sessions: surfaces }: StillDeck, next: StillDeck, since: ReturnType<typeof slidesOf>): Promise<void> {
    const turns = MATERIAL_SURFACES.map(async (surface) => {
      const { page, wantedPage = page, playing } = surfaces[surface]
      if (playing) await stills.control(next, surface, 'play')
      if (wantedPage !== since[surface]) await turnStill(next, surface, wantedPage)
      else if (playing) publishSurface('pptx.playback.changed.v1', next.id, surface)
    })
    await Promise.allSettled(turns)
  }

  async function importPresentation(payload: MaterialImportPayload): Promise<PptxReadyEvent | PptxMaterialEvent> {
    if (disposed) throw refuse('SERVICE_DISPOSED')
    const { location } = payload
    const { id, attempt, complete } = library.beginImport(payload)
    const analysis = await attempt(() => controller.analyze(location))
    const metadata = { ...analysis }
    const storeDeferred = () =>
      complete(async () =>
        deferDeck({ id, metadata: { ...metadata, route: PRESENTATION_ROUTES.live, preparationRequired: true } }),
      )
    if (analysis.requiresReadOnly) {
      const material = createMaterial(id, { metadata }, location)
      questions.set(id, { material, accept: storeDeferred })
      const question = questionOf(material)
      publish(question)
      return question
    }
    if (isLiveRoute(metadata)) return storeDeferred()
    return complete(() => sessions.open({ id, source: { uri: '', lastKnownPath: location }, metadata }))
  }

  async function confirmReadOnly({ materialId, accepted }: Payload<'pptx.readonly.confirm.v1'>) {
    const question = questions.get(materialId)
    if (!question) return { type: 'pptx.readonly.not-required.v1', materialId, material: need(materialId) } as const
    questions.delete(materialId)
    const { material, accept } = question
    const event = { type: accepted ? 'pptx.readonly.confirmed.v1' : 'pptx.readonly.declined.v1', materialId, material } as const
    publish(event)
    return accepted ? accept() : event
  }

  /** What stands on surfaces takes the deck anew, compositions too. One may lack something else: that keeps back no other. */
  async function showAgain(materialId: string, isMeant: (surface: MaterialSurface) => boolean = () => true): Promise<void> {
    const compositions = projectCoordinator.read((project) => compositionsUsing(project, [materialId]))
    for (const id of [materialId, ...compositions])
      for (const surface of surfacesOf(id).filter(isMeant))
        try {
          await onMaterialChanged(id, surface, { transition: CUT })
        } catch (error) {
          console.error('[LYR2 PPTX RETURN FAILED]', error)
        }
  }

  async function openPresentation({ materialId, ahead = false }: Payload<'pptx.open.v1'>): Promise<PptxOpenedEvent> {
    const material = need(materialId)
    const before = loaded.get(materialId)
    const hadClosed = before?.mode === 'live' && lives.isClosed(before)
    if (before && before.mode !== 'deferred' && !hadClosed) await controller.open(before.session)
    else await prepare(material, before, ahead)
    // What still shows the last picture of the former show takes the new one.
    if (hadClosed) await showAgain(materialId)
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

  /** Ends what runs for the deck, and remembers where it stood. */
  function rest(materialId: string): Material {
    const deck = loaded.get(materialId)
    if (deck) change(materialId, (material) => void (material.positions = { ...slidesOf(deck) }))
    const material = need(materialId)
    library.unload(materialId)
    if (deck && deck.mode !== 'static') library.adopt(material, deferDeck(material))
    return material
  }

  /** Ends what runs for the deck. It stays in the project. */
  async function closePresentation({ materialId }: Payload<'pptx.close.v1'>): Promise<PptxMaterialEvent> {
    need(materialId)
    await clearScenes(materialId)
    const material = rest(materialId)
    const event = { type: 'pptx.closed.v1', materialId, material } as const
    publish(event)
    return event
  }

  async function removePresentation({ materialId }: Payload<'material.pptx.remove.v1'>): Promise<MaterialRemovedEvent<'pptx'>> {
    need(materialId)
    return library.remove(materialId, removeMaterial)
  }

  async function turnStill(deck: StillDeck, surface: MaterialSurface, slide: number, isSearch = false) {
    const event = await stills.turnTo(deck, surface, Math.min(deck.pageCount, slide), { isSearch })
    // A slide that the operator chose stands for its whole time.
    if (!isSearch && deck.sessions[surface].playing) await stills.control(deck, surface, 'play')
    return event
  }

  async function changeSlide({ materialId, slide, surface, purpose }: Payload<'pptx.slide.change.v1'>) {
    const deck = needShowable(materialId)
    if (!isMaterialSurface(surface)) throw refuse('SURFACE_INVALID')
    if (deck.mode === 'static') return turnStill(deck, surface, slide, purpose === 'scrub-preview')
    await lives.turnTo(deck, slide)
    return surfaceEvent('pptx.slide.changed.v1', materialId, surface)
  }

  async function controlPlayback({ materialId, action, surface }: Payload<'pptx.playback.control.v1'>) {
    const deck = needShowable(materialId)
    if (!isMaterialSurface(surface)) throw refuse('SURFACE_INVALID')
    if (deck.mode === 'live') {
      await lives.control(deck, action)
      return surfaceEvent('pptx.playback.changed.v1', materialId, surface)
    }
    const { page, wantedPage = page } = deck.sessions[surface]
    const slide = slideAfter(action, wantedPage, deck)
    if (slide !== wantedPage) return turnStill(deck, surface, slide)
    if (action === 'play' || action === 'pause') await stills.control(deck, surface, action)
    return publishSurface('pptx.playback.changed.v1', materialId, surface)
  }

  function updateSettings({ materialId, patch }: Payload<'pptx.settings.update.v1'>): PptxSettingsEvent {
    const deck = stillDeck(loaded.get(materialId))
    if (!deck) throw refuse('STATIC_SETTINGS_REQUIRED')
    change(materialId, ({ settings }) => void Object.assign(settings, patch))
    stills.settingsChanged(deck, patch)
    const event = { type: 'pptx.settings.changed.v1', material: need(materialId) } as const
    publish(event)
    return event
  }

  async function resolveSceneSource(
    materialId: string,
    { surface = 'preview', sourceSurface = surface }: SceneSourceRequest = {},
  ): Promise<SceneSource | null> {
    const material = findMaterial(materialId)
    if (!material) return null
    const deck = needShowable(materialId)
    if (deck.mode === 'static' && surface !== sourceSurface) followed.get(deck)?.add(surface)
    else if (deck.mode === 'static' && !isLiveMaterialSurface(surface)) void followFile(deck)
    const presentation =
      deck.mode === 'live' ? await showLive(deck, material, surface, sourceSurface) : showStill(deck, material, sourceSurface)
    return Object.freeze({ materialId, kind: 'presentation', presentation: Object.freeze(presentation) })
  }

  function showStill(deck: StillDeck, { settings }: Material, surface: MaterialSurface) {
    const session = deck.sessions[surface]
    if (session.scrubPage === undefined) deck.drawNext(surface)
    const { thumbnailUrl: _thumbnailUrl, ...frame } = viewOn(deck, surface)
    return { kind: 'pptx-static', ...frame, settings: turnSettings(session, settings) }
  }

  async function showLive(
    deck: LiveDeck,
    { id, settings, metadata }: Material,
    surface: MaterialSurface,
    sourceSurface: MaterialSurface,
  ) {
    lives.assertOpen(deck)
    if (isLiveMaterialSurface(surface) && surface !== sourceSurface) await lives.comeOnAir(deck)
    const { captureId } = deck.show
    const aspectRatio = Number(metadata?.['aspectRatio']) || 0
    const { width, height } = await prepareLiveSource({ captureId, surface, aspectRatio })
    if (loaded.get(id) !== deck) throw refuse('SOURCE_REPLACED', 'Презентация изменилась во время подготовки кадра.')
    const { slide, slideCount, thumbnailUrl: url } = viewOn(deck, surface)
    return { kind: 'pptx', captureId, slide, slideCount, width, height, url, settings }
  }

  /** What somebody has to hear who was not there before. */
  function currentEvents(): PresentationEvent[] {
    const decks = library.currentEvents().flatMap((event): PresentationEvent[] => {
      if (event.type !== 'pptx.ready.v1' || event.deferred) return [event]
      const { id } = event.material
      const deck = loaded.get(id)
      return [
        event,
        ...(['program', 'preview'] as const).flatMap((each) => surfaceEvent('pptx.playback.changed.v1', id, each) ?? []),
        ...(deck?.mode === 'live' && lives.isClosed(deck) ? [closedEvent(id)] : []),
      ]
    })
    return [...decks, ...[...questions.values()].map(({ material }) => questionOf(material))]
  }

  return Object.freeze({
    importPresentation,
    confirmReadOnly,
    openPresentation,
    enterControl,
    closePresentation,
    removePresentation,
    releaseMaterial: library.releaseMaterial,
    changeSlide,
    controlPlayback,
    updateSettings,
    exportPdf,
    resolveSceneSource,
    whenPrepared(materialId: string): Promise<unknown> | undefined {
      const preparation = preparations.get(materialId)?.result.catch(() => undefined) ?? library.whenPrepared(materialId)
      const deck = loaded.get(materialId)
      return preparation ?? (deck && deck.mode !== 'deferred' ? followShow(deck) : undefined)
    },
    /** A deck that a program has to run first can't come back by itself. */
    canRestore: (materialId: string): boolean | undefined =>
      findMaterial(materialId) && loaded.get(materialId)?.mode !== 'deferred',
    /** The file of a slide that somebody shows. */
    getFrame: (materialId: string, slide: number): FrameFile | null => stillDeck(loaded.get(materialId))?.frameOf(slide) ?? null,
    /** Whether the slides turn by themselves there; nothing for the materials of others. */
    isTurning: (materialId: string, surface: MaterialSurface): boolean | undefined =>
      stillDeck(loaded.get(materialId))?.sessions[surface].playing,
    /** Where the program that runs the show has it now; nothing for all that no program runs. */
    liveShowOf(materialId: string): Pick<LiveShow, 'slide' | 'playing'> | undefined {
      const deck = loaded.get(materialId)
      return deck?.mode === 'live' ? { slide: deck.show.slide, playing: deck.show.playing } : undefined
    },
    snapshotPositions: () => Object.fromEntries([...loaded.values()].map((deck) => [deck.id, slidesOf(deck)])),
    async synchronizeProject(project: ProjectDocument, options: { readonly signal?: AbortSignal } = {}): Promise<void> {
      if (options.signal?.aborted) return
      questions.clear()
      stills.reset()
      await library.synchronizeProject(project, options)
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
      library.dispose()
      stopFollowing()
      lives.dispose()
      events.dispose()
      await sessions.end()
    },
  })
}

export type PresentationMaterialService = ReturnType<typeof createPresentationMaterialService>

const isLiveRoute = (metadata: unknown): boolean => ownField(metadata, 'route') === PRESENTATION_ROUTES.live

const closedEvent = (materialId: string): PresentationEvent => ({
  type: 'pptx.failed.v1',
  materialId,
  error: failureOf(deckFaults.showClosed(), ''),
})

const questionOf = (material: Material): PptxMaterialEvent => ({
  type: 'pptx.readonly.required.v1',
  materialId: material.id,
  material,
})

/** Slides that the speaker has hidden are passed over. */
function slideAfter(action: PlaybackAction, slide: number, deck: StillDeck): number {
  if (action === 'play' || action === 'pause') return slide
  const from = { first: 0, last: deck.pageCount + 1, previous: slide, next: slide }[action]
  return neighbourPage(from, action === 'first' || action === 'next' ? 1 : -1, deck) ?? slide
}

function createMaterial(id: string, { metadata }: Pick<Deck, 'metadata'>, location: string): Material {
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
