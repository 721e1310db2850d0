import { expect, test } from 'vitest'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { createDirectionUiScope } from './direction-ui-scope.ts'

test('the operator is answered when also what he pressed meanwhile is there, or never will be', async () => {
  const endings: ((error?: Error) => void)[] = []
  const handle = () =>
    new Promise<void>((resolve, reject) => endings.push((error) => (error === undefined ? resolve() : reject(error))))
  const bridge = new Proxy({}, { get: () => ({ handle }) }) as StudioBridge
  const { bridge: desk, whenAnswered } = createDirectionUiScope({ bridge })
  const card = desk.sceneCommands.handle({})
  let isAnswered = false
  const answered = whenAnswered().then(() => (isAnswered = true))
  void desk.sceneCommands.handle({})
  endings[0]?.(new Error('Видеовход отключён.'))
  await expect(card).rejects.toThrow('Видеовход отключён.')
  await new Promise((resolve) => setTimeout(resolve))
  expect(isAnswered).toBe(false)
  endings[1]?.()
  await answered
})
