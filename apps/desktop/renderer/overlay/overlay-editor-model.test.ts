import { expect, test, vi } from 'vitest'
import type { PlainRecord } from '#contracts/core/shape.ts'
import { createOverlayEditorModel } from './overlay-editor-model.ts'

/** The test plays the main process: it answers commands when it likes. */
function setUp(slots: readonly (object | null)[] = []) {
  const sent: { readonly command: PlainRecord; answer(value?: unknown): void; fail(error: Error): void }[] = []
  let publish: (event: unknown) => void = () => {}
  let ids = 0
  const onError = vi.fn()
  const model = createOverlayEditorModel({
    port: {
      handle: (command) =>
        new Promise((answer, fail) =>
          sent.push({ command, answer: (value = {}) => answer(value), fail: (error) => fail(error) }),
        ),
    },
    events: {
      subscribe(listener) {
        publish = listener
        return () => {}
      },
    },
    idFactory: () => String(++ids),
    now: () => 'now',
    onError,
  })
  const state = (revision: number, list: readonly (object | null)[], sessionGeneration = 1) =>
    publish({ type: 'overlay.definition.changed.v1', state: { revision, sessionGeneration, slots: list } })
  state(1, slots)
  const answerAll = async () => {
    for (let index = 0; index < sent.length; index++) {
      sent[index]?.answer()
      await new Promise((resolve) => setImmediate(resolve))
    }
  }
  return { model, store: model.store, sent, state, onError, answerAll, shown: () => model.snapshot().slots }
}

test('a burst of edits comes down to the one under way and the last, in the order of the slots', async () => {
  const { store, sent, answerAll } = setUp([{}, { x: 0 }, {}])
  for (let x = 1; x <= 30; x++) store.update(2, { x })
  store.update(3, { x: 1 })
  store.update(2, { x: 31 })
  await answerAll()
  expect(sent.map(({ command }) => [command['slot'], (command['overlay'] as { x: number }).x])).toEqual([
    [2, 1],
    [2, 30],
    [3, 1],
    [2, 31],
  ])
  expect(sent[3]?.command).toMatchObject({ commandId: '4', sessionGeneration: 1 })
})

test('what the operator did shows at once, and goes again when it was refused, with all that waited behind it', async () => {
  const { store, sent, shown, onError } = setUp([{ text: 'a' }])
  store.update(1, { text: 'b' })
  store.show(1)
  expect(shown()[0]).toMatchObject({ text: 'b', visible: true })
  sent[0]?.fail(new Error('refused'))
  await vi.waitFor(() => expect(shown()[0]).toMatchObject({ text: 'a', visible: false }))
  expect([sent.length, onError.mock.calls]).toEqual([1, [[new Error('refused')]]])
})

test('whatever fails, overlays are hidden and others are changed', async () => {
  const { store, sent, answerAll } = setUp([{ visible: true }, { visible: true }])
  store.update(1, { x: 1 })
  store.restartEffect(1)
  store.hide(1)
  store.update(2, { x: 1 })
  store.hideAll()
  sent[0]?.fail(new Error('refused'))
  await answerAll()
  expect(sent.slice(1).map(({ command: { type, slot } }) => [type, slot])).toEqual([
    // At once, and in their turn.
    ['overlay.slot.hide.v1', 1],
    ['overlay.hide-all.v1', undefined],
    ['overlay.slot.hide.v1', 1],
    ['overlay.slot.put.v1', 2],
    ['overlay.hide-all.v1', undefined],
  ])
})

test('hiding does not wait for an overlay whose file is slow, and one that was hidden meanwhile fails without a word', async () => {
  const { store, sent, onError } = setUp([{}, { visible: true }])
  const commands = () => sent.map(({ command: { type, slot } }) => [type, slot])
  store.show(1)
  store.hide(2)
  expect(commands().at(-1)).toEqual(['overlay.slot.hide.v1', 2])
  store.hide(1)
  store.show(1)
  sent[0]?.fail(new Error('changed'))
  for (let next = 3; next < 6; next++) {
    await vi.waitFor(() => expect(sent).toHaveLength(next + 1))
    sent[next]?.answer()
  }
  expect(commands().at(-1)).toEqual(['overlay.slot.show.v1', 1])
  expect(onError).not.toHaveBeenCalled()
})

test('another film is shown from its beginning to its end', () => {
  const { store, sent } = setUp([{ kind: 'video', source: '/long.mp4', duration: 60, trimStart: 20, trimEnd: 40 }])
  store.update(1, { path: '/short.mp4' })
  expect(sent[0]?.command['overlay']).toMatchObject({ path: '/short.mp4', duration: 0, trimStart: 0, trimEnd: null })
})

test('an older state and one of a project that is gone change nothing, another project changes all', async () => {
  const { model, store, sent, state, shown } = setUp([{ text: 'a' }])
  state(5, [{ text: 'b' }])
  state(4, [{ text: 'old' }])
  expect(shown()[0]?.text).toBe('b')
  store.update(1, { text: 'mine' })
  const waiting = store.showSlots([1])
  state(6, [{ text: 'b' }])
  expect(shown()[0]?.text).toBe('mine')
  state(1, [{ text: 'next' }], 2)
  expect(shown()[0]?.text).toBe('next')
  expect(await waiting).toEqual({ ok: false, cancelled: true })
  sent[0]?.answer({ state: { revision: 9, sessionGeneration: 1, slots: [{ text: 'late' }] } })
  await model.flush()
  expect(shown()[0]?.text).toBe('next')
})

test('too many waiting commands are refused, the others go on', async () => {
  const { store, sent, answerAll, onError } = setUp([{}])
  for (let press = 0; press <= 64; press++) store.restartEffect(1)
  expect(onError).not.toHaveBeenCalled()
  expect(await store.showSlots([1])).toMatchObject({ ok: false, error: { code: 'OVERLAY_COMMAND_QUEUE_LIMIT' } })
  await answerAll()
  expect(sent).toHaveLength(65)
})

test.each([
  [
    { kind: 'image', name: 'Лого', source: { lastKnownPath: '/a.png' } },
    { kind: 'image', name: 'Лого', path: '/a.png' },
  ],
  [
    { kind: 'video', path: '/a.mp4', metadata: { duration: 9, hasAudio: true }, settings: { loop: true, trimStart: 2 } },
    { kind: 'video', path: '/a.mp4', duration: 9, hasAudio: true, loop: true, trimStart: 2, name: 'Материал' },
  ],
  [
    { kind: 'pdf', settings: { pageCount: 1 }, previewUrl: 'lyr-pdf://frame/a/1' },
    { kind: 'image', sourceUrl: 'lyr-pdf://frame/a/1' },
  ],
  [{ kind: 'pdf', settings: { pageCount: 2 }, previewUrl: 'lyr-pdf://frame/a/1' }, null],
  [
    { kind: 'capture', id: 'cam' },
    { kind: 'capture', source: { materialId: 'cam' }, width: 100, imageFit: 'cover', sourceAvailable: true },
  ],
  [{ kind: 'capture', id: ' ' }, null],
  [{ kind: 'audio', path: '/a.mp3' }, null],
])('the material %j becomes the overlay %j', (material, expected) => {
  const { store, sent } = setUp([{ kind: 'text', color: '#123456' }])
  const overlay = store.assignMaterial(1, material)
  if (expected) expect(overlay).toMatchObject({ ...expected, color: '#123456' })
  else expect([overlay, sent]).toEqual([null, []])
})

test('a new overlay takes the first free slot when its own is taken', () => {
  const { store } = setUp([{}, null, {}])
  expect(store.add('lower-third', 3)).toMatchObject({ slot: 2, text: 'Имя спикера', subtitle: 'Должность' })
  for (let slot = 4; slot <= 8; slot++) store.add('text', slot)
  expect([store.add('text', 1), store.duplicate(1), store.show(9)]).toEqual([null, null, false])
})
