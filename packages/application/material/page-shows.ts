import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { isLiveMaterialSurface, MATERIAL_SURFACES, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { pageInterval } from '#contracts/presentation/page-interval.ts'
import { pageTransition, type PageTransition } from '#contracts/presentation/page-transition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { StreamSceneEvent } from '#contracts/scene/stream-scene-event.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { shownPage, stopPageSession, takeNextPage, type PageSession, type PageSessions } from './page-session.ts'

/** Asks the owner of a surface to show the material again, if it shows it. */
export type RefreshSurface = (
  materialId: string,
  surface: MaterialSurface,
  options: { readonly transition: PageTransition },
) => unknown

export interface PagedMaterial {
  readonly id: string
  readonly pageCount: number
  /** Shown only when somebody chooses them by their number. */
  readonly hiddenPages?: ReadonlySet<number> | undefined
  readonly sessions: PageSessions
  /** Whether the page can be shown at once. */
  isPrepared(page: number): boolean
  /** Settles when the page can be shown. */
  prepare(page: number): Promise<unknown>
}

export interface PageShowsOptions<Paged extends PagedMaterial, Turned> {
  /** Those that can be shown. One that is replaced or gone ends what still runs for it. */
  readonly materials: { get(id: string): Paged | undefined; values(): Iterable<Paged> }
  readonly findMaterial: (materialId: string) => Material | undefined
  readonly onMaterialChanged: RefreshSurface
  /** How presentations of these materials are known, and where they name their page. */
  readonly presentation: { readonly kind: string; readonly pageField: string }
  /** Code and text for a selection that a later one overtook. */
  readonly superseded: readonly [code: string, message: string]
  /** A surface shows another page, or looks at one. Whoever turned it gets the answer. */
  readonly onTurned: (paged: Paged, surface: MaterialSurface, isSearch: boolean) => Turned
  /** A show began or ended by itself. */
  readonly onPlaybackChanged: (materialId: string, surface: MaterialSurface) => void
  /** A page could not be turned to; the show ends, or waits for its file. */
  readonly onPlaybackFailed: (materialId: string, surface: MaterialSurface, error: unknown) => void
  /** For materials that go on behind a page that can't be shown: told of the first one. Without it the show ends there. */
  readonly onPassedOver?: (materialId: string, surface: MaterialSurface, error: unknown) => void
  /** Whether "loop" counts as it is when the last page's time is over, not when that begins. */
  readonly loopsAtLast?: boolean
  readonly random?: () => number
}

type Presentation = MaterialPresentation | null | undefined

const CUT: PageTransition = Object.freeze({ type: 'cut', durationMs: 0 })
/** How long a choice waits for the page that is being made ready before it. */
const PATIENCE_MS = 250
const TIMED_SETTINGS = ['intervalMs', 'transitionType', 'transitionDurationMs']

/** Whether a ready page did not come because of its surface. Otherwise its file has gone since it was made ready. */
const isSurfaceFailure = (paged: PagedMaterial, page: number, error: unknown): boolean =>
  paged.isPrepared(page) && errorCode(error) !== 'IMAGE_FILE_UNAVAILABLE'

/**
 * Turns the pages of materials on every surface: by the operator, by time, and after what the scenes commit. It shows
 * nothing itself: it notes what a surface is to show and asks its owner to show the material again.
 */
export function createPageShows<Paged extends PagedMaterial, Turned>({
  materials,
  findMaterial,
  onMaterialChanged,
  presentation: { kind, pageField },
  superseded,
  onTurned,
  onPlaybackChanged,
  onPlaybackFailed,
  onPassedOver,
  loopsAtLast = false,
  random = Math.random,
}: PageShowsOptions<Paged, Turned>) {
  let lastProgram: string | null = null
  /** What the scenes committed last, to tell a material that arrives from one that stays. */
  const committed = new Map<MaterialSurface, string | null>()

  const overtaken = () => codedError(...superseded)

  async function turnTo(
    paged: Paged,
    surface: MaterialSurface,
    page: number,
    { isSearch = false, isAutomatic = false } = {},
  ): Promise<Turned> {
    const session = paged.sessions[surface]
    const selection = (session.selection += 1)
    const isLatest = () => materials.get(paged.id) === paged && session.selection === selection
    session.wantedPage = isSearch ? undefined : page
    try {
      await preparePage(paged, session, page, isLatest)
    } catch (error) {
      if (isLatest()) {
        session.wantedPage = undefined
        // The operator has found what he searched for, and it does not come: the page that he looked at last stays.
        if (!isSearch) Object.assign(session, { page: shownPage(session), scrubPage: undefined })
      }
      throw error
    }

    const before = { page: session.page, scrubPage: session.scrubPage, shuffled: session.shuffled }
    session.fallback = [before.page, before.scrubPage ?? before.page]
    session.scrubPage = isSearch ? page : undefined
    if (!isSearch) session.page = page
    // A choice of the operator begins a random show anew.
    if (!isSearch && !isAutomatic) session.shuffled = undefined
    const isTurn = !isSearch && page !== before.page
    const transition = isTurn ? pageTransition(findMaterial(paged.id)?.settings) : CUT
    try {
      await onMaterialChanged(paged.id, surface, { transition })
    } catch (error) {
      if (isLatest()) Object.assign(session, before)
      throw error
    } finally {
      if (isLatest()) {
        session.fallback = []
        session.wantedPage = undefined
      }
    }
    return onTurned(paged, surface, isSearch)
  }

  /**
   * One page at a time: whoever searches through hundreds must not wait for all that he passed. But what is ready comes at
   * once, and a page that takes long holds nobody up.
   */
  async function preparePage(paged: Paged, session: PageSession, page: number, isLatest: () => boolean): Promise<void> {
    if (session.preparation && !paged.isPrepared(page)) {
      await Promise.race([session.preparation, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))])
      if (!isLatest()) throw overtaken()
    }
    const preparation = paged.prepare(page)
    const end = () => {
      if (session.preparation === settled) session.preparation = undefined
    }
    const settled: Promise<void> = preparation.then(end, end)
    session.preparation = settled
    await settled
    if (!isLatest()) throw overtaken()
    await preparation
  }

  /** Turns to the page, or to the next one behind it in the operator's direction that can be shown. */
  async function stepTo(paged: Paged, surface: MaterialSurface, page: number): Promise<Turned> {
    const { page: shown, wantedPage = shown } = paged.sessions[surface]
    const step = page - wantedPage
    for (let next = page; ; next += step) {
      try {
        return await turnTo(paged, surface, next)
      } catch (error) {
        // With a silent disk the pages behind it are no nearer.
        if (errorCode(error) === superseded[0] || isSurfaceFailure(paged, next, error) || isFileSilence(error)) throw error
        if (next === page) onPassedOver?.(paged.id, surface, error)
        if (Math.abs(step) !== 1 || next + step < 1 || next + step > paged.pageCount) throw error
      }
    }
  }

  /** Lets the page stand for its time, and then turns it. */
  function arm(paged: Paged, surface: MaterialSurface): void {
    const session = paged.sessions[surface]
    clearTimeout(session.timer)
    const settings = findMaterial(paged.id)?.settings
    session.playing &&= settings !== undefined
    if (!session.playing) return
    const generation = (session.generation += 1)
    const isCurrent = () => materials.get(paged.id) === paged && session.playing && session.generation === generation
    const doesLoop = () => findMaterial(paged.id)?.settings.loop === true
    const looped = doesLoop()
    const shuffle = settings?.shuffle === true

    async function advance(): Promise<void> {
      let from = session.page
      const order = { loop: loopsAtLast ? doesLoop() : looped, shuffle }
      // What the operator has chosen is next, also while it is still on its way.
      for (let tries = 1; isCurrent() && session.wantedPage === undefined; tries++) {
        const next = takeNextPage(session, from, paged, order, random)
        if (next === undefined) {
          session.playing = false
          return onPlaybackChanged(paged.id, surface)
        }
        try {
          await turnTo(paged, surface, next, { isAutomatic: true })
          break
        } catch (error) {
          if (!isCurrent()) return
          if (errorCode(error) === superseded[0]) break
          if (isFileSilence(error)) {
            // The page is not lost: the show goes on with it once its disk answers.
            onPassedOver?.(paged.id, surface, error)
            session.shuffled &&= [next, ...session.shuffled]
            await error.heard
            break
          }
          if (errorCode(error) === 'PDF_FILE_CHANGED') {
            // Its new version is still being copied: the show goes on with that.
            if (tries === 1) onPlaybackFailed(paged.id, surface, error)
            await new Promise((resolve) => setTimeout(resolve, pageInterval(settings)))
            continue
          }
          // A document that was saved anew may end sooner than the show has come.
          if (next > paged.pageCount) {
            from = next
            continue
          }
          if (!onPassedOver || isSurfaceFailure(paged, next, error) || tries >= paged.pageCount) {
            session.playing = false
            onPlaybackFailed(paged.id, surface, error)
            return onPlaybackChanged(paged.id, surface)
          }
          // Thousands may be gone with their disk.
          if (tries === 1) onPassedOver(paged.id, surface, error)
          from = next
        }
      }
      if (isCurrent()) arm(paged, surface)
    }
    session.timer = setTimeout(() => void advance(), pageInterval(settings))
  }

  function start(paged: Paged, surface: MaterialSurface): void {
    paged.sessions[surface].playing = true
    arm(paged, surface)
  }

  async function control(paged: Paged, surface: MaterialSurface, action: 'play' | 'pause' | 'stop' | 'restart'): Promise<void> {
    const session = paged.sessions[surface]
    if (action === 'play') return start(paged, surface)
    const wasPlaying = session.playing
    stopPageSession(session)
    if (action === 'pause') return
    session.playing = action === 'restart' && wasPlaying
    const { generation } = session
    try {
      await turnTo(paged, surface, 1)
    } catch (error) {
      // The page stays. Whether the show goes on from there has to be seen on its buttons.
      onPlaybackChanged(paged.id, surface)
      throw error
    } finally {
      // A scene may have started or stopped the show meanwhile.
      if (session.generation === generation) arm(paged, surface)
    }
  }

  function settingsChanged(paged: Paged, patch: object): void {
    const isTimed = TIMED_SETTINGS.some((name) => name in patch)
    for (const surface of MATERIAL_SURFACES) {
      const session = paged.sessions[surface]
      if ('shuffle' in patch) session.shuffled = undefined
      if (isTimed && session.playing) arm(paged, surface)
    }
  }

  /** Ends every other material's show on the surface and tells for which it did. */
  function stopOthers(surface: MaterialSurface, materialId: string | null): string[] {
    const stopped = [...materials.values()].filter(({ id, sessions }) => id !== materialId && sessions[surface].playing)
    for (const { sessions } of stopped) stopPageSession(sessions[surface])
    return stopped.map(({ id }) => id)
  }

  /** The material, when it is one of these and the scene committed it as such. The surface then stands on that page. */
  function adopt(surface: MaterialSurface, materialId: string | null, presentation: Presentation): Paged | undefined {
    // Or a composition that is shown anew would turn its layers to where they stood on the surface before.
    for (const layer of compositionPresentationLeaves(presentation)) {
      const session = adoptPage(surface, layer.materialId, layer.presentation)?.sessions[surface]
      if (session) session.scrubPage = undefined
    }
    return adoptPage(surface, materialId, presentation)
  }

  function adoptPage(surface: MaterialSurface, materialId: string | null, presentation: Presentation): Paged | undefined {
    const paged = presentation?.kind === kind && materialId !== null ? materials.get(materialId) : undefined
    const page = ownField(presentation, pageField)
    if (!paged || typeof page !== 'number') return paged
    paged.sessions[surface].page = page
    // Where it came from somebody may have turned on meanwhile: then its picture has gone.
    if (!paged.isPrepared(page)) paged.prepare(page).catch(() => undefined)
    return paged
  }

  function commitScene(event: SceneEvent): void {
    if (event.type === 'scene.preview.changed.v1')
      return commitStages([['preview', event.scene.previewMaterialId, event.presentation]])
    if (event.type !== 'scene.program.committed.v1' || event.refreshedMaterialId !== undefined) return
    const { scene, previewPresentation, programPresentation } = event
    commitStages([
      ['preview', scene.previewMaterialId, previewPresentation],
      ['program', scene.programMaterialId, programPresentation],
    ])
  }

  function commitStages(stages: readonly (readonly [MaterialSurface, string | null, Presentation])[]): void {
    for (const [surface, materialId, presentation] of stages) {
      const paged = adopt(surface, materialId, presentation)
      if (!paged) continue
      const session = paged.sessions[surface]
      session.scrubPage = undefined
      if (committed.get(surface) === materialId) continue
      const { playing } = session
      stopPageSession(session)
      // Pages have just been told that it plays: it was pressed for while it was on its way.
      if (playing) onPlaybackChanged(paged.id, surface)
    }
    for (const [surface, materialId] of stages) {
      for (const id of stopOthers(surface, materialId)) onPlaybackChanged(id, surface)
      committed.set(surface, materialId)
    }
  }

  /** Begins the show of a material that plays by itself on Program. */
  function handleProgramChange(materialId: string | null): void {
    if (materialId === lastProgram) return
    lastProgram = materialId
    for (const id of stopOthers('program', materialId)) onPlaybackChanged(id, 'program')
    const paged = materialId === null ? undefined : materials.get(materialId)
    if (!paged || paged.sessions.program.playing || !isAutoplay(paged)) return
    start(paged, 'program')
    onPlaybackChanged(paged.id, 'program')
  }

  const isAutoplay = ({ id }: Paged): boolean => findMaterial(id)?.settings.autoplay === true

  function commitStreamScene(event: StreamSceneEvent): void {
    if (event.type === 'stream.scene.mirror.updated.v1' || event.type === 'stream.scene.surface.refreshed.v1') return
    const { scene, surfaces, previewPresentation = event.presentation, livePresentation } = event
    const stages = [
      ['stream-preview', scene.previewMode === 'custom' ? scene.previewMaterialId : null, previewPresentation],
      ['stream-program', scene.liveMode === 'custom' ? scene.liveMaterialId : null, livePresentation],
    ] as const
    for (const [surface, materialId, presentation] of stages) {
      const isLive = isLiveMaterialSurface(surface)
      if ((surfaces && !surfaces.includes(surface)) || (isLive && event.type === 'stream.scene.preview.changed.v1')) continue
      const arrives = (committed.get(surface) ?? null) !== materialId
      committed.set(surface, materialId)
      stopOthers(surface, materialId)
      const paged = adopt(surface, materialId, presentation)
      if (!paged) continue
      paged.sessions[surface].scrubPage = undefined
      if (arrives && isLive && isAutoplay(paged)) start(paged, surface)
    }
  }

  /** The scene of a physical output decides itself whether the show goes on. A page that comes there stands for its whole time. */
  function commitPhysicalSurface(
    surface: MaterialSurface,
    materialId: string | null,
    presentation: Presentation,
    isShownAnew = false,
  ): void {
    const paged = isShownAnew ? materials.get(materialId ?? '') : adopt(surface, materialId, presentation)
    if (!paged) return
    const session = paged.sessions[surface]
    if (!isShownAnew) {
      stopPageSession(session)
      session.playing = presentation?.playing === true
    }
    arm(paged, surface)
  }

  function releasePhysicalSurface(surface: MaterialSurface, materialId: string | null): void {
    const paged = materialId === null ? undefined : materials.get(materialId)
    if (paged) stopPageSession(paged.sessions[surface])
  }

  /** Ends all shows of a material that leaves. */
  function end({ id, sessions }: Paged): void {
    Object.values(sessions).forEach(stopPageSession)
    if (lastProgram === id) lastProgram = null
    for (const [surface, materialId] of committed) if (materialId === id) committed.delete(surface)
  }

  /** Another project: nothing of the scenes before counts any more. */
  function reset(): void {
    lastProgram = null
    committed.clear()
  }

  return Object.freeze({
    turnTo,
    stepTo,
    control,
    settingsChanged,
    commitScene,
    handleProgramChange,
    commitStreamScene,
    commitPhysicalSurface,
    releasePhysicalSurface,
    end,
    reset,
  })
}
