import { expect, test } from 'vitest'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createOverlayCommandHandler, type PrepareOverlay } from './overlay-command-handler.ts'
import { createOverlayCoordinator } from './overlay-coordinator.ts'

function setUp(prepareAsset?: PrepareOverlay) {
  const project = { token: 1 }
  let kept: readonly object[] = [
    { slot: 1, kind: 'video', source: '/a.mov', duration: 9 },
    { slot: 2, text: 'a' },
  ]
  const coordinator = createOverlayCoordinator({
    projectCoordinator: {
      snapshot: () => ({ workspace: { materials: [] } }) as unknown as ProjectDocument,
      updateActive: () => {},
      sessionToken: () => project.token,
    },
    definitionStore: { get: () => kept, set: (list) => void (kept = list) },
  })
  const handler = createOverlayCommandHandler({ coordinator, prepareAsset })
  let ids = 0
  const send = (type: string, fields = {}) =>
    handler.handle({ type: `overlay.${type}.v1`, commandId: `c${++ids}`, createdAt: 'now', ...fields })
  return { coordinator, project, send }
}

const converted = { source: { uri: 'external-file:overlay-video-1', lastKnownPath: '/a.mp4' } }
const convert: PrepareOverlay = async (overlay) => ({ ...(overlay as object), ...converted })

test.each([
  ['slot.show', { slot: 1 }],
  ['slots.show', { slots: [1] }],
])('what "%s" shows is stored with the file that was prepared for it', async (type, fields) => {
  const { coordinator, send } = setUp(convert)
  const { state } = await send(type, fields)
  expect(state.slots[0]).toMatchObject({ ...converted, visible: true })
  expect(coordinator.diagnostics().visibleSlots).toEqual([1])
})

test('nothing is shown that changed, was hidden or lost its project while it was prepared', async () => {
  let meanwhile: () => unknown = () => {}
  const { coordinator, project, send } = setUp(async (overlay, purpose) => {
    if (purpose === 'show') await meanwhile()
    return overlay
  })
  const cases = [
    [() => send('slot.hide', { slot: 1 }), 'OVERLAY_DEFINITION_REPLACED'],
    [() => send('hide-all'), 'OVERLAY_DEFINITION_REPLACED'],
    [() => send('slot.put', { slot: 1, overlay: { text: 'b' } }), 'OVERLAY_DEFINITION_REPLACED'],
    [() => (project.token = 2), 'OVERLAY_PROJECT_REPLACED'],
  ] as const
  for (const [change, code] of cases) {
    meanwhile = change
    await expect(send('slot.show', { slot: 1 })).rejects.toMatchObject({ code })
    expect(coordinator.diagnostics().visibleSlots).toEqual([])
  }
})

test('an overlay that can not be prepared leaves its slot as it was', async () => {
  const { coordinator, send } = setUp(() => Promise.reject(new Error('broken')))
  await expect(send('slot.put', { slot: 2, overlay: { text: 'b' } })).rejects.toThrow('broken')
  await expect(send('slot.show', { slot: 2 })).rejects.toThrow('broken')
  expect(coordinator.snapshot().slots[1]).toMatchObject({ text: 'a', visible: false })
})

test('a file has to be playable before it takes the place of another one on air', async () => {
  const purposes: string[] = []
  const { send } = setUp(async (overlay, purpose) => (purposes.push(purpose), overlay))
  const put = (source: string) => send('slot.put', { slot: 1, overlay: { kind: 'video', source, duration: 9 } })
  await put('/b.mov')
  await send('slot.show', { slot: 1 })
  await put('/b.mov')
  await put('/c.mov')
  expect(purposes).toEqual(['keep', 'show', 'keep', 'replace'])
})

test('a collection from another machine is taken over whole, and those whose files are not here are named', async () => {
  const { coordinator, send } = setUp((overlay) =>
    JSON.stringify(overlay).includes('/gone') ? Promise.reject(new Error('gone')) : convert(overlay, 'keep'),
  )
  const slots = [
    { slot: 1, kind: 'video', source: '/here.mov' },
    { slot: 3, kind: 'image', name: 'Логотип', source: '/gone.png' },
  ]
  expect(await send('collection.replace', { slots })).toMatchObject({ unavailable: ['Логотип'] })
  const [first, , third] = coordinator.snapshot().slots
  expect([first?.source, third?.source]).toMatchObject([converted.source, { lastKnownPath: '/gone.png' }])

  // Whoever takes it back shows again what was on air.
  await send('slot.show', { slot: 1 })
  expect(await send('collection.replace', { slots: [] })).toMatchObject({ hiddenSlots: [1] })
})

test('a command says which it is, and for which project', () => {
  const { send } = setUp()
  expect(() => send('hide-all', { createdAt: '' })).toThrow('OVERLAY_COMMAND_ENVELOPE_INVALID')
  expect(() => send('hide-all', { sessionGeneration: 7 })).toThrow('Проект оверлея уже закрыт.')
})
