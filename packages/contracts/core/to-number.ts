const DECIMAL = /^[\d.eE+\-\s]*$/

/** A number, or a text that holds a decimal one. Null and the empty text read as 0, everything else as not a number. */
export function toNumber(value: unknown): number {
  if (typeof value === 'number') return value
  if (value === null) return 0
  return typeof value === 'string' && DECIMAL.test(value) ? Number(value) : NaN
}
