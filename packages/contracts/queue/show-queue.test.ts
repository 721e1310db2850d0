import { expect, test } from 'vitest'
import { normalizeShowQueue, normalizeShowQueueCollection, normalizeStoredShowQueue } from './show-queue.ts'

const step = (more: object = {}) => ({
  id: 's',
  title: ' Выход ',
  materialId: null,
  overlaySlots: [],
  advance: 'manual',
  durationMs: 100,
  ...more,
})
const queue = (id: string, more: object = {}) => ({ id, title: '', steps: [], nextQueueId: null, ...more })
const collection = (queues: unknown, more: object = {}) => ({ version: 2, queues, selectedQueueId: 'a', ...more })
const queues = (count: number) => Array.from({ length: count }, (_, index) => queue(index === 0 ? 'a' : `q${index}`))
const cut = { type: 'cut', durationMs: 0 }

test('a normal form is complete, in order and stays as it is', () => {
  const given = collection([
    queue('a', {
      more: 1,
      title: ' Начало ',
      color: '#ABCDEF',
      defaultNumber: 100,
      nextQueueId: 'b',
      steps: [
        step({ more: 1, loopMaterial: false, overlaySlots: [8, 1], transition: { type: 'zoom', durationMs: 750, more: 1 } }),
        step({ id: 't', advance: 'ended', durationMs: 3_600_000, materialId: 'm' }),
      ],
    }),
    queue('b', { color: null, steps: [step()] }),
  ])
  const before = structuredClone(given)
  const normal = normalizeStoredShowQueue(given)
  const read = { title: ' Выход ', materialId: null, overlaySlots: [], transition: cut, advance: 'manual', durationMs: 100 }
  const expected = {
    version: 2,
    queues: [
      {
        id: 'a',
        title: 'Начало',
        steps: [
          { id: 's', ...read, overlaySlots: [8, 1], transition: { type: 'zoom', durationMs: 750 }, loopMaterial: false },
          { id: 't', ...read, materialId: 'm', advance: 'ended', durationMs: 3_600_000 },
        ],
        nextQueueId: 'b',
        color: '#abcdef',
        defaultNumber: 100,
      },
      { id: 'b', title: '', steps: [{ id: 's', ...read }], nextQueueId: null },
    ],
    selectedQueueId: 'a',
  }
  // Compared as text, because a project must not change its bytes when it is saved again.
  expect(JSON.stringify(normal)).toBe(JSON.stringify(expected))
  expect(JSON.stringify(normalizeStoredShowQueue(normal))).toBe(JSON.stringify(expected))
  expect(given).toStrictEqual(before)
})

test('older documents keep their version unless a collection is asked for', () => {
  const stored = { version: 1, steps: [step({ transition: cut }), step({ id: 't', transition: cut })] }
  expect(normalizeStoredShowQueue()).toEqual({ version: 1, steps: [] })
  expect(normalizeStoredShowQueue(stored)).toEqual(stored)
  const upgraded = (steps: unknown) => ({ version: 2, queues: [queue('queue-1', { steps })], selectedQueueId: 'queue-1' })
  expect(normalizeShowQueueCollection()).toEqual(upgraded([]))
  expect(normalizeShowQueueCollection(stored)).toEqual(upgraded(stored.steps))
})

test('a hundred queues and a hundred steps pass', () => {
  const steps = Array.from({ length: 100 }, (_, index) => step({ id: String(index) }))
  expect(normalizeShowQueueCollection(collection(queues(100))).queues).toHaveLength(100)
  expect(normalizeShowQueue({ version: 1, steps }).steps).toHaveLength(100)
  expect(() => normalizeShowQueue({ version: 1, steps: [...steps, step()] })).toThrow()
})

const badSteps = [
  null,
  step({ id: '' }),
  step({ id: 'a'.repeat(257) }),
  step({ title: 'a'.repeat(101) }),
  step({ materialId: undefined }),
  step({ materialId: '' }),
  step({ overlaySlots: [1, 1] }),
  step({ overlaySlots: [0] }),
  step({ overlaySlots: [9] }),
  step({ overlaySlots: Array(2 ** 31) }),
  step({ advance: 'never' }),
  step({ durationMs: 99 }),
  step({ durationMs: 100.5 }),
  step({ durationMs: 3_600_001 }),
  step({ durationMs: '100' }),
  step({ loopMaterial: null }),
  step({ transition: null }),
  step({ transition: { type: 'cut', durationMs: 500 } }),
  step({ transition: { type: 'dissolve', durationMs: 600 } }),
  step({ transition: { type: 'toString', durationMs: 500 } }),
]

test.each([
  null,
  [],
  { version: 3 },
  { version: 1 },
  { version: 1, steps: [step(), step()] },
  { version: 1, steps: Array(2 ** 31) },
  ...badSteps.map((bad) => ({ version: 1, steps: [bad] })),
  collection([]),
  collection(queues(101)),
  collection([queue('b')]),
  collection([queue('a'), queue('a')]),
  collection([queue('a', { title: '  ' })]),
  collection([queue('a', { title: 'a'.repeat(101) })]),
  collection([queue('a', { color: '#abc' })]),
  collection([queue('a', { defaultNumber: 0 })]),
  collection([queue('a', { defaultNumber: 101 })]),
  collection([queue('a', { nextQueueId: undefined })]),
  collection([queue('a', { nextQueueId: 'a' })]),
  collection([queue('a', { nextQueueId: 'gone' })]),
  collection([queue('a', { nextQueueId: 'b' }), queue('b', { nextQueueId: 'a' })]),
  collection([queue('a'), queue('b', { nextQueueId: 'b' })]),
])('bad document %# is refused', (value) => {
  const refusal = { code: 'SHOW_QUEUE_INVALID', message: 'Не удалось прочитать шаги очереди.' }
  expect(() => normalizeStoredShowQueue(value)).toThrow(expect.objectContaining(refusal))
})
