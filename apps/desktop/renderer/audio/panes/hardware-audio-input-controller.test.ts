// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { createHardwareAudioInputController } from './hardware-audio-input-controller.ts'

class Node {
  connect() {}
  disconnect() {}
}
for (const name of ['ChannelSplitterNode', 'ChannelMergerNode', 'GainNode', 'AnalyserNode']) vi.stubGlobal(name, Node)

const input = (id: string, deviceId = 'desk') => ({ id, name: id, deviceId, channels: [1], enabled: true, level: 1 })
const handle = vi.fn<(command: { readonly type: string; readonly level?: number }) => Promise<unknown>>()
let stored: Record<string, unknown>
let isMicrophoneOn = false
let isBusy = true
let plugged = ['desk', 'broken']
let opening = Promise.resolve()
let controller: ReturnType<typeof createHardwareAudioInputController>

const open = () =>
  createHardwareAudioInputController({
    document,
    window,
    bridge: {
      list: async () => plugged.map((id) => ({ id, name: id, channels: 2 })) as never,
      async start(uid) {
        if (uid === 'broken' && isBusy) throw new Error('Пульт занят.')
        await opening
        return { channels: 2 } as never
      },
      connect: async () => {},
      stop: async () => {},
    },
    openDevice: (async ({ onSound }: { readonly onSound: () => void }) => {
      onSound()
      return { node: new Node(), connect() {}, dispose() {} }
    }) as never,
    graph: { handle } as never,
    runtime: { getProcessingContext: () => ({}), bindAudioNode() {}, unbindMediaElement() {}, activateProcessing() {} } as never,
    preferences: {
      get: (name) => stored[name],
      set: async (name, value) => void (stored[name] = value),
    },
    isMicrophoneOn: () => isMicrophoneOn,
    translate: (text) => text.replace('Аудиовход', 'Audio input'),
  })

beforeEach(async () => {
  isMicrophoneOn = false
  isBusy = true
  plugged = ['desk', 'broken']
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  handle.mockReset().mockResolvedValue(undefined)
  stored = { audioInputs: { version: 1, inputs: [input('a'), input('b')] } }
  controller = open()
  await controller.start()
  return () => controller.dispose()
})

const state = () => controller.listInputs().map(({ id, level, connected }) => ({ id, level, connected }))

test('a level that the mixer refuses keeps no later one from it', async () => {
  handle.mockRejectedValueOnce(new Error('Нет.'))
  controller.setLevel('a', 0.5)
  controller.setLevel('b', 0.5)
  await vi.waitFor(() => expect(state().map(({ level }) => level)).toEqual([1, 0.5]))
  controller.setLevel('a', 0.25)
  await vi.waitFor(() => expect(state().map(({ level }) => level)).toEqual([0.25, 0.5]))
})

test('an input comes as loud as its fader was set while the desk took its time', async () => {
  for (const id of ['a', 'b']) await controller.setEnabled(id, false)
  let open = () => {}
  opening = new Promise((resolve) => (open = resolve))
  const enabled = controller.setEnabled('a', true)
  controller.setLevel('a', 0.25)
  await vi.waitFor(() => expect(state()[0]).toMatchObject({ level: 0.25 }))
  open()
  await enabled
  expect(handle.mock.calls.flatMap(([{ level }]) => level ?? []).at(-1)).toBe(0.25)
})

test('inputs that can not be opened leave those that were there', async () => {
  const before = state()
  await expect(controller.restoreProfile({ inputs: [input('c', 'broken')] })).rejects.toThrow('Пульт занят.')
  expect(state()).toEqual(before)
  expect(before.every(({ connected }) => connected)).toBe(true)
})

test('inputs on a desk that works are heard beside one that is busy, and that one as soon as it can be', async () => {
  isBusy = true
  const wanted = ['broken', 'desk', 'desk'].map((desk, index) => ({ ...input(String(index), desk) }))
  stored = { audioInputs: { version: 1, inputs: wanted } }
  await controller.dispose()
  controller = open()
  await expect(controller.start()).rejects.toThrow('Пульт занят.')
  expect(state().map(({ connected }) => connected)).toEqual([false, true, true])
  isBusy = false
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(state().every(({ connected }) => connected)).toBe(true))
})

test('a desk that is missing at the start is told of, and keeps no other silent', async () => {
  stored = { audioInputs: { version: 1, inputs: [input('away', 'unplugged'), input('a')] } }
  await controller.dispose()
  controller = open()
  await expect(controller.start()).rejects.toThrow('Пульт отключён от USB.')
  expect(state().map(({ connected }) => connected)).toEqual([false, true])
})

test('an input that the microphone keeps out is not stored as on: at the next start it would keep the microphone out', async () => {
  await controller.setEnabled('a', false)
  isMicrophoneOn = true
  await expect(controller.setEnabled('a', true)).rejects.toThrow('Микрофон уже включён')
  expect(stored['audioInputs']).toMatchObject({ inputs: [{ id: 'a', enabled: false }, { id: 'b' }] })
})

test('a device that stops by itself and is still there is opened again', async () => {
  const data = { type: 'lyr2-hardware-audio-error', uid: 'desk', message: 'Адаптер аудиовходов завершился.' }
  window.dispatchEvent(new MessageEvent('message', { source: window, data }))
  await vi.waitFor(() => expect(state().some(({ connected }) => connected)).toBe(false))
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(state().every(({ connected }) => connected)).toBe(true))
})

test.each([
  ['is there again', () => void (plugged = ['desk', 'broken'])],
  ['is not wanted any more', () => controller.setEnabled('a', false)],
])('the operator reads that a desk he hears was unplugged until it %s, whatever else is missing', async (_, act) => {
  stored = { audioInputs: { version: 1, inputs: [input('away', 'unplugged'), input('a')] } }
  await controller.dispose()
  controller = open()
  await expect(controller.start()).rejects.toThrow()
  const notice = () => document.querySelector<HTMLElement>('.notice:not([hidden])')?.textContent
  expect(notice()).toBeUndefined()
  plugged = ['broken']
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(notice()).toContain('Пульт отключён от USB.'))
  await act()
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(notice()).toBeUndefined())
})

test('the mixer knows inputs by the names that the operator gave them, also a new one', async () => {
  document.body.innerHTML = '<div data-hardware-audio-settings></div>'
  await controller.dispose()
  controller = open()
  await controller.start()
  const name = document.querySelector<HTMLInputElement>('input[type=text]') ?? expect.fail()
  name.value = 'Гитара'
  name.dispatchEvent(new Event('change'))
  const named = (id: string, given: string) => expect.objectContaining({ sourceId: `hardware:${id}`, name: given })
  await vi.waitFor(() => expect(handle).toHaveBeenCalledWith(named('a', 'Гитара')))
  expect(handle).toHaveBeenCalledWith(named('b', 'b'))
  // In the language that the operator speaks.
  const add = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === '＋ Добавить вход')
  add?.click()
  await vi.waitFor(() => expect(controller.listInputs().at(-1)?.name).toBe('Audio input 3'))
})
