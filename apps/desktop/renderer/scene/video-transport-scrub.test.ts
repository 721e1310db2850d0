// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { bindVideoTransportScrub, holdsVideoProgress } from './video-transport-scrub.ts'

test('a search sends one place at a time, always the newest, and lets go once', async () => {
  const range = document.createElement('input')
  Object.assign(range, { type: 'range', min: '0', max: '100', step: '0.001' })
  const sought: number[] = []
  let arrive: () => void = () => {}
  const onRelease = vi.fn()
  let film: string | null = 'film'
  const unbind = bindVideoTransportScrub({
    range,
    getMaterialId: () => film,
    seek: (seconds) => new Promise<void>((resolve) => ((arrive = resolve), sought.push(seconds))),
    onRelease,
    report: () => expect.unreachable(),
  })
  const settled = () => new Promise((resolve) => setTimeout(resolve))
  const moveTo = (value: number, type = 'input') => {
    range.value = String(value)
    range.dispatchEvent(new Event(type))
  }

  const usedBefore = document.body.appendChild(document.createElement('button'))
  range.dispatchEvent(new PointerEvent('pointerdown', { pointerId: 1 }))
  usedBefore.dispatchEvent(new FocusEvent('blur'))
  await settled()
  expect(holdsVideoProgress(range, 'film')).toBe(true)
  for (const value of [10, 20, 30]) moveTo(value)
  expect(sought).toEqual([10])
  arrive()
  await settled()
  expect(sought).toEqual([10, 30])

  window.dispatchEvent(new PointerEvent('pointerup', { pointerId: 1 }))
  moveTo(30, 'change')
  await settled()
  expect([holdsVideoProgress(range, 'film'), onRelease.mock.calls.length]).toEqual([true, 0])
  arrive()
  await settled()
  expect([sought, holdsVideoProgress(range, 'film'), onRelease.mock.calls.length]).toEqual([[10, 30], false, 1])

  // Another material came onto the stage during the drag.
  range.dispatchEvent(new PointerEvent('pointerdown', { pointerId: 2 }))
  moveTo(40)
  film = null
  moveTo(50)
  arrive()
  await settled()
  expect([sought.at(-1), holdsVideoProgress(range, 'film')]).toEqual([40, false])
  unbind()
})
