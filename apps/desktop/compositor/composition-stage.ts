import { ownField } from '#contracts/core/shape.ts'
import type { CompositorSourceRequest } from '#contracts/composition/compositor-protocol.ts'
import { externalCompositionLayers, getCompositionLayer } from '../renderer/scene/composition-visual.ts'
import type { PdfPageTransitionAdapter } from '../renderer/scene/pdf-page-transition-adapter.ts'
import { renderPresentation } from '../renderer/scene/render-presentation.ts'
import { sceneFrameHooks } from '../renderer/scene/scene-frame.ts'
import type { StagePresentation } from '../renderer/scene/stage-presentation.ts'
import { unloadVideo } from '../renderer/scene/stage-video.ts'
import { withoutPageTurn } from '../renderer/scene/without-page-turn.ts'

export interface CompositionStageOptions {
  readonly document: Document
  readonly token: string
  readonly materialId: string | null
  readonly presentation: StagePresentation | null
  readonly transitionAdapter: PdfPageTransitionAdapter
  readonly onError: (error: unknown) => void
}

/** One picture of the compositor page, drawn into an element of its own. */
export function createCompositionStage({
  document,
  token,
  materialId,
  presentation,
  transitionAdapter,
  onError,
}: CompositionStageOptions) {
  const frame = document.createElement('div')
  frame.className = 'scene-frame composition-stage'
  // A transparent page is painted only where something stands.
  if (presentation) frame.dataset['paintedPiece'] = '0'
  // Drawing raises it by one: then it is the token, and pictures from outside find their stage by it.
  frame.dataset['visualGeneration'] = String(Number(token) - 1)

  /** A film that the show queue loops starts with the take, like those in a composition. */
  const isHeld = presentation?.playing === true && Boolean(ownField(presentation, 'queueVideoLoopStart'))

  /** Answers whether the stage shows its picture. */
  function draw(): Promise<boolean | undefined> {
    const shown = withoutPageTurn(isHeld ? { ...presentation, playing: false } : presentation)
    renderPresentation(document, frame, shown, {
      materialId,
      transitionAdapter,
      synchronizeClock: true,
      deferCompositionPlayback: true,
    })
    const hooks = sceneFrameHooks(frame)
    if (isHeld) hooks.startCompositionPlayback = () => void frame.querySelector('video')?.play().catch(onError)
    return Promise.resolve(hooks.frameReady)
  }

  function externalSources(): readonly CompositorSourceRequest[] {
    if (!presentation) return []
    const visualGeneration = frame.dataset['visualGeneration'] ?? ''
    const isExternal = presentation.nativeSourceId || presentation.kind === 'capture' || presentation.kind === 'pptx'
    return [
      ...(isExternal ? [{ token, materialId, presentation, visualGeneration }] : []),
      ...externalCompositionLayers(presentation).map((layer) => ({
        token,
        layerId: layer.id,
        materialId: layer.materialId,
        presentation: layer.presentation,
        visualGeneration: getCompositionLayer(frame, layer.id)?.dataset['visualGeneration'] ?? '',
      })),
    ]
  }

  return {
    token,
    materialId,
    presentation,
    frame,
    draw,
    externalSources,
    isReady: false,
    /** What the page says below its pictures while this one is on top: new overlays change it. */
    frameToken: token,
    show: (visible: boolean) => void frame.classList.toggle('shown', visible),
    startPlayback: () => sceneFrameHooks(frame).startCompositionPlayback?.(),
    close(): void {
      sceneFrameHooks(frame).cancelPendingPresentation?.()
      frame.dataset['visualGeneration'] = 'cancelled'
      transitionAdapter.cancel(frame)
      for (const video of frame.querySelectorAll('video')) unloadVideo(video)
      frame.remove()
    },
  }
}

export type CompositionStage = ReturnType<typeof createCompositionStage>
