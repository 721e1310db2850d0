import { expect, test } from 'vitest'
import { watchUsualOutput } from './watch-usual-output.ts'

test('each other device that the computer chooses is told once, and no restart of the sound server', async () => {
  const mediaDevices = new EventTarget()
  let title = 'Зал'
  const told: unknown[] = []
  const window = { navigator: { mediaDevices }, lyrSound: { usualOutput: async () => ({ title, twin: 0 }) } }
  watchUsualOutput(window as never, (name) => told.push(name))
  for (title of ['Зал', '', 'Зал', 'Телефон', 'Телефон', 'Зал']) {
    mediaDevices.dispatchEvent(new Event('devicechange'))
    await new Promise(setImmediate)
  }
  expect(told).toEqual(['Телефон', 'Зал'])
})
