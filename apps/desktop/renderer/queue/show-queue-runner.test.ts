import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { normalizeShowQueueCollection, type ShowQueueStep } from '#contracts/queue/show-queue.ts'
import { createShowQueueRunner, type StepRun } from './show-queue-runner.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const step = (id: string, more: object = {}) => ({
  id,
  title: '',
  materialId: `film ${id}`,
  overlaySlots: [],
  advance: 'manual',
  durationMs: 3000,
  ...more,
})

const queuesOf = (...queues: readonly object[]) =>
  normalizeShowQueueCollection({ version: 2, selectedQueueId: 'a', queues }).queues

function setUp(...queues: readonly object[]) {
  const log: string[] = []
  let before = async () => {}
  let during: (step: ShowQueueStep, run: StepRun) => unknown = () => {}
  let take = async () => {}
  const runner = createShowQueueRunner({
    operatorHasTaken: () => take(),
    async execute(own, run) {
      log.push(own.id)
      run.retainStepResource(() => log.push(`${own.id} ends`))
      await before()
      run.programCommitted(own.materialId)
      await during(own, run)
      return own.materialId
    },
  })
  runner.setQueues(queuesOf(...queues))
  return {
    runner,
    log,
    beforeStep: (act: typeof before) => (before = act),
    duringStep: (act: typeof during) => (during = act),
    taking: (act: typeof take) => (take = act),
  }
}
const queue = (id: string, steps: readonly object[], nextQueueId: string | null = null) => ({ id, title: '', steps, nextQueueId })

test('steps follow by hand, by time and by the end of a film, and each film plays until the next is on air', async () => {
  const { runner, log } = setUp(
    queue('a', [step('1'), step('2', { advance: 'timed' }), step('3', { advance: 'ended' })], 'b'),
    queue('b', [step('4')]),
  )
  await runner.start('a')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(log).toEqual(['1'])
  await runner.next()
  await vi.advanceTimersByTimeAsync(2999)
  expect(log).toEqual(['1', '2', '1 ends'])
  await vi.advanceTimersByTimeAsync(1)
  await runner.materialEnded('film 2')
  expect(log.slice(3)).toEqual(['3', '2 ends'])
  await runner.materialEnded('film 3')
  expect([log.at(-2), runner.snapshot().queueId]).toEqual(['4', 'b'])
  await runner.next()
  expect([log.at(-1), runner.snapshot().state]).toEqual(['4 ends', 'complete'])
})

test('a film plays on under a step of overlays alone', async () => {
  const { runner, log } = setUp(queue('a', [step('1'), step('2', { materialId: null, overlaySlots: [1] }), step('3')]))
  await runner.start('a')
  await runner.next()
  expect(log).not.toContain('1 ends')
  await runner.next()
  expect(log.slice(-2)).toEqual(['3', '1 ends'])
})

test('a film that ends while its step is still being carried out is not waited for', async () => {
  const { runner, log, duringStep } = setUp(queue('a', [step('1', { advance: 'ended' }), step('2')]))
  duringStep(({ id }) => (id === '1' ? runner.materialEnded('film 1') : undefined))
  await runner.start('a')
  expect(log).toEqual(['1', '2', '1 ends'])
})

test('whoever takes something else to Program by hand stops the queue, and goes on with its next step when he likes', async () => {
  const { runner, log } = setUp(queue('a', [step('1', { advance: 'timed' }), step('2')]))
  await runner.start('a')
  await runner.observeProgram('film 1')
  expect(runner.snapshot().state).toBe('running')
  await runner.observeProgram('a photo')
  expect(runner.snapshot()).toMatchObject({
    state: 'idle',
    message: 'Очередь остановлена после смены материала на основном экране.',
  })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(log).toEqual(['1', '1 ends'])
  await runner.next()
  expect(log.at(-1)).toBe('2')
})

test('a step that fails twice holds up nobody, and has both tries again in the next run', async () => {
  const { runner, log, beforeStep } = setUp(queue('a', [step('1'), step('2'), step('3')]))
  beforeStep(async () => {
    if (log.at(-1) === '2') throw new Error('Материал этого шага недоступен.')
  })
  for (const _evening of ['first', 'second']) {
    log.length = 0
    await runner.start('a')
    for (const _press of ['to 2', '2 again', 'to 3', 'to the end']) await runner.next()
    expect(log.filter((word) => !word.endsWith('ends'))).toEqual(['1', '2', '2', '3'])
    expect(runner.snapshot().state).toBe('complete')
  }
})

test('a step that fails says why and is tried again, unless its material is on air; then the run goes on, into the next queue too', async () => {
  const { runner, log, beforeStep, duringStep } = setUp(queue('a', [step('1'), step('2')], 'b'), queue('b', [step('3')]))
  await runner.start('a')
  const fail = () => Promise.reject(new Error('Материал этого шага недоступен.'))
  beforeStep(fail)
  await runner.next()
  expect(runner.snapshot()).toMatchObject({ state: 'error', message: 'Материал этого шага недоступен.', canGoOn: true })
  expect(log).toEqual(['1', '2', '2 ends'])
  beforeStep(async () => {})
  duringStep(fail)
  await runner.next()
  duringStep(() => {})
  await runner.next()
  expect(log.filter((word) => !word.endsWith('ends'))).toEqual(['1', '2', '2', '3'])
  await runner.next()
  expect(runner.snapshot()).toMatchObject({ state: 'complete', canGoOn: false })
})

test('what the operator mends after a failure is played, be it the second one, and in the next queue too', async () => {
  const { runner, log, beforeStep } = setUp(queue('a', [step('1'), step('2')], 'b'), queue('b', [step('3')]))
  beforeStep(() => Promise.reject(new Error('Материал этого шага недоступен.')))
  await runner.start('a')
  await runner.next()
  beforeStep(async () => {})
  runner.setQueues(queuesOf(queue('a', [step('1')], 'b'), queue('b', [step('mended')])))
  for (const _press of ['1 again', 'to the next queue']) await runner.next()
  expect(log.filter((word) => !word.endsWith('ends'))).toEqual(['1', '1', '1', 'mended'])
})

test('a queue that has failed goes on by hand alone, also when the film of its step ends', async () => {
  const { runner, log, duringStep } = setUp(queue('a', [step('1', { advance: 'ended' }), step('2')]))
  duringStep(() => Promise.reject(new Error('Файл оверлея недоступен.')))
  await runner.start('a')
  await runner.materialEnded('film 1')
  expect([log, runner.snapshot().canGoOn]).toEqual([['1'], true])
})

test('what the operator is just taking stops a queue that would go on by itself', async () => {
  const { runner, log, taking } = setUp(queue('a', [step('1', { advance: 'timed' }), step('2')]))
  await runner.start('a')
  taking(() => runner.observeProgram('his own'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect([log, runner.snapshot().state]).toEqual([['1', '1 ends'], 'idle'])
})
