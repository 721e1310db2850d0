import { ownField } from '#contracts/core/shape.ts'
import { isFitMode, type PresentationFitMode } from '#contracts/presentation/presentation-surface.ts'
import { compositionWindowProjection } from '#domain/composition/composition-window-layout.ts'
import { pictureTransformStyle } from '#domain/presentation/picture-transform.ts'
import { fittedVisualCropInsets, readVisualCrop, visualCropInsetPath } from '#domain/presentation/visual-crop.ts'
import { pictureSizeOf } from './picture-size.ts'

type Settings = Readonly<Record<string, unknown>>

/** What decides how a picture lies in its frame. */
export interface PicturePresentation {
  readonly surfaceId?: string
  readonly fit?: PresentationFitMode
  readonly settings?: Settings
  /** Size of the source, until the element knows its own. */
  readonly width?: number
  readonly height?: number
  /** Of a picture in a window of a composition, in percent. */
  readonly compositionWindowScale?: number
  readonly compositionWindowPanX?: number
  readonly compositionWindowPanY?: number
}

interface Size {
  readonly width: number
  readonly height: number
}

const MEDIA_SIZE_EVENTS = ['load', 'loadedmetadata', 'resize']

/** Elements whose place depends on the size of their picture, or of their box when they are cropped. */
const layouts = new WeakMap<Element, () => void>()
let boxes: ResizeObserver | undefined

const layOutAgain = ({ currentTarget }: Event) => layouts.get(currentTarget as Element)?.()

function ignoreSize(element: Element): void {
  if (!layouts.delete(element)) return
  for (const name of MEDIA_SIZE_EVENTS) element.removeEventListener(name, layOutAgain)
  boxes?.unobserve(element)
}

function layOutWithSize(element: Element, layout: () => void, { box }: { readonly box: boolean }): void {
  ignoreSize(element)
  layouts.set(element, layout)
  for (const name of MEDIA_SIZE_EVENTS) element.addEventListener(name, layOutAgain)
  if (box) {
    boxes ??= new ResizeObserver((entries) => {
      for (const { target } of entries) {
        if (target.isConnected) layouts.get(target)?.()
        else ignoreSize(target)
      }
    })
    boxes.observe(element)
  }
  layout()
}

function sourceSize(element: Element, { width = 0, height = 0 }: Partial<Size>): Size {
  const own =
    element instanceof HTMLImageElement
      ? { width: element.naturalWidth, height: element.naturalHeight }
      : element instanceof HTMLVideoElement
        ? { width: element.videoWidth, height: element.videoHeight }
        : element instanceof HTMLCanvasElement
          ? pictureSizeOf(element)
          : { width: 0, height: 0 }
  return own.width > 0 && own.height > 0 ? own : { width, height }
}

/** How a presentation wants to be fitted, its own word before that of its settings. */
export function fitOf({ fit, settings }: PicturePresentation): PresentationFitMode {
  const wanted = fit ?? ownField(settings, 'fit')
  return isFitMode(wanted) ? wanted : 'contain'
}

export function backgroundOf({ settings }: PicturePresentation): string {
  const background = ownField(settings, 'background')
  return typeof background === 'string' ? background : '#000000'
}

function clipFitted(element: HTMLElement, settings: Settings, fit: PresentationFitMode, known: Partial<Size>): void {
  const { width: sourceWidth, height: sourceHeight } = sourceSize(element, known)
  // Neither rounded nor moved by transforms.
  const { width, height, objectPosition } = getComputedStyle(element)
  const insets = fittedVisualCropInsets(settings, {
    fit,
    sourceWidth,
    sourceHeight,
    width: parseFloat(width),
    height: parseFloat(height),
    // Pictures of web pages stand on the bottom edge.
    positionY: objectPosition.endsWith(' 100%') ? 1 : 0.5,
  })
  element.style.clipPath = visualCropInsetPath(insets)
}

/** Fits, crops, shifts, turns and scales a picture by the settings of its material. */
export function applyMaterialMediaGeometry(
  element: HTMLElement,
  settings: Settings = {},
  { fit = fitOf({ settings }), ...known }: { readonly fit?: PresentationFitMode } & Partial<Size> = {},
): void {
  element.style.objectFit = fit === 'stretch' ? 'fill' : fit
  element.style.transform = pictureTransformStyle(settings)
  const crop = readVisualCrop(settings)
  const isCropped = Object.values(crop).some((side) => side > 0)
  if (isCropped && fit !== 'stretch') {
    layOutWithSize(element, () => clipFitted(element, settings, fit, known), { box: true })
  } else {
    ignoreSize(element)
    element.style.clipPath = visualCropInsetPath(crop)
  }
}

function placeInWindow(element: HTMLElement, presentation: PicturePresentation, settings: Settings): void {
  const { compositionWindowScale: scale = 100, compositionWindowPanX = 0, compositionWindowPanY = 0, fit } = presentation
  const { width: sourceWidth, height: sourceHeight } = sourceSize(element, presentation)
  const crop = readVisualCrop(settings)
  const projection = compositionWindowProjection({ sourceWidth, sourceHeight, scale, crop, fit })
  element.style.clipPath = projection ? visualCropInsetPath(crop) : 'inset(50%)'
  if (!projection) return
  const { widthFromWidth, widthFromHeight, heightFromWidth, heightFromHeight, centerX, centerY } = projection
  Object.assign(element.style, {
    position: 'absolute',
    inset: 'auto',
    left: `${50 + compositionWindowPanX}%`,
    top: `${50 + compositionWindowPanY}%`,
    width: `max(${100 * widthFromWidth}cqw, ${100 * widthFromHeight}cqh)`,
    height: `max(${100 * heightFromWidth}cqw, ${100 * heightFromHeight}cqh)`,
    maxWidth: 'none',
    maxHeight: 'none',
    objectFit: 'fill',
    transformOrigin: `${centerX}% ${centerY}%`,
    transform: `translate(${-centerX}%, ${-centerY}%) ${pictureTransformStyle(settings)}`,
  })
}

/** Places a picture in its window of a composition, and again whenever the picture's own size changes. */
export function applyCompositionWindowGeometry(
  element: HTMLElement,
  presentation: PicturePresentation,
  settings: Settings = {},
): void {
  layOutWithSize(element, () => placeInWindow(element, presentation, settings), { box: false })
}

/** Gives a frame and the picture in it the whole look that the material's settings ask for. */
export function applyMaterialPresentation(frame: HTMLElement, element: HTMLElement, presentation: PicturePresentation): void {
  const { surfaceId = '', settings, width, height } = presentation
  const fit = fitOf(presentation)
  frame.dataset['surfaceId'] = surfaceId
  frame.dataset['fit'] = fit
  frame.style.background = backgroundOf(presentation)

  const { compositionLayerId, compositionLayerRole, compositionLayerGeometry } = frame.dataset
  if (compositionLayerGeometry === 'true' || compositionLayerRole === 'window') {
    applyCompositionWindowGeometry(element, presentation, settings)
    return
  }
  if (compositionLayerId !== undefined) {
    Object.assign(element.style, { position: 'absolute', inset: '0', width: '100%', height: '100%', display: 'block' })
  }
  applyMaterialMediaGeometry(element, settings, { fit, width, height })
}
