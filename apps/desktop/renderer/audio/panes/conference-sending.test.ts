import { expect, test, vi } from 'vitest'
import { initialAudioGraph } from '#domain/audio/initial-audio-graph.ts'
import { conferenceView, setConferenceSending } from './conference-sending.ts'

const one = { id: 'a', label: 'ЛИР Darave' }
const other = { id: 'b', label: 'ЛИР Darave (2)' }
const hall = { id: 'default', label: 'ЛИР Darave' }

function stateOf(enabled: boolean, deviceId: string) {
  const state = initialAudioGraph()
  return { ...state, routes: { ...state.routes, conference: { ...state.routes.conference, enabled, deviceId } } }
}

test.each([
  [false, '', [hall], undefined, 'Виртуальный вход не обнаружен', false],
  [false, '', [one], undefined, 'Готов к включению', true],
  [false, '', [one, other], undefined, 'Выберите вход для отправки', false],
  [true, 'b', [one, other], undefined, 'Отправка включена', true],
  [true, 'gone', [one, other], undefined, 'Выбранный вход недоступен', false],
  [true, 'a', [one], 'unavailable', 'Отправка недоступна — проверьте виртуальный вход', true],
] as const)('sending %s to "%s" with %j reads right', (enabled, deviceId, devices, output, status, canEnable) => {
  const view = conferenceView(stateOf(enabled, deviceId), devices, output && { status: output, requestedDeviceId: deviceId })
  expect(view).toMatchObject({ status, canEnable, active: status === 'Отправка включена' })
})

test('the only device is chosen before sending begins, and none is guessed among two', async () => {
  const calls: unknown[] = []
  const graph = {
    snapshot: () => stateOf(false, ''),
    selectOutputDevice: vi.fn(async (...args: unknown[]) => void calls.push(args)),
    setDestinationEnabled: vi.fn(async (...args: unknown[]) => void calls.push(args)),
  }
  await setConferenceSending(graph as never, true, [one])
  expect(calls).toEqual([
    ['a', 'conference'],
    ['conference', true],
  ])
  await expect(setConferenceSending(graph as never, true, [one, other])).rejects.toThrow('Выберите доступный вход')
})
