import type { OverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import { fittedVisualCropInsets, readVisualCrop, visualCropInsetPath } from '#domain/presentation/visual-crop.ts'
import { pictureSizeOf } from '../scene/picture-size.ts'

type Geometry = Pick<
  OverlayDefinition,
  'rotate' | 'flipX' | 'flipY' | 'cropTop' | 'cropRight' | 'cropBottom' | 'cropLeft' | 'imageFit'
>

function pictureSize(picture: Element | null): { readonly sourceWidth: number; readonly sourceHeight: number } {
  if (picture instanceof HTMLImageElement) return { sourceWidth: picture.naturalWidth, sourceHeight: picture.naturalHeight }
  if (picture instanceof HTMLVideoElement) return { sourceWidth: picture.videoWidth, sourceHeight: picture.videoHeight }
  if (picture instanceof HTMLCanvasElement) {
    const { width, height } = pictureSizeOf(picture)
    return { sourceWidth: width, sourceHeight: height }
  }
  return { sourceWidth: 0, sourceHeight: 0 }
}

/** Turns, mirrors and crops the box of an overlay. The crop counts on the picture as it is fitted into the box. */
export function paintOverlayGeometry(box: HTMLElement, layer: Geometry): void {
  const mirror = [layer.flipX, layer.flipY].map((isFlipped) => (isFlipped ? -1 : 1))
  box.style.transform = `rotate(${layer.rotate}deg) scale(${mirror.join(', ')})`
  if (Object.values(readVisualCrop(layer)).every((side) => side === 0)) {
    box.style.clipPath = ''
    return
  }
  const insets = fittedVisualCropInsets(layer, {
    ...pictureSize(box.querySelector('img, video, canvas')),
    fit: layer.imageFit === 'fill' ? 'stretch' : layer.imageFit,
    width: box.offsetWidth,
    height: box.offsetHeight,
  })
  box.style.clipPath = visualCropInsetPath(insets)
}
