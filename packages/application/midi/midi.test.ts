import { expect, onTestFinished, test, vi } from 'vitest'
import type { MidiControl } from '#contracts/material/midi-command.ts'
import type { MidiMessageNotice, MidiPortInfo, MidiPorts } from '#contracts/midi/midi-device.ts'
import type { MidiProfileDocument } from '#contracts/midi/midi-mapping.ts'
import { createMidiDeviceService } from './midi-device-service.ts'
import { createMidiMappingService } from './midi-mapping-service.ts'
import { portableMidiMatches } from './portable-midi-matches.ts'

const stamp = () => ({ commandId: crypto.randomUUID(), createdAt: 'now' })
const port = (identity: string, changes: Partial<MidiPortInfo> = {}): MidiPortInfo => ({
  id: identity,
  identity,
  legacyIdentity: `old ${identity}`,
  name: 'Pad',
  manufacturer: 'Acme',
  state: 'connected',
  ...changes,
})

function playedBackend() {
  let inputs: readonly MidiPortInfo[] = []
  let change: (ports: MidiPorts) => void = () => {}
  let say: (notice: MidiMessageNotice) => void = () => {}
  const snapshot = () => ({ inputs, outputs: [] })
  const backend = {
    start: async () => snapshot(),
    snapshot,
    claim: vi.fn<(identity: string) => Promise<void>>(async () => {}),
    release: vi.fn<(identity: string) => Promise<void>>(async () => {}),
    subscribeDevices(listener: typeof change) {
      change = listener
      return () => {}
    },
    subscribeMessages(listener: typeof say) {
      say = listener
      return () => {}
    },
  }
  const plug = (...ports: readonly MidiPortInfo[]) => {
    inputs = ports
    change(snapshot())
  }
  return { backend, plug, say: (notice: Partial<MidiMessageNotice>) => say(notice as MidiMessageNotice) }
}

test('a claimed device opens whenever it is here, under its new name too, and nobody else is heard', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { backend, plug, say } = playedBackend()
  const service = createMidiDeviceService({ backend, initialState: { claimed: ['old a'] } })
  const heard: string[] = []
  service.subscribe((event) => heard.push(event.type))
  await service.start()
  plug(port('a', { legacyIdentity: 'old a' }), port('b', { legacyIdentity: 'old a' }))
  expect(backend.claim).not.toHaveBeenCalled()
  plug(port('a'), port('b'))
  vi.advanceTimersByTime(500)
  expect(backend.claim.mock.calls).toEqual([['a']])
  say({ deviceIdentity: 'b' })
  expect(heard).not.toContain('midi.message.received.v1')

  const command = { type: 'midi.device.claim.v1', deviceIdentity: 'b', ...stamp() }
  await Promise.all([service.handle(command), service.handle(command)])
  say({ deviceIdentity: 'b' })
  expect([backend.claim.mock.calls.length, heard.at(-1), service.snapshot().claimed]).toEqual([
    2,
    'midi.message.received.v1',
    ['a', 'b'],
  ])

  backend.claim.mockRejectedValueOnce(new Error('busy'))
  await expect(service.handle({ ...command, ...stamp(), deviceIdentity: 'c' })).rejects.toThrow('busy')
  expect([heard.at(-1), service.snapshot().claimed]).toEqual(['midi.device.connection.failed.v1', ['a', 'b']])
  await service.dispose()
  expect(backend.release.mock.calls).toEqual([['a'], ['b']])
})

test('what a controller tells of itself as it is plugged in is no press of a hand, in another socket neither', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { backend, plug, say } = playedBackend()
  const service = createMidiDeviceService({ backend, initialState: { claimed: ['a'] } })
  const heard: string[] = []
  service.subscribe((event) => event.type === 'midi.message.received.v1' && heard.push(event.message.deviceIdentity))
  await service.start()
  plug(port('a'), port('b'))
  // By its new socket it is another one, which the page claims as soon as it has recognised it.
  await service.handle({ type: 'midi.device.claim.v1', deviceIdentity: 'b', ...stamp() })
  for (const deviceIdentity of ['a', 'b']) say({ deviceIdentity })
  expect(heard).toEqual([])
  vi.advanceTimersByTime(500)
  for (const deviceIdentity of ['a', 'b']) say({ deviceIdentity })
  expect(heard).toEqual(['a', 'b'])
})

test('one busy device of a restored profile leaves the others claimed', async () => {
  const { backend, plug } = playedBackend()
  const service = createMidiDeviceService({ backend })
  await service.start()
  plug(port('a'), port('b'))
  backend.claim.mockRejectedValueOnce(new Error('busy'))
  await expect(service.restoreProfile({ claimed: ['a', 'b'] })).rejects.toThrow('busy')
  expect(service.snapshot().claimed).toEqual(['a', 'b'])
})

test('a stored profile that lost its mappings can be used again', () => {
  const profiles = { a: { activeProfileId: 'default', profiles: { default: { name: 'Основной' } } } }
  const service = createMidiMappingService({ initialState: { revision: 0, profiles } as never })
  expect(service.activeProfile('a')).toMatchObject({ id: 'default', mappings: {} })
})

test('one control has one mapping, and a mapping keeps its light when it is learnt anew', () => {
  const service = createMidiMappingService()
  const key = (number: number): MidiControl => ({ type: 'note', channel: 0, number })
  const learn = (mappingId: string, number: number) =>
    service.handle({
      type: 'midi.mapping.set.v1',
      ...stamp(),
      deviceIdentity: 'a',
      profileId: 'default',
      mappingId,
      control: key(number),
      action: 'ui.target',
    })
  learn('one', 1)
  service.setFeedback('a', 'one', { color: '#FF0000', ledMode: 'loud' })
  learn('two', 1)
  expect(service.resolve('a', key(1))?.id).toBe('two')
  learn('one', 2)
  service.setFeedback('a', 'one', { color: '#FF0000' })
  learn('one', 3)
  expect(service.resolve('a', key(3))).toMatchObject({ id: 'one', color: '#ff0000', ledMode: 'on' })
  expect(service.resolve('a', key(2))).toBeNull()
})

test.each([
  [{ pageSize: 24 }, 3, 2],
  [{ pageSize: 64 }, 3, 0],
  [{ pageIndex: 9 }, 0, 3],
])('a layout given %j on page %i leads to page %i', (change, before, after) => {
  const service = createMidiMappingService()
  const send = (fields: object) => service.handle({ ...stamp(), deviceIdentity: 'a', profileId: 'default', ...fields })
  send({ type: 'midi.pad-page.select.v1', pageIndex: before })
  send({ type: 'pageSize' in change ? 'midi.layout.configure.v1' : 'midi.pad-page.select.v1', ...change })
  expect(service.activeProfile('a').layout.activePage).toBe(after)
})

test('a broken profile replaces nothing, and a set moves only where nothing was done', () => {
  const service = createMidiMappingService()
  service.activeProfile('new')
  service.handle({ type: 'midi.layout.configure.v1', ...stamp(), deviceIdentity: 'old', profileId: 'default', pageSize: 8 })
  const before = service.snapshot()
  const mapping = { id: 'x', control: { type: 'wheel', channel: 0, number: 0 }, action: 'ui.target' }
  const set = { activeProfileId: 'default', profiles: { default: { mappings: { x: mapping } } } }
  expect(() => service.restoreProfile({ profiles: { a: set } })).toThrow('Канал и контрол МИДИ обязательны.')
  expect(service.snapshot()).toEqual(before)
  expect([service.migrateIdentity('old', 'new'), service.migrateIdentity('new', 'new')]).toEqual([true, false])
  service.activeProfile('old')
  expect(service.migrateIdentity('old', 'new')).toBe(false)
  expect(service.activeProfile('new').layout.pageSize).toBe(8)
})

test.each<[string, MidiProfileDocument, readonly MidiPortInfo[], readonly string[]]>([
  ['one device under another port', mapped('x'), [port('y')], ['x→y']],
  ['two twins', mapped('x'), [port('y'), port('z')], []],
  ['a device that is here itself', mapped('x'), [port('x')], []],
  ['two that could be meant', mapped('x', 'w'), [port('y')], []],
])('mappings follow %s', (_name, document, inputs, expected) => {
  expect(portableMidiMatches(document, inputs).map(({ previous, current }) => `${previous}→${current}`)).toEqual(expected)
})

function mapped(...identities: readonly string[]): MidiProfileDocument {
  const mappings = { m: {} } as never
  const set = { activeProfileId: 'default', profiles: { default: { id: 'default', name: '', mappings, layout: {} as never } } }
  return {
    devices: { devices: identities.map((identity) => ({ ...port(identity), claimed: true })) },
    mappings: { revision: 0, profiles: Object.fromEntries(identities.map((identity) => [identity, set])) },
  }
}
