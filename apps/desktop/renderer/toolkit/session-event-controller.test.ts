// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSessionEventController, type SessionEventController } from './session-event-controller.ts'

let send: (event: unknown) => void
let journal: SessionEventController

function open(limit?: number) {
  const group = {
    subscribe(listener: typeof send) {
      send = listener
      return () => {}
    },
  }
  journal = createSessionEventController({ window, bridge: { projectEvents: null }, ...(limit && { limit }) })
  return (source: string) => journal.attach(source, group)
}

const last = () => journal.snapshot().at(-1)

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  journal.dispose()
  vi.useRealTimers()
})

test('quick changes of the sound buses stay one entry', () => {
  open()('audioGraph')
  for (let time = 0; time < 10; time += 1) {
    send({ type: 'audio.graph.committed.v1', commandType: 'bus.volume' })
    vi.advanceTimersByTime(1000)
  }
  expect(last()).toMatchObject({ count: 10, message: 'Звуковые шины обновлены' })
  vi.advanceTimersByTime(2000)
  send({ type: 'audio.graph.committed.v1', commandType: 'bus.volume' })
  expect(last()).not.toHaveProperty('count')
})

test('a take that gave way to a newer one is no news', () => {
  open()('scene')
  const fail = (code: string) => send({ type: 'scene.take.failed.v1', error: { code, message: 'Нет.' } })
  fail('SCENE_SOURCE_NOT_READY')
  fail('SCENE_OPERATION_SUPERSEDED')
  expect(journal.snapshot().map(({ type }) => type)).toEqual(['session.started.v1', 'scene.take.failed.v1'])
})

test('a lost display is told once, unless it came back or another one is lost', () => {
  open()('output')
  const lost = (outputId: string) => send({ type: 'output.display.lost.v1', outputId, reason: 'attach-failed' })
  lost('main')
  lost('physical-1')
  lost('main')
  expect(last()).toMatchObject({ count: 2, message: 'Не удалось подключить внешний экран.', level: 'error' })
  send({ type: 'output.display.ready.v1', outputId: 'main' })
  lost('main')
  expect(last()).not.toHaveProperty('count')
})

test('a refused command is recorded under its subject, but only from this window', () => {
  open()
  const data = {
    type: 'lyr2-command-failed',
    detail: { source: 'lyr2:pdf:command', commandType: 'pdf.page', message: 'Страница не найдена.' },
  }
  window.dispatchEvent(new MessageEvent('message', { data, source: null }))
  expect(journal.snapshot()).toHaveLength(1)
  window.dispatchEvent(new MessageEvent('message', { data, source: window }))
  expect(last()).toMatchObject({ source: 'pdf', sourceLabel: 'PDF', type: 'command.failed.v1', message: 'Страница не найдена.' })
})

test.each([
  ['commercial', { type: 'update.available.v1' }, 'О программе и обновления', 'update available'],
  ['commercial', { type: 'support.sent.v1' }, 'Система', 'support sent'],
  ['scene', { type: 'scene.take.failed.v1', error: { message: 'x', cause: { code: 'ENOENT' } } }, 'Сцена', /^Файл не найден/],
  ['video', { type: 'video.position.changed.v1', purpose: 'clock-observation', error: { message: 'Сбой.' } }, 'Видео', 'Сбой.'],
  ['record', { type: 'record.failed.v1', reason: 'ENOSPC: write' }, 'Запись', /^На диске закончилось место/],
])('%s event %j is filed under %s', (source, event, sourceLabel, message) => {
  open()(source)
  send(event)
  expect(last()).toMatchObject({ sourceLabel, message: expect.stringMatching(message) as string })
})

test('a failure that no sentence fits keeps the words it came with', () => {
  open()('player')
  send({ type: 'player.failed.v1', message: 'Unable to decode audio data' })
  expect(last()?.details).toEqual({ message: 'Unable to decode audio data' })
})

test('a failure outlives the news that came after it', () => {
  open(3)('video')
  send({ type: 'video.failed.v1', error: { message: 'Нет файла.' } })
  for (let count = 0; count < 5; count += 1) send({ type: 'video.ready.v1' })
  expect(journal.snapshot().map(({ type }) => type)).toEqual(['video.failed.v1', 'video.ready.v1', 'video.ready.v1'])
})

test('a playing video fills no journal, and the oldest entries give way', () => {
  open(3)('video')
  send({ type: 'video.position.changed.v1', purpose: 'clock-observation' })
  expect(journal.snapshot()).toHaveLength(1)
  for (let count = 0; count < 5; count += 1) send({ type: 'video.ready.v1' })
  expect(journal.snapshot().map(({ sequence }) => sequence)).toEqual([4, 5, 6])
  journal.clear()
  expect(journal.snapshot()).toMatchObject([{ sequence: 7, message: 'Журнал очищен' }])
})

test('a listener that fails keeps the entry from nobody', () => {
  open()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const heard = vi.fn()
  journal.subscribe(() => {
    throw new Error('broken')
  })
  journal.subscribe(heard)
  document.dispatchEvent(
    new CustomEvent('lyr-runtime-error', { detail: { source: 'project', message: 'Диск полон.', code: 'FULL' } }),
  )
  expect(heard).toHaveBeenCalledWith(
    expect.objectContaining({ source: 'project', message: 'Диск полон.', details: { code: 'FULL' } }),
  )
})
