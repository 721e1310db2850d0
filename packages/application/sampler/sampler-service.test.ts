/*
 * Runs the sampler service against a decoder, a mixer and a file system held in memory, and checks
 * what is open, playing and stored after its commands. The fakes share a list of sounds whose
 * `state` follows play, stop and release. Sets of names make files missing or operations fail, and
 * one location can be held back to catch the service halfway. Several tests count microtask turns
 * to place a call between two steps of another.
 */
import { expect, test } from 'vitest'
import type { SamplerEvent } from './sampler-event.ts'
import { createSamplerService } from './sampler-service.ts'

/**
 * The fake decoder changes `state` in place, so the list built in `setUp` tells what became of
 * each file.
 */
interface Sound {
  readonly trackId: string
  readonly name: string
  readonly duration: number
  state: 'open' | 'playing' | 'released'
  range?: readonly [number, number]
}

/** A sampler whose files are played to it; each lasts ten seconds. A file can be held back until the test lets it go. */
function setUp(initialState?: unknown) {
  const sounds: Sound[] = []
  /** What the mixer hears under each name. */
  const bound = new Map<string, Sound>()
  // Source id to name, as the mixer was last told.
  const sources = new Map<string, string>()
  const missing = new Set<string>()
  // Holds an operation and a file name, such as `bind new` or `release 1`.
  const broken = new Set<string>()
  const events: SamplerEvent[] = []
  const waiting = new Map<string, () => void>()
  let slow = ''
  let count = 0

  const service = createSamplerService({
    decoder: {
      async prepare(location, { trackId }) {
        // Compared when the file is opened, so `slowDown` has to come before the command that
        // opens it.
        if (location === slow) await new Promise<void>((resolve) => waiting.set(location, resolve))
        // The name is the location without its slash, so `/new` is listed as `new`.
        const sound: Sound = { trackId, name: location.slice(1), duration: 10, state: 'open' }
        sounds.push(sound)
        return sound
      },
      bind(sound) {
        if (broken.has(`bind ${sound.name}`)) throw new Error('bind')
        bound.set(sound.trackId, sound)
      },
      playRange: (sound, start, end) => void Object.assign(sound, { state: 'playing', range: [start, end] }),
      play: () => undefined,
      pause: () => undefined,
      // A stopped sound is still open; only `release` takes it off the list of open ones.
      stop: (sound) => void (sound.state = 'open'),
      seek: () => undefined,
      // The service asks this when a pad has ended, to learn whether a press has restarted it.
      getState: ({ state, duration }) => ({ position: 0, duration, playing: state === 'playing' }),
      setLoop: () => undefined,
      release(sound) {
        if (broken.has(`release ${sound.name}`)) throw new Error('release')
        sound.state = 'released'
      },
    },
    audioGraph: {
      async handle(command) {
        const { type, sourceId, name = '' } = command as { type: string; sourceId: string; name?: string }
        if (type === 'audio.source.attach.v1') sources.set(sourceId, name)
        if (type === 'audio.source.detach.v1') sources.delete(sourceId)
      },
    },
    pathResolver: { resolve: (location) => location, exists: (location) => !missing.has(location) },
    idFactory: () => `id-${++count}`,
    now: () => 'now',
    initialState,
  })
  service.subscribe((event) => void events.push(event))
  const send = (type: string, fields: object = {}) =>
    service.handle({ type: `sampler.${type}.v1`, commandId: `c-${++count}`, createdAt: 'now', ...fields })
  return {
    service,
    send,
    events,
    missing,
    broken,
    bound,
    sources,
    assign: (slotId: string, more: object = {}) => send('slot.assign', { slotId, location: `/${slotId}`, ...more }),
    trigger: (slotId: string) => send('trigger', { slotId }),
    slot: (slotId: string, bank = 0) => service.snapshot().banks[bank]?.slots[slotId],
    open: () => sounds.filter(({ state }) => state !== 'released').map(({ name }) => name),
    playing: () => sounds.filter(({ state }) => state === 'playing').map(({ name }) => name),
    /** The pad's file has been played to its end. */
    end(slotId: string) {
      // The sound has to stop playing before the service is told, or the end would be taken for
      // one already overtaken by a new press.
      for (const sound of sounds) if (sound.trackId === `bank-1:${slotId}` && sound.state === 'playing') sound.state = 'open'
      return service.ended({ bankId: 'bank-1', slotId })
    },
    slowDown: (location: string) => (slow = location),
    async letGo() {
      // The command may not have reached the decoder yet, and before that there is nothing to let
      // go.
      while (!waiting.has(slow)) await Promise.resolve()
      waiting.get(slow)?.()
    },
  }
}

// Each row holds the mode, the pads pressed in turn and the names that still play afterwards.
test.each([
  ['one-shot', ['1', '1'], ['1']],
  ['toggle', ['1'], ['1']],
  ['toggle', ['1', '1'], []],
  ['hold', ['1', '2'], ['1', '2']],
])('in the mode "%s" pressing %j leaves %j playing', async (mode, presses, playing) => {
  const { send, assign, trigger, playing: now } = setUp()
  await Promise.all([assign('1', { start: 2, end: 5 }), assign('2')])
  await send('settings.update', { patch: { mode } })
  for (const slotId of presses) await trigger(slotId)
  expect(now()).toEqual(playing)
})

test('a pad whose file has become longer since it was stored plays all of it, unless an end was set', async () => {
  // The first end equals the stored duration and grows with the file from 3 to 10; the second was
  // set at 2 of 3 and stays.
  const slots = { 1: { location: '/1', end: 3, duration: 3 }, 2: { location: '/2', end: 2, duration: 3 } }
  const { trigger, slot } = setUp({ banks: [{ slots }] })
  await Promise.all([trigger('1'), trigger('2')])
  expect([slot('1')?.end, slot('2')?.end]).toEqual([10, 2])
})

test('a pad pressed just before its end plays anew, and rests after that', async () => {
  const { send, assign, trigger, end, playing, slot } = setUp()
  await assign('1')
  await send('settings.update', { patch: { mode: 'one-shot' } })
  await trigger('1')
  const press = trigger('1')
  // The press is on its way to the file when the end comes.
  for (let turn = 0; turn < 4; turn++) await Promise.resolve()
  await end('1')
  // The end waits behind the press, finds the sound playing again and leaves it alone.
  expect([(await press).type, playing(), slot('1')?.status]).toEqual(['sampler.triggered.v1', ['1'], 'playing'])
  await end('1')
  expect(slot('1')?.status).toBe('ready')
})

test('who stops everything overtakes a pad that is still being opened, and waits for no slow one to silence the others', async () => {
  const sampler = setUp()
  await Promise.all([sampler.assign('1'), sampler.assign('2')])
  // Restoring closes the files, so the next press of each pad has to open its own.
  await sampler.service.restoreProfile(sampler.service.snapshot())
  await sampler.trigger('1')
  sampler.slowDown('/2')
  const trigger = sampler.trigger('2')
  const stop = sampler.send('stop-all')
  // Pad 2 is still held back here, so pad 1 can only have been silenced ahead of the queue.
  for (let turn = 0; turn < 20; turn++) await Promise.resolve()
  expect(sampler.playing()).toEqual([])
  await sampler.letGo()
  expect((await trigger).type).toBe('sampler.trigger.cancelled.v1')
  await stop
  expect(sampler.playing()).toEqual([])
  // The stop itself is reported last, after the press it had to wait for.
  expect(sampler.events.slice(-2).map(({ type }) => type)).toEqual(['sampler.trigger.cancelled.v1', 'sampler.state.changed.v1'])
})

test('another file takes the place of the old one in one step, or not at all', async () => {
  const sampler = setUp()
  await sampler.assign('1')
  const replace = (location: string) => sampler.send('slot.assign', { slotId: '1', location })
  sampler.broken.add('bind new')
  await expect(replace('/new')).rejects.toThrow('bind')
  sampler.missing.add('/gone')
  await expect(replace('/gone')).rejects.toMatchObject({ code: 'SAMPLER_SLOT_MISSING' })
  // The failed binding released the new file and bound the old one again; the missing file was
  // never opened.
  expect([sampler.open(), sampler.bound.get('bank-1:1')?.name, sampler.slot('1')?.location]).toEqual([['1'], '1', '/1'])

  sampler.broken.clear()
  // The new file is in place before the old one is released, so this failure is published and the
  // replacement still succeeds.
  sampler.broken.add('release 1')
  await replace('/new')
  expect([sampler.bound.get('bank-1:1')?.name, sampler.slot('1')?.location]).toEqual(['new', '/new'])
  expect(sampler.events.at(-2)).toMatchObject({ type: 'sampler.failed.v1', code: 'SAMPLER_RETIRED_RESOURCE_PENDING' })
  // The old file is tried once more at the end and fails again.
  await expect(sampler.service.dispose()).rejects.toMatchObject({ code: 'SAMPLER_CLEANUP_FAILED' })
})

test('a pad whose file is gone says so, plays again when it is back, and falls silent when it has gone meanwhile', async () => {
  const sampler = setUp()
  sampler.missing.add('/1')
  await sampler.assign('1')
  // An empty pad accepts a missing file and keeps it under its name, without a length.
  expect(sampler.slot('1')).toMatchObject({ status: 'missing', name: '1', duration: 0 })
  await expect(sampler.trigger('1')).rejects.toThrow('Файл сэмпла не найден.')
  sampler.missing.clear()
  await sampler.trigger('1')
  expect(sampler.slot('1')).toMatchObject({ status: 'playing', end: 10 })
  sampler.missing.add('/1')
  // In toggle mode this press silences the pad, and for that the file need not exist.
  await sampler.trigger('1')
  expect([sampler.playing(), sampler.slot('1')?.status]).toEqual([[], 'ready'])
})

test('the editor hears its newest wish only, beside the pad', async () => {
  const sampler = setUp()
  await sampler.assign('1')
  await sampler.trigger('1')
  const preview = (end: number) => sampler.send('slot.preview', { slotId: '1', start: 1, end })
  // Both are sent before either is played, so the second aborts the first; its end of 30 is cut to
  // the 10 seconds of the file.
  const [first, second] = await Promise.all([preview(2), preview(30)])
  expect([first.type, second]).toEqual([
    'sampler.preview.cancelled.v1',
    expect.objectContaining({ type: 'sampler.preview.started.v1', start: 1, end: 10 }),
  ])
  expect([sampler.playing(), [...sampler.sources]]).toEqual([
    ['1', '1'],
    [
      ['sampler:bank-1:1', '1'],
      ['sampler:bank-1:__editor__', '1 — прослушивание'],
    ],
  ])
  // The stop cancels the preview still waiting and ends the one heard since before; the pad plays
  // on.
  await Promise.all([preview(3), sampler.send('preview.stop')])
  expect([sampler.playing(), sampler.service.getEditorPlaybackState()]).toEqual([['1'], null])
})

test('a bank is copied with its pads, or leaves nothing behind', async () => {
  const sampler = setUp()
  await sampler.assign('1', { name: 'Гонг', color: '#ff0000', start: 2, end: 3 })
  await sampler.assign('2')
  sampler.missing.add('/2')
  await sampler.send('bank.duplicate', { bankId: 'bank-1', newBankId: 'copy' })
  const { banks, activeBankId } = sampler.service.snapshot()
  expect([activeBankId, banks[1]?.name]).toEqual(['copy', 'Банк 1 — копия'])
  expect(sampler.slot('1', 1)).toEqual(sampler.slot('1'))
  // Only the copy looks for the file again, and so it alone notices that it is gone.
  expect(sampler.slot('2', 1)?.status).toBe('missing')
  const before = sampler.open()
  sampler.broken.add('bind 1')
  await expect(sampler.send('bank.duplicate', { bankId: 'bank-1' })).rejects.toThrow('bind')
  // The file opened for the second copy has been released and no third bank was added.
  expect([sampler.open(), sampler.service.snapshot().banks.length]).toEqual([before, 2])
  // The number of banks is right, but one is named twice and the other left out.
  await expect(sampler.send('bank.reorder', { bankIds: ['copy', 'copy'] })).rejects.toThrow('Состав банков не совпадает.')
  await sampler.send('bank.reorder', { bankIds: ['copy', 'bank-1'] })
  expect(sampler.service.snapshot().banks.map(({ id }) => id)).toEqual(['copy', 'bank-1'])
})

test('a pad pressed at any moment while another set is put in place plays what that one holds', async () => {
  const banks = [{ id: 'bank-1', name: 'Банк', slots: { 9: { location: '/new' } } }]
  // Each round presses the pad one microtask later, which walks the press through the steps of
  // restoring.
  for (let moment = 0; moment < 60; moment++) {
    const sampler = setUp({ banks: [{ slots: { 9: { location: '/old' } } }] })
    await sampler.assign('1')
    const restoring = sampler.service.restoreProfile({ banks })
    for (let turn = 0; turn < moment; turn++) await Promise.resolve()
    // Settled rather than awaited plainly: what counts is the state afterwards, not how this press
    // ends.
    await Promise.allSettled([restoring, sampler.trigger('9')])
    await sampler.trigger('9')
    // Exactly one open file means that neither the old one nor that of pad 1 was left behind.
    expect([moment, sampler.slot('9')?.location, sampler.open()]).toEqual([moment, '/new', ['new']])
  }
})

test('damaged sets start with what is left of them, and are not restored', async () => {
  const stored = {
    mode: 'loud',
    volume: 'x',
    activeBankId: 'b',
    banks: [{ id: 'a', slots: { 1: { location: '/1', end: 'x' }, 2: {} } }, 7],
  }
  const sampler = setUp(stored)
  expect(sampler.service.snapshot()).toMatchObject({
    mode: 'toggle',
    volume: 100,
    activeBankId: 'a',
    banks: [
      { name: 'Банк 1', slots: { 1: { name: '', end: 0 } } },
      { id: 'bank-2', slots: {} },
    ],
  })
  // Restoring validates strictly, whereas the initial state above is repaired field by field.
  await expect(sampler.service.restoreProfile(stored)).rejects.toThrow('Банк сэмплера повреждён.')
  // The volume that is no number is ignored, while the mode in the same patch still counts.
  await sampler.send('settings.update', { patch: { volume: Number.NaN, mode: 'hold' } })
  expect(sampler.service.snapshot()).toMatchObject({ volume: 100, mode: 'hold' })
})
