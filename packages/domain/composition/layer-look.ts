import type { CompositionPresentationLayer } from '#contracts/composition/composition-presentation.ts'
import { COMPOSITION_WINDOW_SCALE } from '#contracts/composition/composition.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { PresentationFitMode } from '#contracts/presentation/presentation-surface.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { finiteOr } from '../presentation/picture-transform.ts'
import { composeVisualCrop } from '../presentation/visual-crop.ts'

/** How a material lies in its layer: these fields go over those of its own presentation. */
export interface LayerLook {
  readonly fit: PresentationFitMode
  readonly settings: Readonly<Record<string, unknown>>
  readonly compositionWindowScale?: number
  readonly compositionWindowPanX?: number | undefined
  readonly compositionWindowPanY?: number | undefined
}

/** Windows place their picture themselves, and so do a background and a frame that the operator has moved. */
export const hasLayerGeometry = ({ role, scale }: CompositionPresentationLayer): boolean =>
  role === 'window' || scale !== undefined

/** The material as it looks in this layer: cropped once more, turned once more, and clear where it must not cover others. */
export function layerLook(composition: MaterialPresentation, layer: CompositionPresentationLayer): LayerLook {
  const { role, crop, rotationDeg = 0, scale = COMPOSITION_WINDOW_SCALE.initial, panX, panY } = layer
  const { settings } = layer.presentation
  const fit = role === 'window' ? 'cover' : 'stretch'
  const isOrdered = ownField(composition, 'layerOrder') !== undefined
  return {
    fit,
    settings: {
      ...settings,
      ...composeVisualCrop(settings, { crop }),
      ...((isOrdered || role === 'frame') && { background: 'transparent' }),
      ...(rotationDeg !== 0 && { rotate: finiteOr(ownField(settings, 'rotate'), 0) + rotationDeg }),
      fit,
    },
    ...(hasLayerGeometry(layer) && {
      compositionWindowScale: scale,
      compositionWindowPanX: panX,
      compositionWindowPanY: panY,
    }),
  }
}
