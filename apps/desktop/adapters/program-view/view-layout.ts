import { codedError } from '#contracts/core/coded-error.ts'
import { isOneOf, isRecord, ownField } from '#contracts/core/shape.ts'
import type { Rectangle, SurfaceTransform } from '#platform/shell.ts'

/** Where a page has a program view, and what lies over it. */
export interface ViewLayout {
  readonly visible: boolean
  /** In the page's own lengths. */
  readonly bounds: Rectangle
  readonly transform: SurfaceTransform & { readonly sceneAspectRatio?: number }
  readonly occlusions: readonly Rectangle[]
  /** The page's size when it measured; only views that move with their window say it. */
  readonly viewport?: { readonly width: number; readonly height: number }
}

const LONGEST_SIDE = 20_000
const MOST_OCCLUSIONS = 64
const NUMBERS = ['scale', 'stretchX', 'stretchY', 'offsetX', 'offsetY', 'rotate', 'sceneAspectRatio'] as const

const isFit = isOneOf(['contain', 'cover', 'stretch'] as const)
const isRate = isOneOf([30, 60] as const)

function readRectangle(value: unknown): Rectangle | undefined {
  const [x, y, width, height] = ['x', 'y', 'width', 'height'].map((key) => ownField(value, key))
  const sides = [x, y, width, height]
  return sides.every((side) => Number.isFinite(side)) ? ({ x, y, width, height } as Rectangle) : undefined
}

function readTransform(value: unknown): ViewLayout['transform'] {
  const fit = ownField(value, 'fit')
  const videoRenderFps = ownField(value, 'videoRenderFps')
  const numbers = NUMBERS.map((key) => [key, ownField(value, key)] as const).filter(([, number]) => Number.isFinite(number))
  return {
    ...Object.fromEntries(numbers),
    ...(isFit(fit) && { fit }),
    ...(isRate(videoRenderFps) && { videoRenderFps }),
  }
}

function readViewport(value: unknown): ViewLayout['viewport'] {
  const [width, height] = [ownField(value, 'width'), ownField(value, 'height')] as readonly number[]
  const isSide = (side: unknown) => Number.isFinite(side) && (side as number) > 0 && (side as number) <= LONGEST_SIDE
  if (!isSide(width) || !isSide(height)) throw codedError('NATIVE_PROGRAM_VIEWPORT_INVALID', 'NATIVE_PROGRAM_VIEWPORT_INVALID')
  return { width: width as number, height: height as number }
}

/** What a page says is only measured, never trusted. */
export function readViewLayout(layout: unknown, { withViewport = false } = {}): ViewLayout {
  const bounds = readRectangle(ownField(layout, 'bounds'))
  if (!bounds || [bounds.width, bounds.height].some((side) => side < 0 || side > LONGEST_SIDE))
    throw codedError('NATIVE_PROGRAM_BOUNDS_INVALID', 'NATIVE_PROGRAM_BOUNDS_INVALID')
  const occlusions = ownField(layout, 'occlusions')
  return {
    visible: Boolean(ownField(layout, 'visible')) && bounds.width > 1 && bounds.height > 1,
    bounds,
    transform: readTransform(ownField(layout, 'transform')),
    occlusions: (Array.isArray(occlusions) ? occlusions.filter(isRecord) : [])
      .flatMap((place) => readRectangle(place) ?? [])
      .filter(({ width, height }) => width > 0 && height > 0)
      .slice(0, MOST_OCCLUSIONS),
    ...(withViewport && { viewport: readViewport(ownField(layout, 'viewport')) }),
  }
}
