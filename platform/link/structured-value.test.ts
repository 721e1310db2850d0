/*
 * Checks that a value encoded and decoded again equals its structured copy, and that both
 * directions refuse bad input with a TypeError. Random values are compared with structuredClone,
 * fixed ones with themselves, at sizes and limits where the encoder changes its form. The last
 * test overwrites parts of a good message with random bytes: decoding may still succeed with some
 * other value, but it may fail with nothing except a TypeError.
 */
import fc from 'fast-check'
import { describe, expect, it } from 'vitest'
import { decodeValue, encodeValue } from './structured-value.ts'

const copy = (value: unknown) => decodeValue(encodeValue(value))

/** Anything that documents, events and sound may hold. */
const anyValue = fc.anything({
  withBigInt: true,
  withDate: true,
  withMap: true,
  withSet: true,
  withTypedArray: true,
  withSparseArray: false,
  withObjectString: false,
  key: fc.string({ unit: 'binary' }).filter((key) => key !== '__proto__'),
})

describe('a structured value', () => {
  it('arrives as a structured copy', () => {
    fc.assert(
      fc.property(anyValue, (value) => {
        expect(copy(value)).toStrictEqual(structuredClone(value))
      }),
      { numRuns: 2000 },
    )
  })

  // 2 ** 31 is the first whole number past 32 bits and goes as a float; -(2n ** 63n) still fits 64
  // bits, while 2n ** 64n goes as digits.
  it.each([
    { present: undefined },
    [-0, NaN, Infinity, -Infinity, 2 ** 31, -(2 ** 31), 2 ** 53 - 1, 1e-320],
    [2n ** 64n, -(2n ** 63n), -(2n ** 200n), 0n],
    ['Идёт съёмка 🎥', 'half a pair \ud83d', 'a'.repeat(70_000), 'ж'.repeat(70_000)],
    new Date(NaN),
    new TypeError('Нет места', {}),
    {
      view: new Float64Array([1, 2]).subarray(1),
      buffer: new Uint8Array([1, 2, 3]).buffer,
      data: new DataView(new ArrayBuffer(3)),
    },
    { large: new Float32Array(50_000).fill(0.5), small: new BigInt64Array([5n]) },
  ])('keeps %#', (value) => {
    expect(copy(value)).toStrictEqual(value)
  })

  it('keeps names of errors that are no classes of the language', () => {
    expect(copy(new DOMException('stopped', 'AbortError'))).toMatchObject({ name: 'AbortError', message: 'stopped' })
  })

  it('refuses what can not be copied', () => {
    const ring: unknown[] = []
    ring.push(ring)
    // JSON.parse makes "__proto__" a real key of the object; written as a literal it would set the
    // prototype instead.
    const prototype: unknown = JSON.parse('{"__proto__": {"admin": true}}')
    for (const value of [() => 1, Symbol('s'), ring, prototype, new WeakMap(), Promise.resolve()]) {
      expect(() => encodeValue({ value })).toThrow(TypeError)
    }
  })
})

it('damaged bytes are refused without harm', () => {
  const good = encodeValue([{ title: 'Show', list: [1, 2.5, null] }, new Map([[1n, new Uint16Array([1, 2])]]), new Error('x')])
  fc.assert(
    fc.property(fc.nat(good.length - 1), fc.uint8Array({ minLength: 1, maxLength: 6 }), (at, junk) => {
      const bytes = good.slice()
      bytes.set(junk.subarray(0, bytes.length - at), at)
      try {
        decodeValue(bytes)
      } catch (error) {
        expect(error).toBeInstanceOf(TypeError)
      }
    }),
    { numRuns: 5000 },
  )
  // The sender refuses "__proto__", so a key of the same nine characters is encoded and
  // overwritten from its first underscore (95), which brings the forbidden key to the receiver's
  // own check.
  const keyed = encodeValue({ __proto_1: 1 })
  keyed.set(new TextEncoder().encode('__proto__'), keyed.indexOf(95))
  expect(() => decodeValue(keyed)).toThrow('damaged')
  expect(() => decodeValue(good.subarray(0, -1))).toThrow('damaged')
  expect(() => decodeValue(new Uint8Array([...good, 0]))).toThrow('damaged')
})
