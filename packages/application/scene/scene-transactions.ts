import { errorCode } from '#contracts/core/coded-error.ts'
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import type { QueueVideoLoop } from '#contracts/scene/scene-command.ts'
import { CUT, SCENE_SUPERSEDED, type SceneEvent, type SceneSnapshot, type SceneTransition } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation, SceneSource } from '#contracts/scene/scene-source.ts'
import type { PreviewCommit, ProgramCommit } from '#ports/scene/scene-commits.ts'
import type { PreviewSurfacePort, SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { createPreparedSceneResources } from './prepared-scene-resources.ts'
import { describeSceneFailure, sceneError } from './scene-failure.ts'
import type { SceneProject } from './scene-project.ts'
import { createStagePreparation, type PreparedFor, type PreparedStage, type StageRequest } from './stage-preparation.ts'

export interface SceneTransactionsOptions {
  readonly sourceResolver: SceneSourceResolver
  readonly previewSurface: PreviewSurfacePort
  readonly projectCoordinator: SceneProject
  /** Shows a changed Program. Without it only the state changes. */
  readonly programCommit?: ProgramCommit | undefined
  /** The same for changes that leave Program alone. */
  readonly previewCommit?: PreviewCommit | undefined
  /** Limit of each source and of each surface. */
  readonly sourceTimeoutMs?: number
  /** Lets whoever prepares a picture for this direction give up as well. */
  readonly cancelPreparation?: (error: unknown) => void
}

type ShownPresentations = Readonly<Record<DirectionStage, ScenePresentation | null>>
type StageMaterials = Readonly<Partial<Record<DirectionStage, string>>>

/** What a direction's surfaces show. */
export interface SceneState {
  readonly scene: SceneSnapshot
  readonly shown: ShownPresentations
  /** What surfaces were left empty for: it comes back to them unless somebody changes them first. The project names it. */
  readonly unavailable: StageMaterials
}

export const unavailableMaterialIds = (unavailable: StageMaterials): readonly string[] => [
  ...new Set(Object.values(unavailable).filter((id) => id !== undefined)),
]

/** A prepared change of the scene. What it does not name stays. */
export interface SceneChange<Event extends SceneEvent> {
  readonly scene?: Partial<Omit<SceneSnapshot, 'revision'>>
  readonly shown: Partial<ShownPresentations>
  readonly unavailable?: StageMaterials
  readonly transition?: SceneTransition | null | undefined
  /** The first effect: when the project refuses, nothing has changed. */
  readonly writeProject?: (document: ProjectDocument) => void
  readonly event: (state: SceneState) => Event
  readonly isTake?: boolean
}

interface ChangeOptions {
  readonly signal?: AbortSignal
  /** Of a change that runs again after a command has ended it: how long it may keep the next one waiting. */
  readonly patience?: { ms: number }
}

interface RunningChange {
  readonly isLasting: boolean
  /** Its picture is ready, and comes as soon as the transition before it has ended. */
  awaitsTurn: boolean
  /** Ends what it still waits for. */
  readonly end: () => void
  /** Somebody waits for it to be over. */
  readonly hurry: () => void
}
const NOTHING_RUNNING: RunningChange = Object.freeze({ isLasting: false, awaitsTurn: false, end() {}, hurry() {} })

interface OwnChange {
  readonly generation: number
  readonly isLasting: boolean
  /** Aborted by a newer command. What is ready by then still comes. */
  readonly ended: AbortSignal
  /** Aborted by whoever asked for the change. Then nothing comes any more. */
  readonly signal: AbortSignal | undefined
}

export interface SceneTransaction {
  /** The scene before the change. */
  readonly before: SceneState
  readonly revision: number
  /** Makes a material ready for a surface. */
  prepare(request: StageRequest): Promise<PreparedStage>
  /** The same for a source that is there already. */
  show(source: SceneSource, stage: DirectionStage): Promise<ScenePresentation>
  /** To be asked after waits that nothing else guards. */
  assertCurrent(): void
  /** Switches picture, sound, project and scene together, and answers the event that tells of it. */
  commit<Event extends SceneEvent>(change: SceneChange<Event>): Promise<Event>
}

/** Most changes take less. One that was ended gets twice the time: it has to come about at last. */
const FIRST_PATIENCE_MS = 500
const LONGEST_PATIENCE_MS = 8000

export const superseded = () => sceneError(SCENE_SUPERSEDED, 'Оператор выбрал другую команду.')

const NOTHING_SHOWN: ShownPresentations = Object.freeze({ preview: null, program: null })
const EMPTY_SCENE = Object.freeze({ revision: 0, previewMaterialId: null, programMaterialId: null })

/**
 * The one place in which a direction's scene changes: one change at a time, prepared while the old picture stays, and
 * committed in a single synchronous step. A change that fails, comes late or belongs to a closed project leaves no trace.
 */
export function createSceneTransactions({
  sourceResolver,
  previewSurface,
  projectCoordinator: project,
  programCommit,
  previewCommit,
  sourceTimeoutMs = 20_000,
  cancelPreparation = () => {},
}: SceneTransactionsOptions) {
  if (typeof project?.updateActive !== 'function') throw new TypeError('Нужен ProjectStateCoordinator.')

  let state: SceneState = { scene: EMPTY_SCENE, shown: NOTHING_SHOWN, unavailable: {} }
  /** The project that the state belongs to, the one that the newest change was made for, and the one restored last. */
  let stateSession: unknown
  let changedSession: unknown
  let restoredSession: unknown
  /** Names the change that may still commit. */
  let newest = 0
  let running: RunningChange = NOTHING_RUNNING
  /** Commands whose turn has not come yet. */
  let waitingCommands = 0
  let disposed = false
  const changes = createSerialQueue()
  const events = createPublisher<SceneEvent>()
  const resources = createPreparedSceneResources<DirectionStage>({
    onError: (error) => console.error('[LYR2 SCENE SOURCE RELEASE FAILED]', error),
  })
  const stages = createStagePreparation({ sourceResolver, previewSurface, resources, timeoutMs: sourceTimeoutMs })

  function assertOpen(): void {
    if (disposed) throw sceneError('SCENE_DISPOSED', 'Работа со сценой завершена.')
  }

  function assertSession(session: unknown): void {
    assertOpen()
    if (session !== project.sessionToken())
      throw sceneError('SCENE_PROJECT_REPLACED', 'Проект изменился во время подготовки сцены.')
  }

  /** A newer command of the operator ends what still waits for a source or a picture. */
  function preempt({ sparesLasting = false } = {}): void {
    assertOpen()
    if (!sparesLasting || !(running.isLasting || running.awaitsTurn)) running.end()
  }

  async function awaitTurn(before: Promise<unknown>): Promise<void> {
    running.awaitsTurn = true
    await before
    running.awaitsTurn = false
  }

  /** Whether a project is being opened whose scene nobody has begun to bring back. */
  const isOpening = () => ![stateSession, restoredSession].includes(project.sessionToken())

  /** The sources of another project are there: nobody waits for what the last one still prepares. */
  function beginRestoration(): void {
    restoredSession = project.sessionToken()
    if (changedSession !== restoredSession) preempt()
  }

  async function run<Result>(task: () => Promise<Result> | Result, isCommand = false): Promise<Result> {
    assertOpen()
    const session = project.sessionToken()
    if (isCommand) waitingCommands += 1
    return changes.run(() => {
      if (isCommand) waitingCommands -= 1
      assertSession(session)
      return task()
    })
  }

  /** Runs one change when its turn comes. If it fails, everything it prepared is released. */
  function change<Result>(
    staleMessage: string,
    work: (transaction: SceneTransaction) => Promise<Result>,
    { signal, patience }: ChangeOptions = {},
  ): Promise<Result> {
    const isLasting = patience !== undefined
    if (!isLasting) running.hurry()
    return run(async () => {
      if (isLasting && waitingCommands > 0) throw superseded()
      signal?.throwIfAborted()
      newest += 1
      const generation = newest
      changedSession = project.sessionToken()
      resources.begin(generation)
      const ending = new AbortController()
      let impatience: ReturnType<typeof setTimeout> | undefined
      const end = () => {
        const error = superseded()
        ending.abort(error)
        cancelPreparation(error)
      }
      const hurry = () => {
        if (!patience) return
        impatience ??= setTimeout(() => {
          patience.ms = Math.min(2 * patience.ms, LONGEST_PATIENCE_MS)
          end()
        }, patience.ms)
      }
      running = { isLasting, awaitsTurn: false, end, hurry }
      try {
        return await work(createTransaction({ generation, isLasting, ended: ending.signal, signal }, staleMessage))
      } catch (error) {
        await discard(generation, error)
        throw error
      } finally {
        clearTimeout(impatience)
        running = NOTHING_RUNNING
      }
    }, !isLasting)
  }

  /** The same for a change that no newer command makes pointless: it steps aside for them and runs again. */
  async function insist<Result>(
    staleMessage: string,
    work: (transaction: SceneTransaction) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    const session = project.sessionToken()
    const patience = { ms: FIRST_PATIENCE_MS }
    for (;;) {
      try {
        return await change(staleMessage, work, { patience, ...(signal && { signal }) })
      } catch (error) {
        if (errorCode(error) !== SCENE_SUPERSEDED) throw error
        assertSession(session)
      }
    }
  }

  async function discard(generation: number, error: unknown): Promise<void> {
    // Whoever gave up on the change must not commit it afterwards.
    if (newest === generation) newest += 1
    const released = resources.discard(generation)
    // The command that superseded this one is waiting for its turn.
    if (errorCode(error) !== SCENE_SUPERSEDED) await released
  }

  /** Between the opening of a project and its restoration the surfaces still show the one before it. */
  function current(): SceneState {
    if (stateSession === project.sessionToken()) return state
    const { previewMaterialId: preview, programMaterialId: program } = project.snapshot()?.workspace.scene ?? EMPTY_SCENE
    return {
      scene: { ...EMPTY_SCENE, revision: state.scene.revision },
      shown: NOTHING_SHOWN,
      // What is still to come is as good as away.
      unavailable: { ...(preview !== null && { preview }), ...(program !== null && { program }) },
    }
  }

  function createTransaction({ generation, isLasting, ended, signal }: OwnChange, staleMessage: string): SceneTransaction {
    const session = project.sessionToken()
    const before = current()
    const revision = before.scene.revision + 1
    const own: PreparedFor = { generation, revision, signal: signal ? AbortSignal.any([signal, ended]) : ended }

    function assertCurrent(message = staleMessage): void {
      signal?.throwIfAborted()
      assertSession(session)
      if (generation !== newest) throw sceneError('SCENE_CANDIDATE_STALE', message)
    }

    /** A refresh of Program keeps the loop that a running queue step gave it. */
    function runningLoop({ materialId, stage, from = stage }: StageRequest): QueueVideoLoop | undefined {
      const staysOnProgram = stage === 'program' && from === 'program' && materialId === before.scene.programMaterialId
      return staysOnProgram ? (before.shown.program?.queueVideoLoop ?? undefined) : undefined
    }

    const prepare = ({ queueVideoLoop, ...request }: StageRequest): Promise<PreparedStage> =>
      stages.prepare({ ...request, queueVideoLoop: queueVideoLoop === undefined ? runningLoop(request) : queueVideoLoop }, own)

    /** Everything here happens in one step: nobody ever sees half a change. */
    function apply<Event extends SceneEvent>(changed: SceneChange<Event>): Event {
      const touched = DIRECTION_STAGES.filter((stage) => changed.shown[stage] !== undefined)
      if (changed.writeProject) project.updateActive(changed.writeProject)
      resources.commit(generation, touched)
      newest += 1
      stateSession = session
      state = {
        scene: Object.freeze({ ...before.scene, ...changed.scene, revision }),
        shown: { ...before.shown, ...changed.shown },
        unavailable:
          changed.unavailable ??
          Object.fromEntries(Object.entries(before.unavailable).filter(([stage]) => !touched.includes(stage as DirectionStage))),
      }
      // Whoever draws an empty surface anew has to say again what it waits for.
      const event = { ...changed.event(state), stages: touched, awaited: state.unavailable }
      events.publish(event)
      return structuredClone(event)
    }

    async function commit<Event extends SceneEvent>(changed: SceneChange<Event>): Promise<Event> {
      const { shown: presentationChanges, isTake = false } = changed
      const request = { revision, presentationChanges }
      const commitState = (): Event => {
        assertCurrent('Подготовленный кадр устарел.')
        try {
          return apply(changed)
        } catch (error) {
          if (isTake) publishFailure(error, 'SCENE_TAKE_COMMIT_FAILED')
          throw error
        }
      }
      const { program: presentation } = presentationChanges
      if (presentation === undefined)
        return previewCommit && presentationChanges.preview !== undefined ? previewCommit(request, commitState) : commitState()
      if (!programCommit && isTake) return commitState()

      const { programMaterialId: materialId } = { ...before.scene, ...changed.scene }
      const { transition } = changed
      try {
        if (!programCommit) return commitState()
        const shown = { materialId, presentation, transition: transition ?? CUT, signal: ended, awaitTurn }
        return await programCommit({ ...request, ...shown }, commitState)
      } catch (error) {
        await discard(generation, error)
        if (!isLasting || errorCode(error) !== SCENE_SUPERSEDED) publishFailure(error, 'SCENE_PROGRAM_COMMIT_FAILED')
        throw error
      }
    }

    return {
      before,
      revision,
      prepare,
      show: (source, stage) => stages.show(source, stage, own),
      assertCurrent: () => assertCurrent(),
      commit,
    }
  }

  function publishFailure(error: unknown, defaultCode: string): void {
    events.publish({ type: 'scene.take.failed.v1', error: describeSceneFailure(error, defaultCode) })
  }

  function close(): void {
    if (disposed) return
    disposed = true
    stages.dispose(sceneError('SCENE_DISPOSED', 'Работа со сценой завершена.'))
    newest += 1
    resources.discardStaged()
  }

  async function dispose(): Promise<void> {
    close()
    await changes.whenIdle()
    try {
      await resources.dispose()
    } finally {
      events.dispose()
    }
  }

  return Object.freeze({
    state: () => state,
    /** The same, if it is of the open project. */
    current,
    sessionToken: () => project.sessionToken(),
    isOpening,
    projectScene: () => project.snapshot()?.workspace.scene ?? null,
    assertSession,
    preempt,
    beginRestoration,
    run: <Result>(task: () => Promise<Result> | Result) => run(task),
    change,
    insist,
    resolve: stages.resolve,
    whenPrepared: (materialId: string) => sourceResolver.whenPrepared?.(materialId),
    /** For a source that no change took over. */
    release: resources.release,
    publish: events.publish,
    subscribe: events.subscribe,
    close,
    dispose,
    diagnostics: resources.diagnostics,
  })
}

export type SceneTransactions = ReturnType<typeof createSceneTransactions>
