import { isOneOf, type Read } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'

/** The refusals of streams and recordings carry nothing but a code, as their message. */
export const refuse = (code: string): Error => new Error(code)

export interface NumberRange {
  readonly min: number
  readonly max: number
  /** Stands in for an absent number. */
  readonly fallback: number
  readonly whole?: boolean
}

/** A number of the range, also written as a text. */
export function numberField(code: string, { min, max, fallback, whole = false }: NumberRange): Read<number> {
  return (value) => {
    const number = toNumber(value ?? fallback)
    if (number >= min && number <= max && (!whole || Number.isInteger(number))) return number
    throw refuse(code)
  }
}

const isFrameRate = isOneOf([25, 30, 50, 60])

export function frameRateField(code: string): Read<25 | 30 | 50 | 60> {
  return (value) => {
    const fps = toNumber(value ?? 30)
    if (isFrameRate(fps)) return fps
    throw refuse(code)
  }
}

/** Encoders take whole pixels in pairs. */
export const isEvenSize = ({ width, height }: { readonly width: number; readonly height: number }): boolean =>
  width % 2 === 0 && height % 2 === 0
