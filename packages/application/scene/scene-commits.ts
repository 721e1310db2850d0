import { directionSurface, MAIN_DIRECTION_ID, type DirectionId, type DirectionStage } from '#contracts/output/directions.ts'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import type { ProgramCompositor } from '#contracts/scene/program-compositor.ts'
import type { SceneActivationContext } from '#contracts/scene/scene-activation.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { visibleOverlays } from '#domain/overlay/overlay-layers.ts'
import type { PreviewCommit, ProgramCommit } from '#ports/scene/scene-commits.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'
import type { MediaSceneCommit } from './media-scene-commit.ts'

const LONGEST_OVERLAY_WAIT_MS = 500

export interface SceneCommitsOptions {
  readonly directionId: DirectionId
  readonly mediaSceneCommit: Pick<MediaSceneCommit, 'commit'>
  /** The direction's compositor; throws while there is none. */
  readonly getCompositor: () => ProgramCompositor
  readonly sessionToken: () => unknown
  /** The overlays over this direction's program, if it has any. */
  readonly getOverlays?: () => OverlayState | undefined
}

/** Brings the changes of one direction's scene onto its picture and sound. */
export function createSceneCommits({
  directionId,
  mediaSceneCommit,
  getCompositor,
  sessionToken,
  getOverlays = () => undefined,
}: SceneCommitsOptions) {
  const context: Pick<SceneActivationContext, 'directionId'> = directionId === MAIN_DIRECTION_ID ? {} : { directionId }

  /** Open as long as the transition of the last take plays. */
  let lastStage: Promise<unknown> = Promise.resolve()
  const overlayWaits = createOperationBoundary({ timeoutMs: LONGEST_OVERLAY_WAIT_MS })

  /** Media services know every surface of the studio by a name of its own. */
  const onOwnSurfaces = (changes: PresentationChanges): PresentationChanges =>
    Object.fromEntries(
      Object.entries(changes).map(([stage, shown]) => [directionSurface(directionId, stage as DirectionStage), shown]),
    )

  const previewCommit: PreviewCommit = ({ presentationChanges }, commitState) =>
    mediaSceneCommit.commit({ changes: onOwnSurfaces(presentationChanges), context, commitState })

  const programCommit: ProgramCommit = async (request, commitState) => {
    const compositor = getCompositor()
    const overlays = getOverlays()
    if (overlays) await paintOverlays(compositor, overlays, '[LYR2 FINAL OVERLAY FAILED]')
    const { presentation, materialId, transition, signal } = request
    signal.throwIfAborted()
    const metadata = { sceneRevision: request.revision, projectSession: sessionToken() ?? null, ...context }
    const prepared = await compositor.prepare({ presentation, materialId, metadata })
    await request.awaitTurn(lastStage)
    const frame = await compositor.stageCommit(prepared, { transition })
    lastStage = frame.done
    const changes = onOwnSurfaces(request.presentationChanges)
    const result = await mediaSceneCommit.commit({ frames: [frame], changes, context, commitState })
    await paintLateOverlays(compositor)
    return result
  }

  /** A take never fails for an overlay, and doesn't wait for one that takes its time. */
  async function paintOverlays(compositor: ProgramCompositor, overlays: OverlayState, complaint: string): Promise<void> {
    const paint = () => compositor.paintOverlays(visibleOverlays(overlays), { revision: overlays.revision })
    try {
      await overlayWaits.run(paint, { code: 'OVERLAY_PAINT_LATE', message: 'Оверлеи ещё рисуются.' })
    } catch (error) {
      console.error(complaint, error)
    }
  }

  /** While a frame is staged the compositor holds overlays back: what was shown or hidden meanwhile follows now. */
  async function paintLateOverlays(compositor: ProgramCompositor): Promise<void> {
    const overlays = getOverlays()
    if (!overlays || overlays.revision === compositor.diagnostics().overlayRevision) return
    await paintOverlays(compositor, overlays, '[LYR2 FINAL OVERLAY AFTER COMMIT FAILED]')
  }

  return Object.freeze({ previewCommit, programCommit })
}
