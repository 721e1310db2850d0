const DECIMAL = /^[\d.eE+\-\s]*$/

/** What a field may hold whose number is read with `toNumber`. */
export type Numeric = number | string | null

/** A number, or a text that holds a decimal one. Null and the empty text read as 0, everything else as not a number. */
export function toNumber(value: unknown): number {
  if (typeof value === 'number') return value
  if (value === null) return 0
  return typeof value === 'string' && DECIMAL.test(value) ? Number(value) : NaN
}
