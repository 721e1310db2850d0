import { isColour } from '#contracts/core/colour.ts'
import { isNumberFrom, ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { PICTURE_LIMITS } from '#contracts/material/picture-settings.ts'
import { isFitMode } from '#contracts/presentation/presentation-surface.ts'

/** Of a material's settings, what decides how its picture lies. What could not be stored is never shown either. */
export function readLiveGeometry(settings: unknown): Readonly<Record<string, unknown>> {
  const fit = ownField(settings, 'fit')
  const background = ownField(settings, 'background')
  const numbers = Object.entries(PICTURE_LIMITS).flatMap(([key, limits]) => {
    const value = ownField(settings, key)
    const number = value === null || value === '' ? NaN : toNumber(value)
    return isNumberFrom(...limits)(number) ? [[key, number] as const] : []
  })
  return { ...Object.fromEntries(numbers), ...(isFitMode(fit) && { fit }), ...(isColour(background) && { background }) }
}
