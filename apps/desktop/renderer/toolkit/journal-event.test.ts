import { expect, test } from 'vitest'
import { describeEvent } from './journal-event.ts'

test.each([
  ['a take', {}, 'Выполнен TAKE'],
  ['what comes back by itself', { restored: true }, 'Экран материала обновлён'],
])('the journal tells %s by its name', (_, fields, message) => {
  expect(describeEvent('scene', { type: 'scene.program.committed.v1', ...fields })?.message).toBe(message)
})
