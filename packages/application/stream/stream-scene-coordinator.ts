import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { StreamStageMode } from '#contracts/project/project-document.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import type { StreamSceneEvent, StreamStagesEvent } from '#contracts/scene/stream-scene-event.ts'
import type { StreamSceneOutput, StreamSceneState } from '#contracts/stream/stream-scene-state.ts'
import type { StreamSurface } from '#contracts/stream/stream-views.ts'
import { streamStage, STREAM_SURFACES, type StreamStage } from '#domain/stream/stream-stages.ts'
import { createChosenJustNow } from '../scene/chosen-just-now.ts'
import {
  createStreamSceneChanges,
  materialOn,
  superseded,
  type StreamSceneChange,
  type StreamSceneChangesOptions,
} from './stream-scene-changes.ts'
import { createStreamSceneRestoration } from './stream-scene-restore.ts'
import { createStreamStageSources, type ProgramPicture, type StreamPictureSources } from './stream-stage-sources.ts'
import { createStreamTake } from './stream-take.ts'

export interface StreamSceneCoordinatorOptions extends StreamSceneChangesOptions, StreamPictureSources {}

/** What the operator wants on Preview. */
export interface StreamStageWish {
  readonly mode?: StreamStageMode
  readonly materialId?: string | null
  readonly mixId?: string | null
}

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

/**
 * The stream has a Preview and a Live stage of its own. Each mirrors the main program, shows the program of a physical
 * output, or shows a material. Picture, sound, project and state change in one moment.
 */
export function createStreamSceneCoordinator(options: StreamSceneCoordinatorOptions) {
  const { sourceResolver, surfaceManager, projectCoordinator: project } = options
  if (typeof sourceResolver?.resolve !== 'function') throw new TypeError('STREAM_SCENE_SOURCE_RESOLVER_REQUIRED')
  if (typeof surfaceManager?.prepare !== 'function') throw new TypeError('STREAM_SCENE_SURFACE_REQUIRED')
  if (typeof project?.updateActive !== 'function') throw new TypeError('STREAM_SCENE_PROJECT_COORDINATOR_REQUIRED')

  const changes = createStreamSceneChanges(options)
  const { scene, snapshot, command, insist, resources } = changes
  const sources = createStreamStageSources({ ...options, resources })
  const canRestore = (materialId: string) => sourceResolver.canRestore?.(materialId) ?? true
  const justNow = createChosenJustNow()
  const take = createStreamTake({ changes, sources, project, chosenJustNow: justNow.arrival })
  const restoration = createStreamSceneRestoration({ changes, sources, project, canRestore })

  /** What was chosen for Preview last, until it is there or can't come. */
  let coming: StreamStage | undefined
  const choices = createLastWord()
  const returns = createLastWord()
  let disposing: Promise<void> | undefined

  async function assignPreview({ mode = 'custom', materialId, mixId }: StreamStageWish): Promise<StreamStagesEvent> {
    const assertLast = choices()
    const session = project.sessionToken()
    const next = streamStage(mode, materialId, mixId, 'custom')
    const assign = () =>
      command(async (own) => {
        assertLast()
        const { presentation } = await sources.prepare(own, next, { stage: 'stream-preview' })
        return own.commit({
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
    const comesAnew = () => preparation !== undefined && materialOn(scene(), 'stream-preview') === next.materialId
    coming = next
    try {
      return await justNow.choose(preparation ? assignPrepared(preparation) : assign(), { comesAnew })
    } finally {
      if (coming === next) coming = undefined
    }
  }

  async function returnToMirror(): Promise<StreamStagesEvent> {
    const assertLast = returns()
    const back = command((own) => {
      assertLast()
      return own.commit({
        stages: { 'stream-program': MIRROR },
        shown: { 'stream-program': sources.mainProgram().presentation },
      })
    })
    // A take that still waits for its card must not undo this later.
    return justNow.choose(back, { isAutomatic: true })
  }

  const without = (materialIds: readonly string[]) => async (own: StreamSceneChange) => {
    const { stages } = scene()
    const cleared = STREAM_SURFACES.filter((surface) => materialIds.includes(stages[surface].materialId ?? ''))
    if (cleared.length === 0) return snapshot()
    return own.commit({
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
      if (materialOn(scene(), stage) !== materialId) return snapshot()
      const { presentation } = await sources.prepare(own, scene().stages[stage], { stage })
      return own.commit({
        shown: { [stage]: presentation },
        event: { type: 'stream.scene.surface.refreshed.v1' },
        store: false,
        transition,
      })
    })
  }

  function updateProgramMirror(program: ProgramPicture): StreamSceneState {
    if (disposing || !sources.followMainProgram(program)) return snapshot()
    if (STREAM_SURFACES.some((surface) => scene().stages[surface].mode === 'mirror'))
      changes.publish({ type: 'stream.scene.mirror.updated.v1', scene: snapshot(), programMirror: sources.mainProgram() })
    return snapshot()
  }

  function outputSnapshot(): StreamSceneOutput {
    const { revision, stages, shown } = scene()
    const mainProgram = sources.mainProgram()
    const shownOn = (surface: StreamSurface) => (stages[surface].mode === 'mirror' ? mainProgram.presentation : shown[surface])
    return deepCopy({
      revision,
      programRevision: mainProgram.revision,
      previewMode: stages['stream-preview'].mode,
      liveMode: stages['stream-program'].mode,
      previewPresentation: shownOn('stream-preview'),
      livePresentation: shownOn('stream-program'),
    })
  }

  /** What a page has to hear that missed everything so far. */
  function currentEvents(): readonly StreamSceneEvent[] {
    const { 'stream-preview': previewPresentation, 'stream-program': livePresentation } = scene().shown
    return [
      {
        type: 'stream.scene.restored.v1',
        surfaces: STREAM_SURFACES,
        scene: snapshot(),
        previewPresentation,
        livePresentation,
      },
    ]
  }

  function dispose(): Promise<void> {
    justNow.forgetAll()
    sources.dispose()
    return changes.dispose()
  }

  return Object.freeze({
    assignPreview,
    /** The material that takes Preview as soon as it is ready. */
    comingToPreview: () => coming?.materialId ?? undefined,
    take,
    returnToMirror,
    ...restoration,
    removeMaterials,
    forgetMaterials,
    refreshSurface,
    async refreshMaterial(materialId: string): Promise<StreamSceneState> {
      for (const surface of STREAM_SURFACES) await refreshSurface(materialId, surface)
      return snapshot()
    },
    /** Tells what the main program shows now. The pictures themselves follow it anyway. */
    updateProgramMirror,
    snapshot,
    outputSnapshot,
    currentEvents,
    subscribe: changes.subscribe,
    /** Leases of sources: prepared, shown, being released, not released. */
    diagnostics: resources.diagnostics,
    dispose: () => (disposing ??= dispose()),
  })
}

export type StreamSceneCoordinator = ReturnType<typeof createStreamSceneCoordinator>
