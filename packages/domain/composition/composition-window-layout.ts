import type { PresentationFitMode } from '#contracts/presentation/presentation-surface.ts'
import { readVisualCrop, type VisualCrop } from '../presentation/visual-crop.ts'

export interface CompositionWindowSource {
  readonly sourceWidth: number
  readonly sourceHeight: number
  /** In percent. */
  readonly scale?: number
  readonly crop?: Partial<VisualCrop> | null | undefined
  /** With "stretch" each side fills the window on its own; otherwise the source keeps its aspect and covers it. */
  readonly fit?: PresentationFitMode | undefined
}

/** How large a source is drawn for each side of its window, and where the centre of its visible part lies, in percent. */
export interface CompositionWindowProjection {
  readonly widthFromWidth: number
  readonly widthFromHeight: number
  readonly heightFromHeight: number
  readonly heightFromWidth: number
  readonly centerX: number
  readonly centerY: number
}

/** Null when there is nothing to show. */
export function compositionWindowProjection({
  sourceWidth,
  sourceHeight,
  scale = 100,
  crop,
  fit,
}: CompositionWindowSource): CompositionWindowProjection | null {
  const { top, right, bottom, left } = readVisualCrop({ crop })
  const visibleWidth = (100 - left - right) / 100
  const visibleHeight = (100 - top - bottom) / 100
  if (!(visibleWidth > 0 && visibleHeight > 0 && sourceWidth > 0 && sourceHeight > 0)) return null
  const aspect = fit === 'stretch' ? null : sourceWidth / sourceHeight
  const factor = scale / 100
  return {
    widthFromWidth: factor / visibleWidth,
    widthFromHeight: aspect === null ? 0 : (factor * aspect) / visibleHeight,
    heightFromHeight: factor / visibleHeight,
    heightFromWidth: aspect === null ? 0 : factor / (visibleWidth * aspect),
    centerX: left + 50 * visibleWidth,
    centerY: top + 50 * visibleHeight,
  }
}

/** Where a source is drawn in a window, in the window's pixels. */
export function layoutCompositionWindow({
  width,
  height,
  panX = 0,
  panY = 0,
  ...source
}: CompositionWindowSource & {
  readonly width: number
  readonly height: number
  /** In percent of the window. */
  readonly panX?: number
  readonly panY?: number
}): { readonly left: number; readonly top: number; readonly width: number; readonly height: number } | null {
  const projection = compositionWindowProjection(source)
  if (!projection || !(width > 0 && height > 0)) return null
  const { widthFromWidth, widthFromHeight, heightFromHeight, heightFromWidth, centerX, centerY } = projection
  const drawnWidth = Math.max(width * widthFromWidth, height * widthFromHeight)
  const drawnHeight = Math.max(width * heightFromWidth, height * heightFromHeight)
  return {
    left: width * (0.5 + panX / 100) - (drawnWidth * centerX) / 100,
    top: height * (0.5 + panY / 100) - (drawnHeight * centerY) / 100,
    width: drawnWidth,
    height: drawnHeight,
  }
}
