/*
 * Renders a tag strip as 128 letters, one for each four bytes, so that a whole row can be compared
 * with a written string.
 */
import { expect, test } from 'vitest'
import { compositionTagPixels } from './composition-tag.ts'

/** The strip as text: one letter a pixel, "#" white, "." black, "?" anything else. */
function strip(value: number | bigint | string): string {
  const pixels = compositionTagPixels(value)
  let row = ''
  for (let at = 0; at < pixels.length; at += 4) {
    const pixel = pixels.slice(at, at + 4).join()
    row += pixel === '255,255,255,255' ? '#' : pixel === '0,0,0,255' ? '.' : '?'
  }
  return row
}

// The lowest bit comes first: 17 is 1 + 16, so pixels 0 and 4 are white.
test.each([
  [0, '.'.repeat(64) + '#'.repeat(64)],
  [1, '#' + '.'.repeat(63) + '.' + '#'.repeat(63)],
  ['17', '#...#' + '.'.repeat(59) + '.###.' + '#'.repeat(59)],
  [2n ** 64n - 1n, '#'.repeat(64) + '.'.repeat(64)],
  [2 ** 53 - 1, '#'.repeat(53) + '.'.repeat(11) + '.'.repeat(53) + '#'.repeat(11)],
])('the tag %s is painted bit by bit, then inverted', (value, row) => {
  expect(strip(value)).toBe(row)
})

// 2 ** 53 would fit into 64 bits but is no safe integer, while -1 is one and fails on the range.
// `BigInt` alone would read '' as 0 and '0x11' as 17.
test.each([
  [1.5, 'Метка кадра должна быть точным целым числом.'],
  [2 ** 53, 'Метка кадра должна быть точным целым числом.'],
  [2n ** 64n, 'Метка кадра не помещается в 64 бита.'],
  [-1, 'Метка кадра не помещается в 64 бита.'],
  ['', 'Not a whole number'],
  ['0x11', 'Not a whole number'],
])('the tag %s is refused', (value, message) => {
  expect(() => compositionTagPixels(value)).toThrow(message)
})
