import { isUnchangeable } from './unchangeable.ts'

/**
 * A copy that shares nothing with the value, as `structuredClone` makes it, but several times as fast for plain records
 * and lists. The value must be a tree: a record that holds itself has no end here. What can't change needs no copy.
 */
export function deepCopy<Value>(value: Value): Value
export function deepCopy(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) {
    return typeof value === 'function' || typeof value === 'symbol' ? structuredClone(value) : value
  }
  if (isUnchangeable(value)) return value
  if (Array.isArray(value)) return value.map(deepCopy)
  const prototype: unknown = Object.getPrototypeOf(value)
  if ((prototype !== Object.prototype && prototype !== null) || Object.hasOwn(value, '__proto__')) return structuredClone(value)
  const copy: Record<string, unknown> = {}
  for (const key of Object.keys(value)) copy[key] = deepCopy((value as Record<string, unknown>)[key])
  return copy
}
