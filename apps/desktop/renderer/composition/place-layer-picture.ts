import type { CompositionLayer } from '#contracts/composition/composition-layers.ts'
import { COMPOSITION_SIZE } from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { layoutCompositionWindow } from '#domain/composition/composition-window-layout.ts'
import { composeVisualCrop, readVisualCrop, visualCropInsetPath } from '#domain/presentation/visual-crop.ts'

export type PlacedLayer = Pick<CompositionLayer, 'role' | 'width' | 'height' | 'scale' | 'panX' | 'panY' | 'crop' | 'rotationDeg'>

/** Puts a loaded picture into the box of its layer as the program shows it there. False when nothing of it remains. */
export function placeLayerPicture(picture: HTMLImageElement, layer: PlacedLayer, { settings }: Material): boolean {
  const width = (COMPOSITION_SIZE.width * layer.width) / 100
  const height = (COMPOSITION_SIZE.height * layer.height) / 100
  const crop = readVisualCrop(composeVisualCrop(settings, { crop: layer.crop }))
  const { scale = 100, panX = 0, panY = 0, rotationDeg = 0 } = layer
  const place = layoutCompositionWindow({
    width,
    height,
    sourceWidth: picture.naturalWidth,
    sourceHeight: picture.naturalHeight,
    crop,
    scale,
    panX,
    panY,
    fit: layer.role === 'window' ? 'cover' : 'stretch',
  })
  picture.style.clipPath = visualCropInsetPath(crop)
  if (!place) return false
  Object.assign(picture.style, {
    left: `${(place.left / width) * 100}%`,
    top: `${(place.top / height) * 100}%`,
    width: `${(place.width / width) * 100}%`,
    height: `${(place.height / height) * 100}%`,
    objectFit: 'fill',
    transformOrigin: `${50 + (crop.left - crop.right) / 2}% ${50 + (crop.top - crop.bottom) / 2}%`,
    transform: rotationDeg === 0 ? '' : `rotate(${rotationDeg}deg)`,
  })
  return true
}
