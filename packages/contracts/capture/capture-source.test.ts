import { expect, test } from 'vitest'
import { testMaterial } from '../project/test-project.ts'
import { capturesEntry } from './capture-source.ts'

const page = { kind: 'browser', id: 'window:1:0', name: 'Браузер', browserSlot: 1, browserUrl: 'about:blank' } as const
const camera = { kind: 'device', id: 'first', name: 'Камера', deviceLabel: 'Камера' } as const

test.each([
  [page, { id: 'window:5:0' }, true],
  [page, { browserSlot: 2 }, false],
  [camera, { deviceLabel: '' }, true],
  [camera, { deviceLabel: 'Карта' }, false],
])('what captured %o is known by it, with %o: %s', (entry, change, expected) => {
  const { kind: captureKind, id: captureId, ...rest } = entry
  const material = testMaterial('capture', 'capture', { source: { uri: '', captureKind, captureId, ...rest } })
  expect(capturesEntry(material, { ...entry, ...change })).toBe(expected)
})
