/*
 * Tests the readers that `shape` builds from field readers: the inferred type, the record they
 * return and the refusal they throw. One sample shape with a required, an optional and a nullable
 * field serves both tests.
 */
import { expect, expectTypeOf, test } from 'vitest'
import { codedError } from './coded-error.ts'
import { accept, isFilledText, isNumberFrom, optional, orNull, shape, type ShapeOf } from './shape.ts'

const level = accept(isNumberFrom(0, 1), (value) => codedError('LEVEL_INVALID', `Bad level ${String(value)}.`))
const id = accept(isFilledText, () => codedError('ID_INVALID', 'Bad id.'))
const readMix = shape({ air: level, music: optional(level), pageId: orNull(id) })

test('a shape gives the type, the record and the first refusal in the order written', () => {
  expectTypeOf<ShapeOf<typeof readMix>>().toEqualTypeOf<{
    readonly air: number
    readonly music?: number
    readonly pageId: string | null
  }>()
  // The unknown `extra` is dropped, the absent `music` leaves no key, and an undefined `pageId`
  // becomes null.
  expect(readMix({ pageId: undefined, air: 0.5, extra: 1 })).toStrictEqual({ air: 0.5, pageId: null })
  // Both fields are bad; `air` is named because the shape lists it first, not the input.
  expect(() => readMix({ pageId: '', air: 2 })).toThrow('Bad level 2.')
  expect(() => readMix({ pageId: '', air: 1, music: null })).toThrow('Bad level null.')
  expect(() => readMix({ pageId: '', air: 1 })).toThrow('Bad id.')
  expect(() => readMix(null)).toThrow('Bad level undefined.')
})

test('an inherited field does not count', () => {
  const hostile: unknown = Object.create({ air: 1 })
  expect(() => readMix(hostile)).toThrow('Bad level undefined.')
})
