import type { MaterialPresentation, ScenePresentation } from '#contracts/scene/scene-source.ts'
import { compositionPresentationLeaves } from '../composition/composition-presentation-leaves.ts'

const SOUNDING = new Set(['audio', 'capture'])

/** What of a shown material the operator page's mixer has to play; null when its sound comes from elsewhere or it has none. */
export function rendererAudioRole(presentation: ScenePresentation | null | undefined) {
  if (!presentation) return null
  if (SOUNDING.has(presentation.kind)) return presentation
  const layers = compositionPresentationLeaves<MaterialPresentation>(presentation).filter(
    (layer) => SOUNDING.has(layer.presentation.kind) && layer.presentation.audioSourceToken,
  )
  return layers.length === 0 ? null : { kind: 'composition', materialId: presentation.materialId, layers }
}
