import { expect, test } from 'vitest'
import { searchableText } from './searchable-text.ts'

test.each([
  ['istanbul', 'İSTANBUL Hatırası.mp3'],
  ['ışık', 'IŞIK.mp3'],
  ['für', 'Fu\u0308r Elise.mp3'],
  ['ёлка', 'Елка.mp3'],
])('"%s" finds "%s"', (typed, name) => {
  expect(searchableText(name)).toContain(searchableText(typed))
})
