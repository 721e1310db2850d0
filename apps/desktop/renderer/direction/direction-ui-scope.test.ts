import { expect, test } from 'vitest'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { createDirectionUiScope } from './direction-ui-scope.ts'

const aMoment = () => new Promise((resolve) => setTimeout(resolve))

function setUp() {
  const endings: ((error?: Error) => void)[] = []
  const handle = () =>
    new Promise<void>((resolve, reject) => endings.push((error) => (error === undefined ? resolve() : reject(error))))
  const bridge = new Proxy({}, { get: () => ({ handle }) }) as StudioBridge
  const { bridge: desk, ...scope } = createDirectionUiScope({ bridge })
  return { ...scope, endings, press: (type: string) => desk.sceneCommands.handle({ type }) }
}

test('the operator is answered when also what he pressed meanwhile is there, or never will be', async () => {
  const { endings, press, whenAnswered } = setUp()
  const card = press('scene.preview.assign.v1')
  let isAnswered = false
  const answered = whenAnswered().then(() => (isAnswered = true))
  void press('scene.preview.assign.v1')
  endings[0]?.(new Error('Видеовход отключён.'))
  await expect(card).rejects.toThrow('Видеовход отключён.')
  await aMoment()
  expect(isAnswered).toBe(false)
  endings[1]?.()
  await answered
})

test('whoever waits for the takes of the operator waits for the newest, and for no card that does not come', async () => {
  const { endings, press, whenTaken } = setUp()
  void press('scene.preview.assign.v1')
  void press('scene.take.v1')
  let isTaken = false
  const taken = whenTaken().then(() => (isTaken = true))
  void press('scene.take.v1')
  endings[1]?.()
  await aMoment()
  expect(isTaken).toBe(false)
  endings[2]?.()
  await taken
})
