import { isColour } from '#contracts/core/colour.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { PLAIN_TRANSFORM } from '#contracts/material/picture-settings.ts'

const NUMBERS = [...Object.keys(PLAIN_TRANSFORM), 'cropTop', 'cropRight', 'cropBottom', 'cropLeft']
const isFit = isOneOf(['contain', 'cover', 'stretch'] as const)

/** Of a material's settings, what decides how its picture lies. Values that make no sense are left out. */
export function readLiveGeometry(settings: unknown): Readonly<Record<string, unknown>> {
  const fit = ownField(settings, 'fit')
  const background = ownField(settings, 'background')
  const numbers = NUMBERS.flatMap((key) => {
    const value = ownField(settings, key)
    const number = value === null || value === '' ? NaN : toNumber(value)
    return Number.isFinite(number) ? [[key, number] as const] : []
  })
  return { ...Object.fromEntries(numbers), ...(isFit(fit) && { fit }), ...(isColour(background) && { background }) }
}
