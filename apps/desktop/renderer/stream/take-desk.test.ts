// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createTakeDesk, type TakeDesk } from './take-desk.ts'

/** A desk with nothing on its stages, in a project that can be replaced. */
function openDesk() {
  const button = document.createElement('button')
  let session = 'project'
  const desk: TakeDesk = createTakeDesk({
    button,
    label: 'TAKE →',
    getSession: () => session,
    words: { takeBack() {} },
    paint: () => desk.paintButton(true),
    offerKeys() {},
  })
  return { desk, button, openProject: () => void (session = 'next project') }
}

test('only the newest choice can be in trouble', async () => {
  const { desk } = openDesk()
  const choices = ['older', 'newer'].map((name) => desk.choose(Promise.reject(new Error(name))))
  expect(await Promise.allSettled(choices)).toEqual([
    { status: 'fulfilled', value: undefined },
    { status: 'rejected', reason: new Error('newer') },
  ])
})

test.each([
  ['is sent once, behind it', false, ['picked', 'taken']],
  ['is given up with its project', true, ['picked']],
])('a take right after a source was picked %s', async (_, isReplaced, steps) => {
  const { desk, button, openProject } = openDesk()
  const seen: string[] = []
  const picked = desk.pick(Promise.resolve(), async () => seen.push('picked'))
  expect(button.disabled).toBe(false)
  const take = () => desk.take(async () => seen.push('taken'))
  const taken = [take(), take()]
  expect([button.textContent, button.disabled]).toEqual(['Подготовка…', true])
  if (isReplaced) openProject()
  await picked
  expect(await Promise.all(taken)).toEqual([!isReplaced, false])
  expect(seen).toEqual(steps)
})

test('no take waits for a source that was picked before something else, or in another project', async () => {
  const { desk, openProject } = openDesk()
  const pick = () => void desk.pick(new Promise(() => {}), async () => {})
  pick()
  await desk.choose(Promise.resolve())
  expect(await desk.take(async () => {})).toBe(true)
  pick()
  openProject()
  expect(await desk.take(async () => {})).toBe(true)
  expect(desk.choices()).toBe(3)
})
