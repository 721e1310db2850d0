import { expect, test } from 'vitest'
import type { Display } from '../shell.ts'
import { matchingDisplay, watchDisplays } from './displays.ts'

function display(id: number, x: number, width = 1920): Display {
  const bounds = { x, y: 0, width, height: 1080 }
  const size = { width, height: 1080 }
  return { id, label: `${id}`, size, bounds, workArea: bounds, primary: x === 0, scaleFactor: 1, rotation: 0, internal: false }
}

const desk = display(1, 0)
const hall = display(2, 1920, 1280)
const laptop = { ...hall, internal: true }

test.each([
  ['lies wholly on one', { x: 2000, y: 0, width: 100, height: 100 }, hall],
  ['lies mostly on one', { x: 1500, y: 0, width: 800, height: 100 }, desk],
  ['lies beside all', { x: 4000, y: 0, width: 100, height: 100 }, hall],
  ['lies where a laptop shows the same', hall.bounds, hall],
])('a rectangle that %s belongs to it or to the nearest', (_, rectangle, expected) => {
  expect(matchingDisplay([desk, laptop, hall], rectangle)).toBe(expected)
})

test('tells what came, went and changed, and still answers when the last cable is out', async () => {
  let now: readonly Display[] = [desk, hall]
  let change = () => {}
  const displays = await watchDisplays({
    list: async () => now,
    onChange: (changed) => (change = changed),
    cursorPosition: async () => undefined,
  })
  const heard: string[] = []
  for (const name of ['display-added', 'display-removed', 'display-metrics-changed'] as const)
    displays.on(name, ({ id }) => heard.push(`${name} ${id}`))

  for (const next of [[display(1, 0, 1280), display(3, 1280)], []]) {
    now = next
    change()
    await new Promise(setImmediate)
  }
  expect(heard).toEqual([
    'display-removed 2',
    'display-added 3',
    'display-metrics-changed 1',
    'display-removed 1',
    'display-removed 3',
  ])
  expect(displays.all()).toEqual([])
  expect(displays.matching(desk.bounds).id).toBe(1)
})
