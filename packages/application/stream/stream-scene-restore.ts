import type { StreamScene } from '#contracts/project/project-document.ts'
import type { UnavailableStreamSource } from '#contracts/scene/stream-scene-event.ts'
import type { StreamSceneState } from '#contracts/stream/stream-scene-state.ts'
import { streamStagesOf, STREAM_SURFACES } from '#domain/stream/stream-stages.ts'
import type { SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import type { SceneProject } from '../scene/scene-project.ts'
import { whileLate } from '../scene/while-late.ts'
import type { StreamSceneChange, StreamSceneChanges } from './stream-scene-changes.ts'
import { isUnavailable, type StreamStageSources } from './stream-stage-sources.ts'

export interface StreamSceneRestorationOptions {
  readonly changes: StreamSceneChanges
  readonly sources: StreamStageSources
  readonly project: SceneProject
  readonly canRestore: NonNullable<SceneSourceResolver['canRestore']>
}

export interface RestoreStreamSceneOptions {
  readonly signal?: AbortSignal
  /** The project no longer names this scene and is to name it again. */
  readonly store?: boolean
}

/** Shows stored scenes of the stream. What can't be shown now leaves its stage empty, and the project remembers it. */
export function createStreamSceneRestoration({ changes, sources, project, canRestore }: StreamSceneRestorationOptions) {
  /** The project whose stages were restored last, whatever came of it. */
  let restoredSession: unknown

  async function show(own: StreamSceneChange, document: Partial<StreamScene>, store: boolean): Promise<StreamSceneState> {
    restoredSession = project.sessionToken()
    const next = streamStagesOf(document)
    const unavailableSources: UnavailableStreamSource[] = []
    const prepared = await Promise.all(
      STREAM_SURFACES.map(async (stage) => {
        const { materialId } = next[stage]
        // What can't come back by itself isn't even tried.
        if (materialId !== null && !canRestore(materialId)) return [stage, null] as const
        const made = await sources.prepare(own, next[stage], { stage, tolerant: true })
        if (isUnavailable(made))
          unavailableSources.push({ surface: stage, materialId: made.unavailableMaterialId, error: made.sourceError })
        return [stage, made.presentation] as const
      }),
    )
    await own.commit({
      stages: next,
      shown: Object.fromEntries(prepared),
      empty: prepared.flatMap(([stage, presentation]) => (next[stage].materialId !== null && !presentation ? [stage] : [])),
      event: { type: 'stream.scene.restored.v1', ...(unavailableSources.length > 0 && { unavailableSources }) },
      store,
    })
    return changes.snapshot()
  }

  return Object.freeze({
    async restore(
      document: Partial<StreamScene> = {},
      { signal, store = false }: RestoreStreamSceneOptions = {},
    ): Promise<StreamSceneState> {
      return changes.command((own) => show(own, document, store), signal)
    },

    /** Brings back the stages of the project that has just been opened, as they are when its sources are there. */
    async restoreProject({ signal }: { readonly signal?: AbortSignal } = {}): Promise<StreamSceneState> {
      if (changes.isOpening()) changes.preempt()
      const showOwn = (own: StreamSceneChange) => show(own, project.snapshot()?.workspace.streamScene ?? {}, false)
      return whileLate(() => changes.insist(showOwn, signal))
    },

    /** Brings a material back to the stages that were left empty for it. */
    async recoverSource(materialId: string): Promise<StreamSceneState> {
      if (changes.isOpening()) return changes.snapshot()
      return changes.insist(async (own) => {
        const { stages, empty } = changes.scene()
        // Stages without a material of their own wait only when their whole project could not be shown.
        const awaited = restoredSession === project.sessionToken() ? [materialId, null] : [materialId]
        const waiting = [...empty].filter((surface) => awaited.includes(stages[surface].materialId))
        if (waiting.length === 0) return changes.snapshot()
        const prepared = await Promise.all(
          waiting.map(async (stage) => [stage, (await sources.prepare(own, stages[stage], { stage })).presentation] as const),
        )
        await own.commit({ shown: Object.fromEntries(prepared), store: false })
        return changes.snapshot()
      })
    },
  })
}
