import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import type { PresentationFitMode } from '#contracts/presentation/presentation-surface.ts'

/** What is cut away at each side, in percent of the width or the height. */
export interface VisualCrop {
  readonly top: number
  readonly right: number
  readonly bottom: number
  readonly left: number
}

/** The same, as material settings name it. */
export interface VisualCropSettings {
  readonly cropTop: number
  readonly cropRight: number
  readonly cropBottom: number
  readonly cropLeft: number
}

const asPercent = (value: number): number => (Number.isFinite(value) ? Math.min(100, Math.max(0, value)) : 0)

/** Keeps eight decimals, so that a chain of crops gives the same text on every page. */
const round = (value: number): number => Math.round(value * 1e8) / 1e8

const isLength = (value: number): boolean => value > 0 && value < Infinity

/** Whether nothing of the picture remains. */
export function isEmptyCrop({ top, right, bottom, left }: VisualCrop): boolean {
  return left + right >= 100 || top + bottom >= 100
}

/** Reads the crop of a material's settings or of a composition window, which keeps it in a record `crop`. */
export function readVisualCrop(settings?: unknown): VisualCrop {
  const crop = ownField(settings, 'crop')
  const read = (setting: keyof VisualCropSettings, side: keyof VisualCrop) =>
    asPercent(toNumber(ownField(settings, setting) ?? ownField(crop, side)))
  return {
    top: read('cropTop', 'top'),
    right: read('cropRight', 'right'),
    bottom: read('cropBottom', 'bottom'),
    left: read('cropLeft', 'left'),
  }
}

/** Nests crops, the outermost first: each cuts inside what the ones before it left. */
export function composeVisualCrop(...crops: readonly unknown[]): VisualCropSettings {
  let [top, right, bottom, left] = [0, 0, 0, 0]
  for (const crop of crops) {
    const inner = readVisualCrop(crop)
    const width = Math.max(0, 100 - left - right) / 100
    const height = Math.max(0, 100 - top - bottom) / 100
    top += height * inner.top
    bottom += height * inner.bottom
    right += width * inner.right
    left += width * inner.left
  }
  return { cropTop: round(top), cropRight: round(right), cropBottom: round(bottom), cropLeft: round(left) }
}

export interface FittedPicture {
  readonly fit?: PresentationFitMode | undefined
  readonly sourceWidth: number
  readonly sourceHeight: number
  readonly width: number
  readonly height: number
  /** Where the picture stands in the height it does not fill: 0 at the top, 1 at the bottom. */
  readonly positionY?: number
}

/** Turns a crop of the source picture into insets of the box that the picture is fitted into. */
export function fittedVisualCropInsets(
  settings: unknown,
  { fit, sourceWidth, sourceHeight, width, height, positionY = 0.5 }: FittedPicture,
): VisualCrop {
  const crop = readVisualCrop(settings)
  const isWhole = Object.values(crop).every((side) => side === 0)
  if (isWhole || isEmptyCrop(crop) || fit === 'stretch') return crop
  if (![sourceWidth, sourceHeight, width, height].every(isLength)) return crop

  const scale = (fit === 'cover' ? Math.max : Math.min)(width / sourceWidth, height / sourceHeight)
  // The shares of the box that the picture covers, above 1 where it overflows.
  const across = (sourceWidth * scale) / width
  const down = (sourceHeight * scale) / height
  const margin = (1 - across) * 50
  const inset = (value: number) => round(asPercent(value))
  return {
    top: inset((1 - down) * positionY * 100 + crop.top * down),
    right: inset(margin + crop.right * across),
    bottom: inset((1 - down) * (1 - positionY) * 100 + crop.bottom * down),
    left: inset(margin + crop.left * across),
  }
}

/** The clip shape that a page puts on the picture element. */
export function visualCropInsetPath(insets: VisualCrop): string {
  if (isEmptyCrop(insets)) return 'inset(50%)'
  // Written out, because a tiny number would otherwise read "1e-8".
  const percent = (value: number) => `${value.toFixed(8).replace(/\.?0+$/, '')}%`
  const { top, right, bottom, left } = insets
  return `inset(${[top, right, bottom, left].map(percent).join(' ')})`
}
