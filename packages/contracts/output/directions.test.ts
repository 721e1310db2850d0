import { expect, test } from 'vitest'
import { codedError } from '../core/coded-error.ts'
import {
  directionName,
  directionSurface,
  isPhysicalOutputDisplay,
  outputAudioDestination,
  outputSourceDirection,
  surfaceDirection,
} from './directions.ts'

const unknownDirection = new Error('Неизвестное направление показа.')
const unknownStage = new Error('Неизвестная область направления.')
const unknownMode = codedError('OUTPUT_SOURCE_MODE_INVALID', 'Неверный источник изображения выхода.')

test.each([
  ['main', 'Основной выход', 'preview', 'program', 'air'],
  ['physical-1', 'Физический выход 1', 'physical-1-preview', 'physical-1', 'custom-1'],
  ['physical-2', 'Физический выход 2', 'physical-2-preview', 'physical-2', 'custom-2'],
] as const)('%s is called, shown and heard in one place each', (id, name, preview, program, audio) => {
  expect(directionName(id)).toBe(name)
  expect(directionSurface(id, 'preview')).toBe(preview)
  expect(directionSurface(id, 'program')).toBe(program)
  expect([surfaceDirection(preview), surfaceDirection(program)]).toEqual([id, id])
  expect(outputAudioDestination(id)).toBe(audio)
})

test.each(['stream-preview', 'stream-program', 'physical-3', 'physical-3-preview', 'main', 'toString', '', null, ['program']])(
  'the surface %j belongs to no direction',
  (surface) => {
    expect(surfaceDirection(surface)).toBeNull()
  },
)

test.each([
  [() => directionSurface('physical-3', 'program'), unknownDirection],
  [() => directionSurface('physical-3', 'name'), unknownDirection],
  [() => directionSurface('constructor', 'name'), unknownDirection],
  [() => directionSurface('main', 'name'), unknownStage],
  [() => outputAudioDestination(['main']), unknownDirection],
  [() => outputSourceDirection('physical-4', 'other'), unknownDirection],
  [() => outputSourceDirection('main', 'main'), unknownMode],
  [() => outputSourceDirection('physical-1', 'other'), unknownMode],
  [() => outputSourceDirection('physical-1', null), unknownMode],
])('%s is refused', (call, refusal) => {
  expect(call).toThrow(refusal)
})

test.each([
  ['main', undefined, 'main'],
  ['physical-1', undefined, 'physical-1'],
  ['physical-1', 'main', 'main'],
])('%s in the mode %s shows %s', (direction, mode, expected) => {
  expect(outputSourceDirection(direction, mode)).toBe(expected)
})

test.each([
  [{ internal: true }, [false, false]],
  [{}, [true, true]],
  [{ internal: false }, [true, true]],
  [{ primary: true }, [false, false]],
  [{ primary: true, internal: false }, [false, true]],
])('the display %j is offered by itself, and when chosen: %j', (display, expected) => {
  expect([isPhysicalOutputDisplay(display), isPhysicalOutputDisplay(display, { allowPrimary: true })]).toEqual(expected)
})
