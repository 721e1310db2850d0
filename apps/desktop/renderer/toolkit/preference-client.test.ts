import { expect, test, vi, type Mock } from 'vitest'
import { createPreferenceClient, type PreferenceClientOptions } from './preference-client.ts'

type Port = PreferenceClientOptions['port']

function open({
  read = async () => null,
  write = vi.fn<Port['write']>(async () => {}),
  storage = null,
}: { read?: Port['read']; write?: Mock<Port['write']>; storage?: PreferenceClientOptions['storage'] } = {}) {
  const onError = vi.fn()
  return { port: { write }, onError, client: createPreferenceClient({ port: { read, write }, storage, onError }) }
}

test('values set during a write go together into one further write', async () => {
  const { port, client } = open()
  const preferences = await client
  for (const volume of [1, 2, 3, 3]) void preferences.set('player', { volume })
  await preferences.flush()
  expect(port.write.mock.calls).toEqual([
    ['player', { volume: 1 }],
    ['player', { volume: 3 }],
  ])
  expect(preferences.set('player', { volume: 3 })).toBeUndefined()
})

test('after a failed write a newer value is still written', async () => {
  const write = vi.fn<Port['write']>(async () => {})
  write.mockRejectedValueOnce(new Error('full'))
  const { onError, client } = open({ write })
  const preferences = await client
  void preferences.set('midi', { pads: 1 })
  void preferences.set('midi', { pads: 2 })
  await preferences.flush()
  expect(write).toHaveBeenLastCalledWith('midi', { pads: 2 })
  expect(onError).toHaveBeenCalledOnce()
})

test('a write that failed is reported until the value could be stored', async () => {
  const write = vi.fn<Port['write']>(async () => {})
  write.mockRejectedValueOnce(new Error('full'))
  const { client } = open({ write })
  const preferences = await client
  await expect(preferences.persist('output', { fit: 'cover' })).rejects.toThrow('full')
  await expect(preferences.flush()).rejects.toThrow('Не все настройки удалось сохранить.')
  await preferences.persist('output', { fit: 'cover' })
  await preferences.flush()
  expect(write).toHaveBeenCalledTimes(2)
})

test('a document that could not be read is never written over', async () => {
  const read = async (name: string) => {
    if (name === 'sampler') throw new Error('damaged')
    return null
  }
  const { port, client } = open({ read })
  const preferences = await client
  await expect(preferences.persist('sampler', {})).rejects.toMatchObject({ code: 'PREFERENCE_RECOVERY_REQUIRED' })
  expect(preferences.get('sampler')).toBeNull()
  expect(port.write).not.toHaveBeenCalled()
})

test('what earlier versions kept in the page is taken over once, if it is a document', async () => {
  const kept: Record<string, string> = {
    'lyr-studio-2.midi-profile.v1': '{"pads":4}',
    'lyr2.player.v1': '[1]',
    'lyr-studio-2.output-settings.v1': '{',
  }
  const { port, onError, client } = open({ storage: { getItem: (key) => kept[key] ?? null } })
  const preferences = await client
  expect(preferences.get('midi')).toEqual({ pads: 4 })
  expect(port.write.mock.calls).toEqual([['midi', { pads: 4 }]])
  expect(onError).toHaveBeenCalledExactlyOnceWith(expect.any(SyntaxError), 'output')
})

test('nobody can change a document from outside', async () => {
  const preferences = await open({ read: async () => ({ volume: 1 }) }).client
  const copy = preferences.get('player') as { volume: number }
  copy.volume = 9
  expect(preferences.get('player')).toEqual({ volume: 1 })
})
