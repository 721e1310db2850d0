import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OverlayEvent } from '#contracts/overlay/overlay-event.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createOverlayCoordinator } from './overlay-coordinator.ts'

beforeEach(() => void vi.useFakeTimers({ now: 100_000 }))
afterEach(() => void vi.useRealTimers())

function setUp({ scope = 'studio' as 'studio' | 'stream', cameras = ['cam'] } = {}) {
  const project = {
    token: 1,
    document: {
      workspace: { materials: cameras.map((id) => ({ id, kind: 'capture' })), overlays: [], streamScene: {} },
    } as unknown as ProjectDocument,
  }
  let kept: readonly object[] = []
  const overlays = createOverlayCoordinator({
    scope,
    projectCoordinator: {
      snapshot: () => project.document,
      updateActive: (mutate) => mutate(project.document),
      sessionToken: () => project.token,
    },
    ...(scope === 'studio' && { definitionStore: { get: () => kept, set: (list) => void (kept = list) } }),
  })
  const events: OverlayEvent[] = []
  overlays.subscribe((event) => void events.push(event))
  const put = (slot: number, overlay: object) => overlays.handle({ type: 'overlay.slot.put.v1', slot, overlay })
  const act = (name: string, slot: number) => overlays.handle({ type: `overlay.slot.${name}.v1`, slot })
  const visible = () => overlays.diagnostics().visibleSlots
  return { overlays, project, events, put, act, visible, kept: () => kept }
}

const clip = (fields = {}) => ({ kind: 'video', source: '/clip.mp4', duration: 60, ...fields })

test('a clip leaves when its range ends, counted from its start, also when the range changes meanwhile', () => {
  const { overlays, put, act, visible, events } = setUp()
  put(1, clip({ trimStart: 2, trimEnd: 7 }))
  act('show', 1)
  vi.advanceTimersByTime(3_000)
  act('restart', 1)
  vi.advanceTimersByTime(4_999)
  expect(visible()).toEqual([1])
  vi.advanceTimersByTime(1)
  expect(visible()).toEqual([])
  expect(events.at(-1)?.type).toBe('overlay.visibility.changed.v1')

  act('show', 1)
  vi.advanceTimersByTime(3_000)
  put(1, clip({ trimStart: 2, trimEnd: 10 }))
  vi.advanceTimersByTime(4_999)
  expect(visible()).toEqual([1])
  vi.advanceTimersByTime(1)
  expect(visible()).toEqual([])

  // Pages read a clip's place from the time of day, the clip itself goes on as if nothing had happened.
  act('show', 1)
  vi.advanceTimersByTime(3_000)
  vi.setSystemTime(Date.now() + 600_000)
  expect(Date.now() - overlays.snapshot().slots[0]!.startedAt).toBe(3_000)
  vi.advanceTimersByTime(4_999)
  expect(visible()).toEqual([1])
  vi.advanceTimersByTime(1)
  expect(visible()).toEqual([])

  for (const endless of [clip({ loop: true }), clip({ duration: 0 })]) {
    put(1, endless)
    act('show', 1)
    vi.advanceTimersByTime(1e9)
    expect(visible()).toEqual([1])
  }
  // Another clip in its place has only just begun.
  put(1, clip({ source: '/other.mp4', duration: 2 }))
  vi.advanceTimersByTime(1_999)
  expect(visible()).toEqual([1])
  vi.advanceTimersByTime(1)
  expect(visible()).toEqual([])
})

test('a repeating clip that shall repeat no more plays its round to the end', () => {
  const { overlays, put, act, visible } = setUp()
  put(1, clip({ loop: true }))
  act('show', 1)
  vi.advanceTimersByTime(130_000)
  put(1, clip())
  expect(Date.now() - overlays.snapshot().slots[0]!.startedAt).toBe(10_000)
  vi.advanceTimersByTime(49_999)
  expect(visible()).toEqual([1])
  vi.advanceTimersByTime(1)
  expect(visible()).toEqual([])
})

test('of clips in one group only the newest is shown, everything else stays', () => {
  const { overlays, put, act, visible } = setUp()
  put(1, {})
  for (const slot of [2, 5]) put(slot, clip())
  put(3, clip({ exclusiveGroup: '' }))
  for (const slot of [1, 5, 3, 2]) act('show', slot)
  expect(visible()).toEqual([1, 2, 3])

  const showAll = (slots: readonly number[]) => overlays.handle({ type: 'overlay.slots.show.v1', slots })
  expect(() => showAll([2, 5])).toThrow(expect.objectContaining({ code: 'OVERLAY_GROUP_EXCLUSIVE_CONFLICT' }))
  expect(() => showAll([1, 8])).toThrow(expect.objectContaining({ code: 'OVERLAY_GROUP_SLOT_MISSING' }))
  vi.advanceTimersByTime(10)
  const { state } = showAll([5, 1])
  expect([0, 4].map((index) => state.slots[index]?.startedAt)).toEqual([100_010, 100_010])
  expect(visible()).toEqual([1, 3, 5])
})

test('what is only live never reaches the store, and ends with the project', () => {
  const { overlays, project, put, act, visible, kept } = setUp()
  put(2, { text: 'a', visible: true, startedAt: 5 })
  act('show', 2)
  act('restart', 2)
  overlays.handle({ type: 'overlay.slot.preview.v1', slot: 2, patch: { x: 10 } })
  expect(overlays.snapshot().slots[1]).toMatchObject({ text: 'a', x: 10, visible: true, startedAt: 100_000, effectRevision: 1 })
  expect(kept()).toEqual([expect.objectContaining({ slot: 2, text: 'a', x: 50 })])
  expect(kept()[0]).not.toHaveProperty('startedAt')

  project.token = 2
  expect(overlays.snapshot().slots[1]).toMatchObject({ text: 'a', x: 50, visible: false, startedAt: 0, effectRevision: 0 })
  expect(visible()).toEqual([])
  expect(() => overlays.handle({ type: 'overlay.hide-all.v1', sessionGeneration: 1 })).toThrow(
    expect.objectContaining({ code: 'OVERLAY_PROJECT_REPLACED' }),
  )
})

test('a capture can be shown only while its project has it', () => {
  const { overlays, project, put, act, visible } = setUp()
  put(4, { kind: 'capture', source: { materialId: 'cam' } })
  act('show', 4)
  project.document.workspace.materials = []
  expect(overlays.hideCaptureMaterials(['other'])).toBeUndefined()
  expect(overlays.hideCaptureMaterials(['cam'])?.type).toBe('overlay.visibility.changed.v1')
  expect(overlays.hideCaptureMaterials(['cam'])?.type).toBe('overlay.source.unavailable.v1')
  expect(visible()).toEqual([])
  expect(overlays.snapshot().slots[3]?.sourceAvailable).toBe(false)
  expect(() => act('show', 4)).toThrow(expect.objectContaining({ code: 'OVERLAY_CAPTURE_SOURCE_MISSING' }))
})

test('a copy goes into the first free slot, and nowhere when all are taken', () => {
  const { put, act } = setUp()
  for (const slot of [1, 2, 3]) put(slot, { name: 'Тема' })
  const event = act('duplicate', 3)
  expect(event).toMatchObject({ type: 'overlay.definition.changed.v1', sourceSlot: 3, targetSlot: 4 })
  expect(event.state.slots[3]).toMatchObject({ name: 'Тема — копия', visible: false })
  for (const slot of [5, 6, 7, 8]) put(slot, {})
  expect(act('duplicate', 3).type).toBe('overlay.command.ignored.v1')
})

test('a repeated command is answered and not run again', () => {
  const { overlays, events, put } = setUp()
  put(1, {})
  const command = { type: 'overlay.slot.restart.v1', slot: 1, commandId: 'a', createdAt: 'now' }
  const first = overlays.handle(command)
  expect(overlays.handle({ ...command, createdAt: 'later' })).toEqual(first)
  expect(events.map(({ revision }) => revision)).toEqual([0, 1, 2])
  expect(() => overlays.handle({ ...command, slot: 2 })).toThrow(expect.objectContaining({ code: 'COMMAND_ID_CONFLICT' }))
})

test('the overlays of the stream are four, and belong to the project', () => {
  const { overlays, project, put } = setUp({ scope: 'stream' })
  put(4, { text: 'a' })
  expect(project.document.workspace.streamScene.overlays).toMatchObject([{ slot: 4, text: 'a' }])
  expect(overlays.snapshot().slots).toHaveLength(4)
  expect(() => put(5, {})).toThrow('OVERLAY_SLOT_INVALID')
})

test('a clip whose removal can not be saved still ends', () => {
  const { project, put, act, visible, overlays } = setUp({ scope: 'stream' })
  put(1, clip({ trimEnd: 5 }))
  act('show', 1)
  const { workspace } = project.document
  Object.defineProperty(workspace, 'streamScene', { value: workspace.streamScene, writable: false })
  expect(() => act('remove', 1)).toThrow()
  vi.advanceTimersByTime(5_000)
  expect(visible()).toEqual([])
  overlays.dispose()
  expect(() => act('show', 1)).toThrow('OVERLAY_COORDINATOR_DISPOSED')
})
