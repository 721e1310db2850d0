import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'

/** How a picture is shifted, turned and scaled where it is shown. Shifts and sizes are in percent, `rotate` in degrees. */
export interface PictureTransform {
  readonly scale: number
  readonly stretchX: number
  readonly stretchY: number
  readonly offsetX: number
  readonly offsetY: number
  readonly rotate: number
}

export const PLAIN_TRANSFORM: PictureTransform = Object.freeze({
  scale: 100,
  stretchX: 100,
  stretchY: 100,
  offsetX: 0,
  offsetY: 0,
  rotate: 0,
})

/** Null and an empty text say nothing here. */
export function finiteOr(value: unknown, fallback: number): number {
  if (value === null || value === '') return fallback
  const number = toNumber(value)
  return Number.isFinite(number) ? number : fallback
}

export function readPictureTransform(settings: unknown): PictureTransform {
  const read = (key: keyof PictureTransform) => finiteOr(ownField(settings, key), PLAIN_TRANSFORM[key])
  return {
    scale: read('scale'),
    stretchX: read('stretchX'),
    stretchY: read('stretchY'),
    offsetX: read('offsetX'),
    offsetY: read('offsetY'),
    rotate: read('rotate'),
  }
}

/** The same as a page writes it: first shifted by its own size, then turned, then scaled. */
export function pictureTransformStyle(settings: unknown): string {
  const { scale, stretchX, stretchY, offsetX, offsetY, rotate } = readPictureTransform(settings)
  const factors = [stretchX, stretchY].map((stretch) => (scale * stretch) / 10_000)
  return `translate(${offsetX}%, ${offsetY}%) rotate(${rotate}deg) scale(${factors.join(', ')})`
}
