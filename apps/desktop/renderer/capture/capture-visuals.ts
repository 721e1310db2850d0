import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import { isFitMode } from '#contracts/presentation/presentation-surface.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { StreamSceneEvent } from '#contracts/scene/stream-scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { getCompositionLayer } from '../scene/composition-visual.ts'
import { SCENE_FRAME_READY, sceneFrameHooks } from '../scene/scene-frame.ts'
import type { StagePresentation } from '../scene/stage-presentation.ts'
import { shownStream, type AcquiredCapture } from './acquired-capture.ts'
import { createLiveVideoSurfacePresenter, type CapturePicture } from './live-video-surface-presenter.ts'
import { detachLiveVideo } from './wait-for-decoded-live-frame.ts'

export interface CaptureVisualsOptions {
  readonly document: Document
  readonly materials: Map<string, Material>
  readonly acquire: (material: Material) => Promise<AcquiredCapture>
  readonly releaseRetired: () => void
  /** An element shows the capture now. */
  readonly onShown: (material: Material, video: HTMLVideoElement, capture: AcquiredCapture, isProgram: boolean) => void
  readonly sceneEvents: { subscribe(listener: (event: SceneEvent) => void): () => void }
  readonly streamScene: { subscribe(listener: (event: StreamSceneEvent) => void): () => void }
  readonly report: (code: string, message: string) => void
}

/** Shows live sources wherever this page draws a scene itself: on its stages, in their compositions, in other workspaces. */
export function createCaptureVisuals({
  document,
  materials,
  acquire,
  releaseRetired,
  onShown,
  sceneEvents,
  streamScene,
  report,
}: CaptureVisualsOptions) {
  const binds: Record<DirectionStage, number> = { preview: 0, program: 0 }
  let disposed = false

  const frameOf = (stage: DirectionStage) => document.getElementById(`${stage}Frame`)

  const presenter = createLiveVideoSurfacePresenter({
    document,
    onReleaseVideo(element) {
      if (!element.closest('#programFrame')) return
      const materialId = element.dataset['captureMaterialId']
      document.dispatchEvent(new CustomEvent('lyr-program-video-release', { detail: { materialId, element } }))
    },
  })

  function pictureOf(frame: HTMLElement, { settings, source }: Material): CapturePicture {
    const fit = isFitMode(settings['fit']) ? settings['fit'] : 'contain'
    const { surfaceId } = frame.dataset
    return {
      kind: 'capture',
      settings,
      fit,
      ...(surfaceId !== undefined && { surfaceId }),
      captureKind: captureSourceOf({ source }).captureKind,
    }
  }

  async function bind(stage: DirectionStage, materialId: string | null): Promise<void> {
    const own = ++binds[stage]
    const material = materialId === null ? undefined : materials.get(materialId)
    const frame = frameOf(stage)
    if (!material || !frame) return
    const isCurrent = () => !disposed && own === binds[stage] && frame.dataset['materialId'] === materialId
    try {
      const isFinal = sceneFrameHooks(frame).presentFinalComposition !== undefined
      const capture = isFinal
        ? await acquire(material)
        : await presenter.present({
            frame,
            materialId: material.id,
            presentation: pictureOf(frame, material),
            acquire: () => acquire(material),
          })
      if (!capture || !isCurrent()) return
      const video = frame.querySelector<HTMLVideoElement>(':scope > video') ?? capture.preparedVideo
      if (video && video.readyState >= video.HAVE_CURRENT_DATA) onShown(material, video, capture, stage === 'program')
      releaseRetired()
    } catch (error) {
      if (!isCurrent()) return
      const code = errorCode(error) ?? 'CAPTURE_FIRST_FRAME_FAILED'
      const { captureId } = captureSourceOf(material)
      console.error('[LYR2 CAPTURE ACQUIRE FAILED]', ownField(error, 'name'), code, errorMessage(error), captureId)
      report(code, errorMessage(error))
    }
  }

  /**
   * Whoever changed how a material looks on a stage has changed it for all that follows. Its level and whether it is muted are its
   * card's own: of those a stage may still name what was true when it was prepared.
   */
  function remember(materialId: string | null | undefined, presentation: MaterialPresentation | null | undefined): void {
    const material = materialId ? materials.get(materialId) : undefined
    if (!material || !presentation?.settings) return
    const { volume, muted } = material.settings
    materials.set(material.id, { ...material, settings: { ...material.settings, ...presentation.settings, volume, muted } })
  }

  function show(stage: DirectionStage, materialId: string | null, presentation: MaterialPresentation | null): void {
    if (presentation?.kind !== 'capture') return
    remember(materialId, presentation)
    void bind(stage, materialId)
  }

  function follow(event: SceneEvent): void {
    switch (event.type) {
      case 'scene.preview.changed.v1':
        show('preview', event.scene.previewMaterialId, event.presentation)
        break
      case 'scene.program.committed.v1': {
        const { scene, previewPresentation, programPresentation } = event
        show('preview', scene.previewMaterialId, previewPresentation)
        show('program', scene.programMaterialId, programPresentation)
        break
      }
      case 'scene.surface.refreshed.v1':
        show(event.surface, event.materialId, event.presentation)
        break
      default:
    }
  }

  async function showLayer(root: HTMLElement, id: string, materialId: string, presentation: StagePresentation): Promise<void> {
    const layer = getCompositionLayer(root, id)
    const material = materials.get(materialId)
    if (!layer) return
    if (!material) return sceneFrameHooks(layer).completeExternalPresentation?.(false)
    const { captureKind } = captureSourceOf(material)
    await presenter.present({
      frame: layer,
      materialId,
      presentation: { ...presentation, captureKind },
      acquire: () => acquire(material),
    })
  }

  function showLayers({ target, detail }: Event & { readonly detail?: StagePresentation }): void {
    if (!(target instanceof HTMLElement)) return
    for (const { id, materialId, presentation } of compositionPresentationLeaves(detail)) {
      if (presentation.kind !== 'capture') continue
      showLayer(target, id, materialId, presentation as StagePresentation).catch((error: unknown) =>
        console.error('[LYR2 COMPOSITION CAPTURE PREVIEW FAILED]', materialId, error),
      )
    }
  }

  const listeners = new AbortController()
  document.addEventListener('lyr-composition-visual-mounted', showLayers, { signal: listeners.signal })
  document.addEventListener(SCENE_FRAME_READY, releaseRetired, { signal: listeners.signal })
  const ends = [
    // After everybody else has heard of it, the stages have their frames ready.
    sceneEvents.subscribe((event) => queueMicrotask(() => !disposed && follow(event))),
    streamScene.subscribe((event) => {
      if (event.type === 'stream.scene.mirror.updated.v1' || !event.surfaces?.includes('stream-program')) return
      remember(event.scene.liveMode === 'custom' ? event.scene.liveMaterialId : null, event.livePresentation)
    }),
  ]

  return Object.freeze({
    async presentVisual(frame: HTMLElement, materialId: string, presentation: CapturePicture): Promise<AcquiredCapture | false> {
      const material = materials.get(materialId)
      if (!material) {
        sceneFrameHooks(frame).completeExternalPresentation?.(false)
        throw new Error('Источник не найден.')
      }
      return presenter.present({ frame, materialId, presentation, acquire: () => acquire(material) })
    },
    releaseVisual(frame: HTMLElement): void {
      presenter.cancel(frame)
      const video = frame.querySelector<HTMLVideoElement>(':scope > video')
      if (video) detachLiveVideo(video)
      releaseRetired()
    },
    /** A source is back: it takes the place of its last picture on this page's own stages, also within compositions. */
    recovered(materialId: string): void {
      for (const stage of DIRECTION_STAGES) {
        const frame = frameOf(stage)
        if (frame?.dataset['materialId'] === materialId && !sceneFrameHooks(frame).presentFinalComposition)
          void bind(stage, materialId)
      }
      presenter
        .recovered(materialId)
        .catch((error: unknown) => console.error('[LYR2 CAPTURE VISUAL RECOVERY]', materialId, error))
    },
    isShown: (capture: AcquiredCapture): boolean => {
      const stream = shownStream(capture)
      return [...document.querySelectorAll('video')].some((video) => video.srcObject === stream)
    },
    /** Another project comes. */
    reset(): void {
      for (const stage of DIRECTION_STAGES) binds[stage]++
    },
    dispose(): void {
      disposed = true
      listeners.abort()
      presenter.dispose()
      for (const end of ends) end()
    },
  })
}

export type CaptureVisuals = ReturnType<typeof createCaptureVisuals>
