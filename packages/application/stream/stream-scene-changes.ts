import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { SCENE_SUPERSEDED, type SceneTransition } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { StreamSceneEvent, StreamStagesEvent } from '#contracts/scene/stream-scene-event.ts'
import type { StreamSceneState } from '#contracts/stream/stream-scene-state.ts'
import type { StreamStageRecord, StreamSurface, StreamViewsChange } from '#contracts/stream/stream-views.ts'
import {
  streamSceneOf,
  streamStagesOf,
  STREAM_SURFACES,
  withStreamStages,
  type StreamStages,
} from '#domain/stream/stream-stages.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { createPreparedSceneResources } from '../scene/prepared-scene-resources.ts'
import type { SceneProject } from '../scene/scene-project.ts'
import type { PreparedFor } from '../scene/stage-preparation.ts'

export interface StreamSceneChangesOptions {
  readonly projectCoordinator: SceneProject
  /** Shows the changed stages and runs `commitState` once in that very moment. Without it only the state changes. */
  readonly commitViews?: ((change: StreamViewsChange, commitState: () => void) => Promise<unknown>) | undefined
}

type Shown = Readonly<Record<StreamSurface, MaterialPresentation | null>>

/** What the stages show. */
interface CurrentScene {
  readonly revision: number
  /** As the project names them, also what is away. */
  readonly stages: StreamStages
  /** Stages that were left empty: their material comes back to them unless somebody changes them first. */
  readonly empty: ReadonlySet<StreamSurface>
  readonly shown: Shown
}

type StagesEventFields = Partial<
  Pick<StreamStagesEvent, 'type' | 'unavailableSources' | 'unavailablePreviewMaterialId' | 'outgoingSourceError'>
>

/** What it does not name stays. */
export interface StageChange {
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

/** The signal is aborted when the operator chooses something else. Only what is still being prepared ends then. */
export interface StreamSceneChange extends PreparedFor {
  /** Switches picture, sound, project and scene together, and answers the event that tells of it. */
  commit(change: StageChange): Promise<StreamStagesEvent>
}

type Work<Result> = (own: StreamSceneChange) => Promise<Result>

export const superseded = () => codedError(SCENE_SUPERSEDED, 'Оператор выбрал другую команду трансляции.')

export const materialOn = ({ stages, empty }: CurrentScene, surface: StreamSurface): string | null =>
  empty.has(surface) ? null : stages[surface].materialId

/** The one place in which the stream's scene changes: one change at a time. One that fails leaves no trace. */
export function createStreamSceneChanges({ projectCoordinator: project, commitViews }: StreamSceneChangesOptions) {
  let scene: CurrentScene = {
    revision: 0,
    stages: streamStagesOf({}),
    empty: new Set(),
    shown: { 'stream-preview': null, 'stream-program': null },
  }
  /** The project that the scene belongs to. */
  let sceneSession = project.sessionToken()
  let lastGeneration = 0
  let preparing: AbortController | undefined
  let disposed = false
  const turns = createSerialQueue()
  const events = createPublisher<StreamSceneEvent>()
  const resources = createPreparedSceneResources<StreamSurface>({
    onError: (error) => console.error('[LYR2 STREAM SOURCE RELEASE FAILED]', error),
  })

  const snapshot = (): StreamSceneState => ({
    revision: scene.revision,
    ...streamSceneOf(scene.stages),
    previewMaterialId: materialOn(scene, 'stream-preview'),
    liveMaterialId: materialOn(scene, 'stream-program'),
  })

  /** Another project is open than the one whose stages these are: whoever opened it brings back its own. */
  const isOpening = () => sceneSession !== project.sessionToken()

  /** Whoever is at work before a project's sources are back changes its own stages, not those of the one before it. */
  function followProject(): void {
    sceneSession = project.sessionToken()
    const stages = streamStagesOf(project.snapshot()?.workspace.streamScene ?? {})
    scene = { ...scene, stages, empty: new Set(STREAM_SURFACES) }
  }

  function assertOpen(): void {
    if (disposed) throw new Error('STREAM_SCENE_DISPOSED')
  }

  /** Runs one change when its turn comes. If it fails, everything it prepared is released. */
  async function run<Result>(work: Work<Result>, given?: AbortSignal, session = project.sessionToken()): Promise<Result> {
    assertOpen()
    return turns.run(async () => {
      assertOpen()
      const assertCurrent = () => {
        if (disposed || session !== project.sessionToken()) throw new Error('STREAM_SCENE_PROJECT_REPLACED')
        given?.throwIfAborted()
      }
      assertCurrent()
      if (isOpening()) followProject()
      const generation = ++lastGeneration
      resources.begin(generation)
      preparing = new AbortController()
      const signal = given ? AbortSignal.any([given, preparing.signal]) : preparing.signal
      const own = { generation, revision: scene.revision + 1, signal }
      try {
        return await work({ ...own, commit: (change) => commit(own, change, assertCurrent) })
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

  const preempt = () => preparing?.abort(superseded())

  /** A command of the operator ends what the one before it still prepares. */
  const command: typeof run = (work, given, session) => {
    preempt()
    return run(work, given, session)
  }

  /** What no command makes pointless steps aside for them and runs again. */
  async function insist<Result>(work: Work<Result>, given?: AbortSignal): Promise<Result> {
    const session = project.sessionToken()
    for (;;) {
      try {
        return await run(work, given, session)
      } catch (error) {
        if (errorCode(error) !== SCENE_SUPERSEDED) throw error
      }
    }
  }

  async function commit(
    { generation, revision }: PreparedFor,
    change: StageChange,
    assertCurrent: () => void,
  ): Promise<StreamStagesEvent> {
    const { event, store = true, transition = null } = change
    const targets = STREAM_SURFACES.filter((surface) => change.shown[surface] !== undefined)
    const next: CurrentScene = {
      revision,
      stages: { ...scene.stages, ...change.stages },
      empty: new Set([...[...scene.empty].filter((surface) => !targets.includes(surface)), ...(change.empty ?? [])]),
      shown: { ...scene.shown, ...change.shown },
    }
    let isCommitted = false

    const commitState = (): void => {
      assertCurrent()
      if (isCommitted) throw new Error('STREAM_SCENE_DOUBLE_COMMIT')
      if (store)
        project.updateActive(({ workspace }) => {
          workspace.streamScene = withStreamStages(workspace.streamScene, next.stages)
        })
      scene = next
      isCommitted = true
    }
    const recordOf = (surface: StreamSurface): StreamStageRecord => ({
      mode: next.stages[surface].mode,
      mixId: next.stages[surface].mixId ?? null,
      materialId: materialOn(next, surface),
      presentation: next.shown[surface],
      revision,
      transition,
    })

    assertCurrent()
    let failure: { readonly error: unknown } | undefined
    try {
      const views = { revision, targets, preview: recordOf('stream-preview'), live: recordOf('stream-program') }
      if (commitViews) await commitViews(views, commitState)
      else commitState()
      if (!isCommitted) throw new Error('STREAM_SCENE_COMMIT_MISSING')
    } catch (error) {
      if (!isCommitted) throw error
      // The new scene stands, and its sources have to stay, whatever became of its first picture.
      failure = { error }
    }
    resources.commit(generation, targets)
    const published = eventOf(targets, event)
    events.publish(published)
    if (failure) throw failure.error
    return deepCopy(published)
  }

  function eventOf(targets: readonly StreamSurface[], fields: StagesEventFields | undefined): StreamStagesEvent {
    const { 'stream-preview': preview, 'stream-program': live } = scene.shown
    const hasLive = targets.includes('stream-program')
    return {
      type: hasLive ? 'stream.scene.live.committed.v1' : 'stream.scene.preview.changed.v1',
      surfaces: targets,
      scene: snapshot(),
      ...fields,
      ...(targets.includes('stream-preview') && { previewPresentation: preview, presentation: preview }),
      ...(hasLive && { livePresentation: live }),
    }
  }

  async function dispose(): Promise<void> {
    disposed = true
    resources.discardStaged()
    await turns.whenEmpty()
    try {
      await resources.dispose()
    } finally {
      events.dispose()
    }
  }

  return Object.freeze({
    scene: () => scene,
    snapshot,
    isOpening,
    preempt,
    command,
    insist,
    resources,
    publish: events.publish,
    subscribe: events.subscribe,
    dispose,
  })
}

export type StreamSceneChanges = ReturnType<typeof createStreamSceneChanges>
