import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import type { PreparedProgram, ProgramCompositor, StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import { CUT } from '#contracts/scene/scene-event.ts'
import type { StreamStageRecord } from '#contracts/stream/stream-views.ts'
import { visibleOverlays } from '#domain/overlay/overlay-layers.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import { takeAtOnce } from '../compositor/take-at-once.ts'
import { finalProgramReference } from './final-program-reference.ts'
import type { ViewedPicture } from './viewer-route.ts'

/** What draws a stage: a hidden page, or a program like those of the directions, which looks after its pages itself. */
export type StageCompositor = ProgramCompositor &
  Pick<PageCompositor, 'attach' | 'attachNative' | 'resumeConsumers'> &
  Partial<Pick<PageCompositor, 'lost'>> & { setFrameRate(framesPerSecond: number): number }

export interface ShownView {
  readonly record: StreamStageRecord
  /** How its frames name what they show. */
  readonly name: ViewedPicture['name']
}

/** Draws what a stage of the stream shows. */
export function createStagePage(compositor: StageCompositor, getOverlays: () => OverlayState | undefined) {
  function prepare({ record, name: { materialId, sceneRevision } }: ShownView): Promise<PreparedProgram> {
    const { mode, presentation } = record
    return compositor.prepare({
      materialId,
      presentation: mode === 'mirror' ? finalProgramReference() : presentation,
      metadata: { sceneRevision, streamMode: mode },
    })
  }

  async function layOverlays(): Promise<void> {
    const overlays = getOverlays()
    if (overlays) await compositor.paintOverlays(visibleOverlays(overlays), { revision: overlays.revision })
  }

  return {
    compositor,
    /** Old is also a program that went on while nobody looked: it is drawn anew before it is seen. */
    picture: 'old' as 'old' | 'ready' | 'seen',
    layOverlays,
    async draw(view: ShownView): Promise<void> {
      await takeAtOnce(compositor, await prepare(view))
    },
    async stage(view: ShownView): Promise<StagedFrameCommit> {
      await layOverlays()
      const prepared = await prepare(view)
      try {
        return await compositor.stageCommit(prepared, { transition: view.record.transition ?? CUT })
      } catch (error) {
        await compositor.discard(prepared).catch(() => undefined)
        throw error
      }
    },
  }
}

export type StagePage = ReturnType<typeof createStagePage>
