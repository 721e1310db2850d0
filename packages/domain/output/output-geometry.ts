import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { PLAIN_TRANSFORM, type PictureTransform } from '#contracts/material/picture-settings.ts'
import { finiteOr, readPictureTransform } from '../presentation/picture-transform.ts'

/** How an output places the program picture. Shifts and sizes are in percent, `rotate` in degrees. */
export interface OutputPlacement {
  /** "auto" for the output's own aspect, or two numbers such as "4:3". */
  readonly sceneAspect?: string
  readonly fit?: 'contain' | 'cover' | 'stretch'
  readonly offsetX?: number
  readonly offsetY?: number
  readonly scale?: number
  readonly stretchX?: number
  readonly stretchY?: number
  readonly rotate?: number
  /** False shows the operator the plain picture, without the output's own placement. */
  readonly showCalibration?: boolean
}

/** The picture's box in output pixels, and how it is then moved, turned and scaled about its centre. */
export interface OutputGeometry {
  readonly width: number
  readonly height: number
  readonly left: number
  readonly top: number
  readonly translateX: number
  readonly translateY: number
  readonly scaleX: number
  readonly scaleY: number
  readonly rotate: number
  readonly aspect: number
}

export interface OutputPresentationTransform extends PictureTransform {
  readonly fit: 'contain'
  readonly sceneAspectRatio: number
}

const PROGRAM_ASPECT = 16 / 9

function readAspect(sceneAspect: unknown, outputAspect: number): number {
  if (sceneAspect === 'auto') return outputAspect
  if (typeof sceneAspect !== 'string') return PROGRAM_ASPECT
  const sides = sceneAspect.split(':').map(toNumber)
  const [across = 0, down = 0] = sides
  return sides.length === 2 && sides.every((side) => side > 0 && side < Infinity) ? across / down : PROGRAM_ASPECT
}

/** Where the program picture lies on an output. Every window that shows it asks here, so that they agree. */
export function calculateOutputGeometry({
  width,
  height,
  settings = {},
}: {
  readonly width?: number
  readonly height?: number
  readonly settings?: OutputPlacement
}): OutputGeometry {
  const outputWidth = Math.max(1, finiteOr(width, 1))
  const outputHeight = Math.max(1, finiteOr(height, 1))
  const outputAspect = outputWidth / outputHeight
  const aspect = readAspect(ownField(settings, 'sceneAspect'), outputAspect)
  const fit = ownField(settings, 'fit')
  const { scale, stretchX, stretchY, offsetX, offsetY, rotate } = readPictureTransform(settings)

  let boxWidth = outputWidth
  let boxHeight = outputHeight
  if (fit !== 'stretch') {
    if (outputAspect > aspect !== (fit === 'cover')) boxWidth = outputHeight * aspect
    else boxHeight = outputWidth / aspect
  }

  return Object.freeze({
    width: boxWidth,
    height: boxHeight,
    left: (outputWidth - boxWidth) / 2,
    top: (outputHeight - boxHeight) / 2,
    translateX: (outputWidth * offsetX) / 100,
    translateY: (outputHeight * offsetY) / 100,
    scaleX: (scale * stretchX) / 10_000,
    scaleY: (scale * stretchY) / 10_000,
    rotate,
    aspect,
  })
}

/**
 * The same placement for a native presenter, which always fits a 16:9 picture into the output. Aspect and fit of the
 * scene become part of the scale.
 */
export function outputPresentationTransform({
  width,
  height,
  settings = {},
  operator = false,
}: {
  readonly width: number
  readonly height: number
  readonly settings?: OutputPlacement
  /** Set for the picture in the operator's own window. */
  readonly operator?: boolean
}): OutputPresentationTransform {
  const presenter = { fit: 'contain', sceneAspectRatio: PROGRAM_ASPECT } as const
  if (operator && ownField(settings, 'showCalibration') === false) return { ...presenter, ...PLAIN_TRANSFORM }

  const wanted = calculateOutputGeometry({ width, height, settings })
  const fitted = calculateOutputGeometry({ width, height })
  const transform = readPictureTransform(settings)
  const factor = Math.min(wanted.width / fitted.width, wanted.height / fitted.height)
  return { ...presenter, ...transform, scale: transform.scale * factor }
}
