import { expect, test } from 'vitest'
import { normalizeShowQueueCollection } from '#contracts/queue/show-queue.ts'
import { copyShowQueue, moveShowQueue, removeShowQueue } from './show-queue-edits.ts'
import { canAdvanceOnEnd, canLoopShowQueueMaterial, hasShowQueueAction } from './show-queue-step.ts'

const step = { id: 's', title: '', materialId: 'm', overlaySlots: [], advance: 'manual', durationMs: 3000 }
const queue = (id: string, more: object = {}) => ({ id, title: '', steps: [step], nextQueueId: null, ...more })
const collection = (selectedQueueId: string, ...queues: object[]) =>
  normalizeShowQueueCollection({ version: 2, queues, selectedQueueId })

function counter() {
  let count = 0
  return () => `new-${++count}`
}

test('a removed queue leaves the others with their numbers and without links to it', () => {
  const before = collection('b', queue('a', { nextQueueId: 'b' }), queue('b'), queue('c'))
  const after = removeShowQueue(before, 'b', counter())
  expect(after.queues).toMatchObject([
    { id: 'a', nextQueueId: null, defaultNumber: 1 },
    { id: 'c', defaultNumber: 3 },
  ])
  expect(after.selectedQueueId).toBe('c')
  expect(removeShowQueue(after, 'c', counter()).selectedQueueId).toBe('a')
  expect(removeShowQueue(after, 'a', counter()).selectedQueueId).toBe('c')
  expect(removeShowQueue(before, 'gone', counter())).toBe(before)
})

test('queues without a title are known by the same number wherever they are moved', () => {
  const moved = moveShowQueue(collection('a', queue('a'), queue('b'), queue('c')), 2, 0)
  expect(moved.queues.map(({ id, defaultNumber }) => [id, defaultNumber])).toEqual([
    ['c', 3],
    ['a', 1],
    ['b', 2],
  ])
})

test('an empty queue takes the place of the last', () => {
  const empty = { id: 'new-1', title: '', steps: [], nextQueueId: null }
  expect(removeShowQueue(collection('a', queue('a')), 'a', counter())).toEqual({
    version: 2,
    queues: [empty],
    selectedQueueId: 'new-1',
  })
})

test('a copy stands behind its queue, has its own ids and the first free number', () => {
  const before = collection(
    'a',
    queue('a', { defaultNumber: 1 }),
    queue('b', { defaultNumber: 2, color: '#123456', nextQueueId: 'c' }),
    queue('c', { defaultNumber: 4 }),
  )
  const after = copyShowQueue(before, 'b', counter())
  expect(after.queues.map(({ id }) => id)).toEqual(['a', 'b', 'new-1', 'c'])
  expect(after.queues[2]).toMatchObject({
    title: 'Очередь 2 — копия',
    defaultNumber: 3,
    color: '#123456',
    nextQueueId: 'c',
    steps: [{ id: 'new-2', materialId: 'm' }],
  })
  expect(after.selectedQueueId).toBe('new-1')
})

test.each([
  ['Начало', 'Начало — копия'],
  ['a'.repeat(100), `${'a'.repeat(92)} — копия`],
  [`${'a'.repeat(91)} ${'a'.repeat(8)}`, `${'a'.repeat(91)} — копия`],
])('the copy of "%s" is called "%s"', (title, expected) => {
  expect(copyShowQueue(collection('a', queue('a', { title })), 'a', counter()).queues[1]?.title).toBe(expected)
})

test('nothing is copied into a full collection', () => {
  const full = collection('q0', ...Array.from({ length: 100 }, (_, index) => queue(`q${index}`)))
  expect(copyShowQueue(full, 'q0', counter())).toBe(full)
  expect(copyShowQueue(full, 'gone', counter())).toBe(full)
})

test.each([
  [{ kind: 'video' }, true, true],
  [{ kind: 'audio', settings: { loop: false } }, true, false],
  [{ kind: 'video', settings: { pingPong: true } }, false, true],
  [{ kind: 'audio', settings: { loop: true } }, false, false],
  [{ kind: 'image' }, false, false],
  [undefined, false, false],
])('%j ends by itself: %s, runs on in a timed step: %s', (material, ends, loops) => {
  expect(canAdvanceOnEnd(material)).toBe(ends)
  expect(canLoopShowQueueMaterial({ advance: 'timed' }, material)).toBe(loops)
  expect(canLoopShowQueueMaterial({ advance: 'manual' }, material)).toBe(false)
})

test('a step does something when it takes a material or shows an overlay', () => {
  expect(hasShowQueueAction({ materialId: 'm', overlaySlots: [] })).toBe(true)
  expect(hasShowQueueAction({ materialId: null, overlaySlots: [1] })).toBe(true)
  expect(hasShowQueueAction({ materialId: null, overlaySlots: [] })).toBe(false)
})
