import { expect, test } from 'vitest'
import { searchableText } from './searchable-text.ts'

test.each([
  ['istanbul', 'İSTANBUL Hatırası.mp3'],
  ['ışık', 'IŞIK.mp3'],
  ['für', 'Fu\u0308r Elise.mp3'],
  ['ёлка', 'Елка.mp3'],
  ['край', 'Мой краи\u0306.mp3'],
])('"%s" finds "%s"', (typed, name) => {
  expect(searchableText(name)).toContain(searchableText(typed))
})

test.each([
  ['край', 'Окраина.mp3'],
  ['краи', 'Край.mp3'],
])('"%s" does not find "%s"', (typed, name) => {
  expect(searchableText(name)).not.toContain(searchableText(typed))
})
