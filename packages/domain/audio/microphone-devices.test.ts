/*
 * Checks how raw device labels become the operator's words, and which choices and which name in
 * use come out of a device list.
 */
import { expect, test } from 'vitest'
import { microphoneChoices, readableMicrophone } from './microphone-devices.ts'

const input = (deviceId: string, label = '', groupId = '') => ({ deviceId, label, groupId })

test.each([
  ['Default - MacBook Pro Microphone', 'Встроенный микрофон MacBook Pro'],
  ['Анна’s MacBook Air Microphone', 'Встроенный микрофон Анна’s MacBook Air'],
  ['По умолчанию — iPhone Microphone', 'Микрофон iPhone'],
  ['Built-in Microphone', 'Встроенный микрофон'],
  ['Микрофон MacBook Pro (Built-in)', 'Встроенный микрофон MacBook Pro'],
  ['Default', 'Системный микрофон'],
  ['Shure MV7', 'Shure MV7'],
])('%s is called %s', (label, readable) => expect(readableMicrophone(label)).toBe(readable))

test('the studio’s own device is no microphone, and one that is gone stays chosen', () => {
  // The default entry and "a" share group "g", which is how the last expectation gets from
  // "default" to Shure. The studio's own device is filtered out before numbering, so the
  // unlabelled "b" is number 2, not 3.
  const devices = [input('default', 'Default', 'g'), input('own', 'ЛИР Darave'), input('a', 'Shure', 'g'), input('b')]
  expect(microphoneChoices(devices, 'gone')).toEqual({
    choices: [
      { id: 'default', label: 'Системный микрофон — автоматически' },
      { id: 'a', label: 'Shure' },
      { id: 'b', label: 'Аудиовход 2 — название недоступно без разрешения' },
      { id: 'gone', label: 'Выбранный микрофон не подключён', isMissing: true },
    ],
    used: 'Устройство ещё не определено',
  })
  expect(microphoneChoices(devices, 'default').used).toBe('Shure')
})
