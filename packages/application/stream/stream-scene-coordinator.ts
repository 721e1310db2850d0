import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { AdditionalDirectionId } from '#contracts/output/directions.ts'
import type { StreamScene, StreamStageMode } from '#contracts/project/project-document.ts'
import { SCENE_SUPERSEDED, type SceneTransition } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { StreamSceneEvent, StreamStagesEvent, UnavailableStreamSource } from '#contracts/scene/stream-scene-event.ts'
import type { StreamSceneOutput, StreamSceneState } from '#contracts/stream/stream-scene-state.ts'
import type { StreamStageRecord, StreamSurface, StreamViewsChange } from '#contracts/stream/stream-views.ts'
import {
  streamSceneOf,
  streamStage,
  streamStagesOf,
  STREAM_SURFACES,
  withStreamStages,
  type StreamStage,
  type StreamStages,
} from '#domain/stream/stream-stages.ts'
import type { PreviewSurfacePort, SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { createChosenJustNow } from '../scene/chosen-just-now.ts'
import { createPreparedSceneResources } from '../scene/prepared-scene-resources.ts'
import type { SceneProject } from '../scene/scene-project.ts'
import type { UnavailableSceneSource } from '../scene/source-availability.ts'
import { createStagePreparation } from '../scene/stage-preparation.ts'
import { whileLate } from '../scene/while-late.ts'

export interface StreamSceneCoordinatorOptions {
  readonly sourceResolver: SceneSourceResolver
  readonly surfaceManager: PreviewSurfacePort
  readonly projectCoordinator: SceneProject
  /** Shows the changed stages and runs `commitState` once in that very moment. Without it only the state changes. */
  readonly commitViews?: ((change: StreamViewsChange, commitState: () => void) => Promise<unknown>) | undefined
  /** Gives the picture of a physical direction's program. */
  readonly resolveMix?: (directionId: AdditionalDirectionId) => Promise<MaterialPresentation> | MaterialPresentation
  /** Limit of each source and of each surface. */
  readonly sourceTimeoutMs?: number
}

/** What the operator wants on Preview. */
export interface StreamStageWish {
  readonly mode?: StreamStageMode
  readonly materialId?: string | null
  readonly mixId?: string | null
}

export interface RestoreStreamSceneOptions {
  readonly signal?: AbortSignal
  /** The project no longer names this scene and is to name it again. */
  readonly store?: boolean
}

interface OwnChange {
  readonly generation: number
  readonly revision: number
  /** Aborted when the operator chooses something else. Only what is still being prepared ends then. */
  readonly signal: AbortSignal
  readonly assertCurrent: () => void
}

type Shown = Readonly<Record<StreamSurface, MaterialPresentation | null>>
type StagesEventFields = Partial<
  Pick<StreamStagesEvent, 'type' | 'unavailableSources' | 'unavailablePreviewMaterialId' | 'outgoingSourceError'>
>

interface StageChange {
  readonly stages?: Partial<StreamStages>
  readonly shown: Partial<Shown>
  /** Changed stages whose material is away. */
  readonly empty?: readonly StreamSurface[]
  /** What its event says besides; without a type, that Live or else Preview has changed. */
  readonly event?: StagesEventFields
  /** Whether the project is to name the new stages. */
  readonly store?: boolean
  readonly transition?: SceneTransition | null | undefined
}

const superseded = () => codedError(SCENE_SUPERSEDED, 'Оператор выбрал другую команду трансляции.')

/** Commands come faster than pictures change: of several that wait, each saying what the others did, only the last has to run. */
function createLastWord() {
  let newest = 0
  return () => {
    const own = ++newest
    return () => {
      if (own !== newest) throw superseded()
    }
  }
}

const MIRROR = streamStage('mirror', null, null, 'mirror')

const isUnavailable = (prepared: object): prepared is UnavailableSceneSource => 'sourceError' in prepared

/**
 * The stream has a Preview and a Live stage of its own. Each mirrors the main program, shows the program of a physical
 * output, or shows a material. Picture, sound, project and state change in one moment.
 */
export function createStreamSceneCoordinator({
  sourceResolver,
  surfaceManager,
  projectCoordinator: project,
  commitViews,
  resolveMix,
  sourceTimeoutMs = 20_000,
}: StreamSceneCoordinatorOptions) {
  if (typeof sourceResolver?.resolve !== 'function') throw new TypeError('STREAM_SCENE_SOURCE_RESOLVER_REQUIRED')
  if (typeof surfaceManager?.prepare !== 'function') throw new TypeError('STREAM_SCENE_SURFACE_REQUIRED')
  if (typeof project?.updateActive !== 'function') throw new TypeError('STREAM_SCENE_PROJECT_COORDINATOR_REQUIRED')

  let revision = 0
  /** As the project names them, also what is away. */
  let stages = streamStagesOf({})
  /** Stages that were left empty: their material comes back to them unless somebody changes them first. */
  let empty: ReadonlySet<StreamSurface> = new Set()
  /** The project that all this belongs to. */
  let stagesSession = project.sessionToken()
  /** The project whose stages were restored last, whatever came of it. */
  let restoredSession: unknown
  let shown: Shown = { 'stream-preview': null, 'stream-program': null }
  let mirror: { readonly revision: number; readonly presentation: MaterialPresentation | null } = {
    revision: 0,
    presentation: null,
  }
  let lastGeneration = 0
  let preparing: AbortController | undefined
  /** What was chosen for Preview last, until it is there or can't come. */
  let coming: StreamStage | undefined
  const choices = createLastWord()
  const returns = createLastWord()
  const justNow = createChosenJustNow()
  let disposing: Promise<void> | undefined

  const changes = createSerialQueue()
  const events = createPublisher<StreamSceneEvent>()
  const resources = createPreparedSceneResources<StreamSurface>({
    onError: (error) => console.error('[LYR2 STREAM SOURCE RELEASE FAILED]', error),
  })
  const preparation = createStagePreparation<StreamSurface>({
    sourceResolver,
    previewSurface: surfaceManager,
    resources,
    timeoutMs: sourceTimeoutMs,
    lateness: {
      source: (materialId) => `Источник трансляции «${materialId}» не ответил вовремя.`,
      surface: (materialId) => `Кадр трансляции «${materialId}» не подготовлен вовремя.`,
    },
    lateReleaseTag: '[LYR2 LATE STREAM SOURCE RELEASE FAILED]',
  })

  const materialOn = (surface: StreamSurface) => (empty.has(surface) ? null : stages[surface].materialId)
  const scene = (): StreamSceneState => ({
    revision,
    ...streamSceneOf(stages),
    previewMaterialId: materialOn('stream-preview'),
    liveMaterialId: materialOn('stream-program'),
  })

  /** Another project is open than the one whose stages these are: whoever opened it brings back its own. */
  const isOpening = () => stagesSession !== project.sessionToken()

  function assertOpen(): void {
    if (disposing) throw new Error('STREAM_SCENE_DISPOSED')
  }

  /** Runs one change when its turn comes. If it fails, everything it prepared is released. */
  async function run<Result>(
    work: (own: OwnChange) => Promise<Result>,
    given?: AbortSignal,
    session = project.sessionToken(),
  ): Promise<Result> {
    assertOpen()
    return changes.run(async () => {
      assertOpen()
      const assertCurrent = () => {
        if (disposing || session !== project.sessionToken()) throw new Error('STREAM_SCENE_PROJECT_REPLACED')
        given?.throwIfAborted()
      }
      assertCurrent()
      if (isOpening()) followProject()
      const generation = ++lastGeneration
      resources.begin(generation)
      preparing = new AbortController()
      const signal = given ? AbortSignal.any([given, preparing.signal]) : preparing.signal
      try {
        return await work({ generation, revision: revision + 1, signal, assertCurrent })
      } catch (error) {
        const released = resources.discard(generation)
        // The command that superseded this one is waiting for its turn.
        if (errorCode(error) !== SCENE_SUPERSEDED) await released
        throw error
      } finally {
        preparing = undefined
      }
    })
  }

  /** Whoever is at work before a project's sources are back changes its own stages, not those of the one before it. */
  function followProject(): void {
    stagesSession = project.sessionToken()
    stages = streamStagesOf(project.snapshot()?.workspace.streamScene ?? {})
    empty = new Set(STREAM_SURFACES)
  }

  /** A command of the operator ends what the one before it still prepares. */
  const command: typeof run = (work, given, session) => {
    preparing?.abort(superseded())
    return run(work, given, session)
  }

  /** What no command makes pointless steps aside for them and runs again. */
  const insist: typeof run = async (work, given, session = project.sessionToken()) => {
    for (;;) {
      try {
        return await run(work, given, session)
      } catch (error) {
        if (errorCode(error) !== SCENE_SUPERSEDED) throw error
      }
    }
  }

  async function prepare(
    own: OwnChange,
    { mode, materialId, mixId }: StreamStage,
    { stage, from, tolerant }: { readonly stage: StreamSurface; readonly from?: StreamSurface; readonly tolerant?: boolean },
  ): Promise<{ readonly presentation: MaterialPresentation | null } | UnavailableSceneSource> {
    if (mode === 'mirror') return { presentation: mirror.presentation }
    if (mode === 'custom')
      return preparation.prepare({ materialId, stage, ...(from && { from }), ...(tolerant && { tolerant }) }, own)
    if (!resolveMix || !mixId) throw new Error('Неверный микс трансляции.')
    return { presentation: await resolveMix(mixId) }
  }

  async function commit(own: OwnChange, change: StageChange): Promise<StreamStagesEvent> {
    const { event, store = true, transition = null } = change
    const targets = STREAM_SURFACES.filter((surface) => change.shown[surface] !== undefined)
    const nextStages: StreamStages = { ...stages, ...change.stages }
    const nextShown: Shown = { ...shown, ...change.shown }
    const nextEmpty = new Set([...[...empty].filter((surface) => !targets.includes(surface)), ...(change.empty ?? [])])
    let isCommitted = false

    const commitState = (): void => {
      own.assertCurrent()
      if (isCommitted) throw new Error('STREAM_SCENE_DOUBLE_COMMIT')
      if (store)
        project.updateActive(({ workspace }) => {
          workspace.streamScene = withStreamStages(workspace.streamScene, nextStages)
        })
      revision = own.revision
      stages = nextStages
      empty = nextEmpty
      shown = nextShown
      isCommitted = true
    }
    const recordOf = (surface: StreamSurface): StreamStageRecord => ({
      mode: nextStages[surface].mode,
      mixId: nextStages[surface].mixId ?? null,
      materialId: nextEmpty.has(surface) ? null : nextStages[surface].materialId,
      presentation: nextShown[surface],
      revision: own.revision,
      transition,
    })

    own.assertCurrent()
    let failure: { readonly error: unknown } | undefined
    try {
      const views = { revision: own.revision, targets, preview: recordOf('stream-preview'), live: recordOf('stream-program') }
      if (commitViews) await commitViews(views, commitState)
      else commitState()
      if (!isCommitted) throw new Error('STREAM_SCENE_COMMIT_MISSING')
    } catch (error) {
      if (!isCommitted) throw error
      // The new scene stands, and its sources have to stay, whatever became of its first picture.
      failure = { error }
    }
    resources.commit(own.generation, targets)
    const hasPreview = targets.includes('stream-preview')
    const hasLive = targets.includes('stream-program')
    const published: StreamStagesEvent = {
      type: hasLive ? 'stream.scene.live.committed.v1' : 'stream.scene.preview.changed.v1',
      surfaces: targets,
      scene: scene(),
      ...event,
      ...(hasPreview && { previewPresentation: shown['stream-preview'], presentation: shown['stream-preview'] }),
      ...(hasLive && { livePresentation: shown['stream-program'] }),
    }
    events.publish(published)
    if (failure) throw failure.error
    return deepCopy(published)
  }

  async function assignPreview({ mode = 'custom', materialId, mixId }: StreamStageWish): Promise<StreamStagesEvent> {
    const assertLast = choices()
    const session = project.sessionToken()
    const next = streamStage(mode, materialId, mixId, 'custom')
    const assign = () =>
      command(async (own) => {
        assertLast()
        const { presentation } = await prepare(own, next, { stage: 'stream-preview' })
        return commit(own, {
          stages: { 'stream-preview': next },
          shown: { 'stream-preview': presentation },
        })
      })
    async function assignPrepared(preparation: Promise<unknown>): Promise<StreamStagesEvent> {
      await preparation
      if (session !== project.sessionToken()) throw superseded()
      assertLast()
      return assign()
    }
    const preparation = next.materialId === null ? undefined : sourceResolver.whenPrepared?.(next.materialId)
    coming = next
    try {
      return await justNow.choose(preparation ? assignPrepared(preparation) : assign())
    } finally {
      if (coming === next) coming = undefined
    }
  }

  async function take(): Promise<StreamStagesEvent> {
    const session = project.sessionToken()
    await justNow.arrival()
    return command(swap, undefined, session)
  }

  async function swap(own: OwnChange): Promise<StreamStagesEvent> {
    const { 'stream-preview': incoming, 'stream-program': outgoing } = stages
    // What is away is waited for on Preview, not by the take.
    const isAway = empty.has('stream-program')
    const [live, preview] = await Promise.all([
      prepare(own, incoming, { stage: 'stream-program', from: 'stream-preview' }),
      isAway
        ? { presentation: null }
        : prepare(own, outgoing, { stage: 'stream-preview', from: 'stream-program', tolerant: true }),
    ])
    return commit(own, {
      stages: { 'stream-preview': outgoing, 'stream-program': incoming },
      shown: { 'stream-preview': preview.presentation, 'stream-program': live.presentation },
      ...((isAway || isUnavailable(preview)) && { empty: ['stream-preview'] }),
      ...(isUnavailable(preview) && {
        event: { unavailablePreviewMaterialId: preview.unavailableMaterialId, outgoingSourceError: preview.sourceError },
      }),
    })
  }

  async function returnToMirror(): Promise<StreamStagesEvent> {
    const assertLast = returns()
    const back = command((own) => {
      assertLast()
      return commit(own, {
        stages: { 'stream-program': MIRROR },
        shown: { 'stream-program': mirror.presentation },
      })
    })
    // A take that still waits for its card must not undo this later.
    return justNow.choose(back, true)
  }

  async function showStored(own: OwnChange, document: Partial<StreamScene>, store: boolean): Promise<StreamSceneState> {
    restoredSession = stagesSession
    const next = streamStagesOf(document)
    const unavailableSources: UnavailableStreamSource[] = []
    const prepared = await Promise.all(
      STREAM_SURFACES.map(async (stage) => {
        const { materialId } = next[stage]
        // What can't come back by itself isn't even tried.
        if (materialId !== null && sourceResolver.canRestore?.(materialId) === false) return [stage, null] as const
        const made = await prepare(own, next[stage], { stage, tolerant: true })
        if (isUnavailable(made))
          unavailableSources.push({ surface: stage, materialId: made.unavailableMaterialId, error: made.sourceError })
        return [stage, made.presentation] as const
      }),
    )
    await commit(own, {
      stages: next,
      shown: Object.fromEntries(prepared),
      empty: prepared.flatMap(([stage, presentation]) => (next[stage].materialId !== null && !presentation ? [stage] : [])),
      event: { type: 'stream.scene.restored.v1', ...(unavailableSources.length > 0 && { unavailableSources }) },
      store,
    })
    return scene()
  }

  /** Shows a stored scene. What can't be shown now leaves its stage empty, and the project remembers it. */
  async function restore(
    document: Partial<StreamScene> = {},
    { signal, store = false }: RestoreStreamSceneOptions = {},
  ): Promise<StreamSceneState> {
    return command((own) => showStored(own, document, store), signal)
  }

  /** Brings back the stages of the project that has just been opened, as they are when its sources are there. */
  async function restoreProject({ signal }: { readonly signal?: AbortSignal } = {}): Promise<StreamSceneState> {
    if (isOpening()) preparing?.abort(superseded())
    const show = (own: OwnChange) => showStored(own, project.snapshot()?.workspace.streamScene ?? {}, false)
    return whileLate(() => insist(show, signal))
  }

  /** Brings a material back to the stages that were left empty for it. */
  async function recoverSource(materialId: string): Promise<StreamSceneState> {
    if (isOpening()) return scene()
    return insist(async (own) => {
      // Stages without a material of their own wait only when their whole project could not be shown.
      const awaited = restoredSession === stagesSession ? [materialId, null] : [materialId]
      const waiting = [...empty].filter((surface) => awaited.includes(stages[surface].materialId))
      if (waiting.length === 0) return scene()
      const prepared = await Promise.all(
        waiting.map(async (stage) => [stage, (await prepare(own, stages[stage], { stage })).presentation] as const),
      )
      await commit(own, { shown: Object.fromEntries(prepared), store: false })
      return scene()
    })
  }

  const without = (materialIds: readonly string[]) => async (own: OwnChange) => {
    const cleared = STREAM_SURFACES.filter((surface) => materialIds.includes(stages[surface].materialId ?? ''))
    if (cleared.length === 0) return scene()
    return commit(own, {
      stages: Object.fromEntries(cleared.map((surface) => [surface, { ...stages[surface], materialId: null }])),
      shown: Object.fromEntries(cleared.map((surface) => [surface, null])),
    })
  }

  async function removeMaterials(materialIds: readonly string[]): Promise<StreamStagesEvent | StreamSceneState> {
    return command(without(materialIds))
  }

  /** Takes out what was chosen while it left the project. What else the operator chooses meanwhile goes on. */
  async function forgetMaterials(materialIds: readonly string[]): Promise<void> {
    await insist(without(materialIds))
  }

  /** A material looks different now, where the stream shows it. */
  async function refreshSurface(
    materialId: string,
    surface: string,
    { transition }: { readonly transition?: SceneTransition | null | undefined } = {},
  ): Promise<StreamStagesEvent | StreamSceneState> {
    return insist(async (own) => {
      const stage = STREAM_SURFACES.find((name) => name === surface)
      if (!stage) throw new Error('STREAM_SCENE_SURFACE_INVALID')
      if (materialOn(stage) !== materialId) return scene()
      const { presentation } = await prepare(own, stages[stage], { stage })
      return commit(own, {
        shown: { [stage]: presentation },
        event: { type: 'stream.scene.surface.refreshed.v1' },
        store: false,
        transition,
      })
    })
  }

  function updateProgramMirror(program: typeof mirror): StreamSceneState {
    if (disposing || program.revision <= mirror.revision) return scene()
    mirror = deepCopy({ revision: program.revision, presentation: program.presentation })
    if (STREAM_SURFACES.some((surface) => stages[surface].mode === 'mirror'))
      events.publish({ type: 'stream.scene.mirror.updated.v1', scene: scene(), programMirror: mirror })
    return scene()
  }

  function outputSnapshot(): StreamSceneOutput {
    const shownOn = (surface: StreamSurface) => (stages[surface].mode === 'mirror' ? mirror.presentation : shown[surface])
    return deepCopy({
      revision,
      programRevision: mirror.revision,
      previewMode: stages['stream-preview'].mode,
      liveMode: stages['stream-program'].mode,
      previewPresentation: shownOn('stream-preview'),
      livePresentation: shownOn('stream-program'),
    })
  }

  async function dispose(): Promise<void> {
    preparation.dispose()
    resources.discardStaged()
    await changes.whenEmpty()
    try {
      await resources.dispose()
    } finally {
      events.dispose()
    }
  }

  return Object.freeze({
    assignPreview,
    /** The material that takes Preview as soon as it is ready. */
    comingToPreview: () => coming?.materialId ?? undefined,
    take,
    returnToMirror,
    restore,
    restoreProject,
    recoverSource,
    removeMaterials,
    forgetMaterials,
    refreshSurface,
    async refreshMaterial(materialId: string): Promise<StreamSceneState> {
      for (const surface of STREAM_SURFACES) await refreshSurface(materialId, surface)
      return scene()
    },
    /** Tells what the main program shows now. The pictures themselves follow it anyway. */
    updateProgramMirror,
    snapshot: scene,
    outputSnapshot,
    /** What a page has to hear that missed everything so far. */
    currentEvents: (): readonly StreamSceneEvent[] => [
      {
        type: 'stream.scene.restored.v1',
        surfaces: STREAM_SURFACES,
        scene: scene(),
        previewPresentation: shown['stream-preview'],
        livePresentation: shown['stream-program'],
      },
    ],
    subscribe: events.subscribe,
    /** Leases of sources: prepared, shown, being released, not released. */
    diagnostics: resources.diagnostics,
    dispose: () => (disposing ??= dispose()),
  })
}

export type StreamSceneCoordinator = ReturnType<typeof createStreamSceneCoordinator>
