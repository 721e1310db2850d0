/*
 * Feeds the guard one sound reference, copies of it with a single field changed or dropped, and a
 * value that is no record. An absent materialId fails although null passes.
 */
import { expect, test } from 'vitest'
import { isCompositionFrameReference } from './composition-frame-reference.ts'

const reference = { sourceId: 'stream-program', revision: 3, materialId: null }

test.each([
  [reference, true],
  [{ ...reference, materialId: '' }, true],
  [{ ...reference, revision: 0 }, false],
  [{ ...reference, revision: 2.5 }, false],
  [{ ...reference, sourceId: 'stream-preview' }, false],
  [{ ...reference, materialId: 7 }, false],
  [{ sourceId: 'stream-program', revision: 3 }, false],
  [undefined, false],
])('%j names a frame of the stream: %s', (value, expected) => {
  expect(isCompositionFrameReference(value)).toBe(expected)
})
