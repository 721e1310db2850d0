/*
 * Holds `deepCopy` against `structuredClone`, for what it copies and for what it refuses.
 */
import { expect, test } from 'vitest'
import { deepCopy } from './deep-copy.ts'

test('copies what structuredClone copies, and shares nothing with it', () => {
  const value = {
    text: 'a',
    absent: undefined,
    list: Object.freeze([1, [NaN, null]]),
    bytes: new Uint8Array([1, 2]),
    at: new Date(0),
    map: new Map([['a', { b: 1n }]]),
    odd: JSON.parse('{"__proto__":{"x":1}}') as unknown,
  }
  const copy = deepCopy(value)
  expect(copy).toStrictEqual(structuredClone(value))
  expect(Object.keys(copy)).toContain('absent')
  // `JSON.parse` makes "__proto__" an ordinary key; plain assignment in a copy would set the
  // prototype instead.
  expect(Object.getPrototypeOf(copy.odd)).toBe(Object.prototype)
  for (const key of ['list', 'bytes', 'at', 'map', 'odd'] as const) expect(copy[key]).not.toBe(value[key])
  // The list is frozen only on the outside, so it still needs a copy.
  expect(Object.isFrozen(copy.list)).toBe(false)
})

test('refuses what cannot be copied', () => {
  expect(() => deepCopy({ run: () => {} })).toThrow(expect.objectContaining({ name: 'DataCloneError' }))
})
