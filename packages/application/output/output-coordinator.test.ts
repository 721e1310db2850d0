import { expect, test } from 'vitest'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'
import { createOutputCoordinator } from './output-coordinator.ts'
import { playedDisplay, playWindow, programRecord } from './played-displays.ts'

function setUp(options: { readonly strictTarget?: boolean; readonly beforeAttach?: () => Promise<unknown> } = {}) {
  let displays: readonly DisplayRecord[] = [playedDisplay('1', { primary: true }), playedDisplay('2'), playedDisplay('3')]
  const window = playWindow(() => displays)
  const output = createOutputCoordinator({ adapter: window.adapter, now: () => 0, ...options })
  const events: string[] = []
  output.subscribe(({ type, reason }) => events.push([type.slice(7, -3), reason].filter(Boolean).join(' ')))
  return { ...window, output, events, change: (next: readonly DisplayRecord[]) => (displays = next) }
}

test('a window opens on the wanted display, shows rising revisions only, and closes', async () => {
  const { output, events, log, shown } = setUp()
  expect(await output.attach('3')).toMatchObject({ state: 'ready', displayId: '3' })
  expect(await output.present(programRecord(4))).toBe(true)
  expect(await output.present(programRecord(4))).toBe(false)
  expect(shown).toHaveLength(1)
  expect(await output.attach('')).toMatchObject({ state: 'presenting', displayId: '3', revision: 4 })
  expect(await output.detach()).toMatchObject({ state: 'detached', displayId: '', revision: 0 })
  expect(await output.present(programRecord(5))).toBe(false)
  expect(log).toEqual(['open 3', 'show 3', 'cover none', 'close window'])
  expect(events).toEqual(['display.attaching', 'display.ready', 'revision.presented', 'display.detaching', 'display.detached'])
})

test.each([
  [true, 'lost', ''],
  [false, 'ready', '2'],
])('with strictTarget %s a missing display leaves the output %s', async (strictTarget, state, displayId) => {
  const { output } = setUp({ strictTarget })
  expect(await output.attach('9')).toMatchObject({ state, displayId })
  // The operator's own display carries a program only when it is known to be an external one.
  expect(await output.attach('1')).toMatchObject({ state, displayId })
})

test('who detaches never waits for a picture that does not come, and only the newest of two attaches opens a window', async () => {
  const { output, hold, log } = setUp()
  await output.attach('2')
  hold()
  const presented = output.present(programRecord(1))
  await Promise.resolve()
  const detached = output.detach()
  expect(await presented).toBe(false)
  expect(await detached).toMatchObject({ state: 'detached' })

  log.length = 0
  const release = hold()
  const attaches = [output.attach('2'), output.attach('3')]
  release()
  await Promise.all(attaches)
  expect(log).toEqual(['open 3', 'show 3'])
})

test('overlays that change quickly are sent as the newest state, and wait for a window', async () => {
  const { output, hold, log } = setUp()
  const state = (revision: number): OverlayState => ({ revision, sessionGeneration: 1, slots: [] })
  expect(await output.updateOverlays(state(1))).toBe(false)
  await output.attach('2')
  log.length = 0
  const release = hold()
  const sent = [2, 3, 4, 5].map((revision) => output.updateOverlays(state(revision)))
  await Promise.resolve()
  release()
  await Promise.all(sent)
  expect(log.at(-1)).toBe('overlays 5')
  expect(log.length).toBeLessThanOrEqual(2)
})

test('a display that goes away is told and taken again when it returns', async () => {
  const { output, events, change } = setUp({ strictTarget: true })
  await output.attach('2')
  events.length = 0
  // It repeats the operator's for a moment.
  change([playedDisplay('1', { primary: true }), playedDisplay('2', { internal: true })])
  expect(await output.reconcileDisplays('display-metrics-changed')).toMatchObject({ state: 'ready' })
  change([playedDisplay('1', { primary: true })])
  expect(await output.reconcileDisplays('display-removed')).toMatchObject({ state: 'lost' })
  change([playedDisplay('1', { primary: true }), playedDisplay('2')])
  expect(await output.reconcileDisplays('display-added')).toMatchObject({ state: 'ready', displayId: '2' })
  expect(events).toEqual([
    'display.metrics display-metrics-changed',
    'display.lost display-removed',
    'display.attaching',
    'display.lost display-unavailable',
    'display.attaching',
    'display.ready',
  ])
})

test('a window that somebody closed is opened again', async () => {
  const { output, adapter, log } = setUp()
  await output.attach('2')
  log.length = 0
  adapter.retarget = async () => false
  expect(await output.reconcileDisplays('window-closed')).toMatchObject({ state: 'ready', displayId: '2' })
  expect(log).toEqual(['close window', 'open 2', 'show 2'])
})

test('a window that can not be opened is a lost output, not a failure', async () => {
  const { output, adapter } = setUp()
  adapter.commit = () => Promise.reject(new Error('no window'))
  expect(await output.attach('2')).toMatchObject({ state: 'lost', displayId: '' })
  const silent = setUp({ beforeAttach: () => Promise.reject(new Error('no sound')) })
  await expect(silent.output.attach('2')).rejects.toThrow('no sound')
  expect(silent.output.snapshot().state).toBe('lost')
})
