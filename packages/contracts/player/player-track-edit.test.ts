import { expect, test } from 'vitest'
import { validatePlayerTrackEdit } from './player-track-edit.ts'

test('an edit comes back as a copy of its own', () => {
  const edit = { start: 10, end: null, cues: [null, 10], more: 1 }
  const copy = validatePlayerTrackEdit(edit)
  expect(copy).toStrictEqual({ start: 10, end: null, cues: [null, 10] })
  expect(copy.cues).not.toBe(edit.cues)
})

const NO_EDIT = 'Настройки трека не указаны.'
const START = 'Начало трека должно быть неотрицательным числом.'
const END = 'Конец трека должен быть позже начала.'
const BOUNDS = 'Границы должны быть в пределах трека.'
const COUNT = 'У трека может быть до восьми точек запуска.'
const CUES = 'Точки запуска должны быть внутри выбранного отрезка.'

test.each([
  [undefined, 0, NO_EDIT],
  [[], 0, NO_EDIT],
  [{ start: '0', end: null }, 0, START],
  [{ start: -1, end: null }, 0, START],
  [{ start: 10, end: 10, cues: [] }, 0, END],
  [{ start: 0, cues: [] }, 0, END],
  [{ start: 60, end: null, cues: [] }, 60, BOUNDS],
  [{ start: 0, end: 61, cues: [] }, 60, BOUNDS],
  [{ start: 0, end: null }, 0, COUNT],
  [{ start: 0, end: null, cues: Array(9).fill(null) }, 0, COUNT],
  [{ start: 0, end: 20, cues: [20] }, 0, CUES],
  [{ start: 5, end: null, cues: [4] }, 0, CUES],
  [{ start: 0, end: null, cues: [60] }, 60, CUES],
  [{ start: 0, end: null, cues: Array(2) }, 0, CUES],
])('%j in %s seconds is refused', (edit, duration, message) => {
  const refusal = { code: 'PLAYER_TRACK_EDIT_INVALID', message }
  expect(() => validatePlayerTrackEdit(edit, duration)).toThrow(expect.objectContaining(refusal))
})
