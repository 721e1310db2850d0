import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { PLAIN_TRANSFORM, type PictureTransform } from '#contracts/material/picture-settings.ts'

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
