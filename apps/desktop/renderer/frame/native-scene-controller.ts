import { ownField } from '#contracts/core/shape.ts'
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import type { SceneEvent, SceneSnapshot } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { externalCompositionLayers, getCompositionLayer } from '../scene/composition-visual.ts'
import { sceneFrameHooks } from '../scene/scene-frame.ts'

export interface NativeSceneOptions {
  readonly window: Window
  readonly surfaceOf: (stage: DirectionStage) => HTMLElement | null
  readonly sceneEvents: { subscribe(listener: (event: SceneEvent) => void): () => void }
  readonly setScene: (scene: { readonly destinations: readonly object[] }) => void
}

const USUAL_RATE = 30

/** The running decoder or slide show behind a picture. Live sources are this page's own. */
function sourceOf(presentation: MaterialPresentation): string | undefined {
  if (presentation.kind === 'capture') return undefined
  const id = presentation.nativeSourceId ?? (presentation.kind === 'pptx' ? presentation.captureId : undefined)
  return id === undefined || id === '' ? undefined : id
}

const rateOf = (presentation: MaterialPresentation) => Number(ownField(presentation, 'frameRate')) || USUAL_RATE

/** Where a stage of this page shows films and slide shows, which have to be sent there. */
export function nativeDestinations(
  id: DirectionStage,
  surface: HTMLElement,
  presentation: MaterialPresentation,
  materialId: string | null | undefined,
  slideShowRate?: number,
): readonly object[] {
  if (presentation.kind === 'composition')
    return externalCompositionLayers(presentation).flatMap((layer) => {
      const element = getCompositionLayer(surface, layer.id)
      const own = layer.presentation as MaterialPresentation
      const sourceId = sourceOf(own)
      if (!element || sourceId === undefined) return []
      const { visualGeneration } = element.dataset
      return [{ id, sourceId, materialId: layer.materialId, layerId: layer.id, visualGeneration, fps: rateOf(own) }]
    })
  const sourceId = sourceOf(presentation)
  if (sourceId === undefined) return []
  const { visualGeneration } = surface.dataset
  const fps = presentation.kind === 'pptx' ? slideShowRate : rateOf(presentation)
  return [{ id, sourceId, materialId, visualGeneration, fps }]
}

/** Tells the main process which films and slide shows this page draws itself, and where. */
export function createNativeSceneController({ window, surfaceOf, sceneEvents, setScene }: NativeSceneOptions) {
  const shown: Record<DirectionStage, MaterialPresentation | null> = { preview: null, program: null }
  let scene: SceneSnapshot | undefined
  let pending = 0
  let told = ''

  function destinationsOn(id: DirectionStage): readonly object[] {
    const surface = surfaceOf(id)
    const presentation = shown[id]
    // The program itself is there already: its films are in it.
    if (!surface || !presentation || sceneFrameHooks(surface).presentFinalComposition) return []
    const { width, height } = surface.getBoundingClientRect()
    if (presentation.kind !== 'composition' && (width < 1 || height < 1)) return []
    return nativeDestinations(id, surface, presentation, scene?.[`${id}MaterialId`])
  }

  function synchronize(): void {
    pending = 0
    // The workspace of another direction asks for its own pictures, and covers these.
    const isCovered = window.document.body.dataset['directionWorkspaceOpen'] === 'true'
    const destinations = isCovered ? [] : DIRECTION_STAGES.flatMap(destinationsOn)
    const text = JSON.stringify(destinations)
    if (text === told) return
    told = text
    setScene({ destinations })
  }

  function schedule(): void {
    if (pending === 0) pending = window.requestAnimationFrame(synchronize)
  }

  const unsubscribe = sceneEvents.subscribe((event) => {
    if (event.type === 'scene.program.committed.v1') {
      shown.preview = event.previewPresentation
      shown.program = event.programPresentation
      scene = event.scene
    } else if (event.type === 'scene.preview.changed.v1') {
      shown.preview = event.presentation
      scene = event.scene
    } else if (event.type === 'scene.surface.refreshed.v1') {
      shown[event.surface] = event.presentation
      scene = event.scene
    }
    schedule()
  })
  window.addEventListener('resize', schedule)
  window.document.addEventListener('lyr-direction-workspace-visibility', schedule)

  return Object.freeze({
    dispose(): void {
      unsubscribe()
      window.removeEventListener('resize', schedule)
      window.document.removeEventListener('lyr-direction-workspace-visibility', schedule)
      window.cancelAnimationFrame(pending)
      setScene({ destinations: [] })
    },
  })
}
