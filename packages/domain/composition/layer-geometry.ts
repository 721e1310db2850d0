import { COMPOSITION_SIZE, WHOLE_CANVAS, type CompositionLayout } from '#contracts/composition/composition.ts'

interface Size {
  readonly width: number
  readonly height: number
}

interface Place extends Size {
  readonly x: number
  readonly y: number
}

interface Movement {
  readonly x: number
  readonly y: number
}

/** What a drag moves: the window over the canvas, or the picture inside its window. */
export type CompositionDragMode = 'window' | 'frame'

/** The shapes that a window can take at once, as width to height in pixels. "full" covers the canvas. */
export const COMPOSITION_WINDOW_FORMATS = Object.freeze({
  full: { label: 'На весь экран', ratio: null },
  landscape: { label: '16:9', ratio: 16 / 9 },
  portrait: { label: '9:16', ratio: 9 / 16 },
  standard: { label: '4:3', ratio: 4 / 3 },
  verticalStandard: { label: '3:4', ratio: 3 / 4 },
  square: { label: '1:1', ratio: 1 },
  ultrawide: { label: '21:9', ratio: 21 / 9 },
} as const)

export type CompositionWindowFormat = keyof typeof COMPOSITION_WINDOW_FORMATS

const rounded = (value: number, decimals: number): number => Number(value.toFixed(decimals))
const held = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value))

/** Keeps the proportions, lets no side fall below 1 % and ends at the canvas's right and bottom edges at the latest. */
function boundedSize({ x, y, width, height }: Place, factor: number): Size {
  const least = Math.max(1 / width, 1 / height)
  const most = Math.max(least, Math.min(Math.max(1, 100 - x) / width, Math.max(1, 100 - y) / height))
  const bounded = held(factor, least, most)
  return { width: rounded(width * bounded, 2), height: rounded(height * bounded, 2) }
}

/** Where a layer lies once it was moved by `delta`, `extent` being as long as 100 %. */
export function compositionDragPosition(
  mode: CompositionDragMode,
  { x, y, panX, panY }: Pick<CompositionLayout, 'x' | 'y' | 'panX' | 'panY'>,
  delta: Movement,
  extent: Size,
): Partial<CompositionLayout> {
  const moved = (value: number, distance: number, length: number, least: number) =>
    held(rounded(value + (length > 0 ? (distance / length) * 100 : 0), 1), least, 100)
  if (mode === 'frame') return { panX: moved(panX, delta.x, extent.width, -100), panY: moved(panY, delta.y, extent.height, -100) }
  return { x: moved(x, delta.x, extent.width, 0), y: moved(y, delta.y, extent.height, 0) }
}

/** The size of a window whose corner was pulled by `delta`, on a diagram of the size `bounds`. */
export function compositionResizeWindow(origin: Place, delta: Movement, bounds: Size): Size {
  const width = (bounds.width * origin.width) / 100
  const height = (bounds.height * origin.height) / 100
  const isUnmoved = delta.x === 0 && delta.y === 0
  if (!(width > 0 && height > 0) || isUnmoved) return { width: origin.width, height: origin.height }
  // The part of the movement that runs along the window's diagonal.
  return boundedSize(origin, 1 + (delta.x * width + delta.y * height) / (width ** 2 + height ** 2))
}

/** Gives a window a format. It stays where it is, and its longer side stays as long as it was. */
export function compositionWindowDimensions(layout: Place, format: CompositionWindowFormat): Place | Size {
  const { ratio } = COMPOSITION_WINDOW_FORMATS[format]
  if (ratio === null) return { ...WHOLE_CANVAS }
  const { width, height } = COMPOSITION_SIZE
  const longest = Math.max((layout.width * width) / 100, (layout.height * height) / 100)
  const wanted = {
    width: (longest * Math.min(1, ratio) * 100) / width,
    height: ((longest / Math.max(1, ratio)) * 100) / height,
  }
  return boundedSize({ x: layout.x, y: layout.y, ...wanted }, 1)
}

/** Whether a window has a format now. One that covers the canvas counts as "full" only. */
export function hasCompositionWindowFormat({ x, y, width, height }: Place, format: CompositionWindowFormat): boolean {
  const isFull = x === 0 && y === 0 && width === 100 && height === 100
  const { ratio } = COMPOSITION_WINDOW_FORMATS[format]
  if (ratio === null || isFull) return ratio === null && isFull
  return Math.abs(width - height * (COMPOSITION_SIZE.height / COMPOSITION_SIZE.width) * ratio) < 0.02
}
