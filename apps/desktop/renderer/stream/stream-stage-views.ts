import { codedError } from '#contracts/core/coded-error.ts'
import type { StreamSceneState } from '#contracts/stream/stream-scene-state.ts'
import { streamFrameMaterialId } from '#contracts/stream/stream-frame-material-id.ts'
import { createFinalFrameConsumer, type FinalFrameConsumer } from '../frame/final-frame-consumer.ts'
import { replaceSceneContent, type FinalComposition } from '../scene/scene-frame.ts'
import {
  STAGE_ROLES,
  STREAM_SURFACES,
  type EventSource,
  type StageRole,
  type StageSceneEvent,
} from './stream-catalog-read-model.ts'

export interface StreamStageViewsOptions {
  readonly window: Window
  /** Each shows one stage and nothing else. */
  readonly frames: Readonly<Record<StageRole, HTMLElement>>
  readonly bridge: {
    readonly finalComposition: { readonly enabled: boolean }
    readonly streamViews: { connect(): Promise<unknown>; disconnect(): Promise<unknown> }
    readonly streamScene: EventSource<StageSceneEvent>
  }
  readonly onError: (error: unknown) => void
}

type ShownStages = Readonly<Record<StageRole, FinalComposition | null>>

const stageFrame = (scene: StreamSceneState, role: StageRole): FinalComposition => ({
  revision: scene.revision,
  materialId: streamFrameMaterialId({
    mode: scene[`${role}Mode`],
    materialId: scene[`${role}MaterialId`],
    mixId: scene[`${role}MixId`] ?? null,
  }),
})

/** The stream's own pictures in the page, as long as somebody looks at them. */
export function createStreamStageViews({ window, frames, bridge, onError }: StreamStageViewsOptions) {
  const { finalComposition, streamViews, streamScene } = bridge
  let views: Readonly<Record<StageRole, FinalFrameConsumer>> | undefined
  let latest: Readonly<Record<StageRole, number>> = { preview: -1, live: -1 }
  let opening: Promise<void> | undefined
  let unsubscribe = () => {}
  let generation = 0
  let disposed = false

  /** A stage never goes back to an earlier scene. */
  function present(role: StageRole, shown: FinalComposition | null): void {
    if (!views || !shown || shown.revision < latest[role]) return
    latest = { ...latest, [role]: shown.revision }
    void views[role].present(shown)
  }

  function follow({ scene, surfaces = [] }: StageSceneEvent): void {
    if (!scene) return
    for (const role of STAGE_ROLES) if (surfaces.includes(STREAM_SURFACES[role])) present(role, stageFrame(scene, role))
  }

  function clear(): void {
    unsubscribe()
    unsubscribe = () => {}
    for (const role of STAGE_ROLES) {
      views?.[role].dispose()
      // Whoever looks again must not find a picture from before.
      replaceSceneContent(frames[role])
    }
    views = undefined
    opening = undefined
    latest = { preview: -1, live: -1 }
  }

  const consumer = (role: StageRole) =>
    createFinalFrameConsumer({ window, frame: frames[role], consumerView: STREAM_SURFACES[role], onError })

  async function connect(own: number): Promise<void> {
    try {
      const shown = (await streamViews.connect()) as ShownStages
      if (own === generation) for (const role of STAGE_ROLES) present(role, shown[role])
    } catch (error) {
      if (own === generation) {
        clear()
        await streamViews.disconnect().catch(onError)
      }
      throw error
    }
  }

  async function open(): Promise<void> {
    if (disposed) throw new Error('STREAM_STAGE_VIEWS_DISPOSED')
    if (!finalComposition.enabled)
      throw codedError('FINAL_COMPOSITION_UNAVAILABLE', 'Вывод трансляции на этой системе пока недоступен.')
    if (!opening) {
      views = { preview: consumer('preview'), live: consumer('live') }
      unsubscribe = streamScene.subscribe(follow)
      opening = connect((generation += 1))
    }
    await opening
  }

  async function close(): Promise<void> {
    if (!opening) return
    generation += 1
    clear()
    await streamViews.disconnect()
  }

  return Object.freeze({
    open,
    close,
    diagnostics: () => ({ opened: views !== undefined, disposed, latestRevision: latest }),
    async dispose(): Promise<void> {
      disposed = true
      await close()
    },
  })
}

export type StreamStageViews = ReturnType<typeof createStreamStageViews>
