// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { initialAudioGraph } from '#domain/audio/initial-audio-graph.ts'
import { createExternalAudioSettingsController } from './external-audio-settings-controller.ts'

const heardGain = vi.fn<(gain: number) => void>()
const context = { currentTime: 0, createMediaStreamSource: () => new Node(), createGain: () => new Node() }
class Node {
  readonly context = context
  readonly gain = { setTargetAtTime: heardGain }
  connect = (next: unknown) => next
  disconnect() {}
}
vi.stubGlobal('GainNode', Node)

const program = { pid: 1, startedAt: '1', name: 'Radio', bundleId: 'fm.radio', executable: '' }
const capture = { getTracks: () => [], getAudioTracks: () => [] }
const getUserMedia = vi.fn<() => Promise<unknown>>()
const persist = vi.fn<() => Promise<void>>()
const microphones: object[] = []
const mediaDevices = { getUserMedia, enumerateDevices: async () => [...microphones], addEventListener() {} }
let stored: unknown
let listPrograms: () => Promise<unknown>
let controller: ReturnType<typeof createExternalAudioSettingsController>
let tellInputLost: () => void

const find = (selector: string) => document.querySelector<HTMLInputElement>(selector)!
function choose(deviceId: string): void {
  find('select').value = deviceId
  find('select').dispatchEvent(new Event('change'))
}
function moveGain(decibels: number): void {
  find('[type=range]').value = String(decibels)
  find('[type=range]').dispatchEvent(new Event('input'))
}

beforeEach(() => {
  getUserMedia.mockReset()
  microphones.length = 0
  document.body.innerHTML = '<div data-external-microphone-settings></div><div data-external-audio-settings></div>'
  stored = null
  listPrograms = async () => [program]
  controller = open()
  return () => controller.dispose()
})

const open = () =>
  createExternalAudioSettingsController({
    document,
    window: Object.create(window, { navigator: { value: { mediaDevices } } }),
    bridge: {
      list: async () => (await listPrograms()) as never,
      snapshot: async () => [] as never,
      configure: async () => {},
      recover: async () => {},
    },
    graph: { handle: async () => {}, snapshot: initialAudioGraph, subscribe: () => () => {} } as never,
    runtime: {
      getProcessingContext: () => context,
      bindAudioNode() {},
      unbindMediaElement() {},
      activateProcessing() {},
    } as never,
    preferences: {
      get: (name) => (name === 'externalAudio' ? stored : null),
      set: async (_, value) => void (stored = value),
      async persist(_, value) {
        stored = value
        await persist()
      },
    },
    onInputLost(listener) {
      tellInputLost = listener
      return () => {}
    },
    onError: (error) => expect(String(error)).toMatch(/^Error: Микрофон|^Error: Программа/),
  })

test('a microphone that is switched on while the studio starts comes on, with the gain that was set meanwhile', async () => {
  let open = (_capture: unknown) => {}
  getUserMedia.mockReturnValueOnce(new Promise((resolve) => (open = resolve)))
  const started = controller.start()
  find('[role=switch]').click()
  await vi.waitFor(() => expect(getUserMedia).toHaveBeenCalled())
  moveGain(-6)
  open(capture)
  await started
  await vi.waitFor(() => expect(stored).toMatchObject({ microphone: { enabled: true, gainDb: -6 } }))
  expect(heardGain.mock.lastCall?.[0]).toBeCloseTo(0.5, 2)
})

test('a gain that is set while the route of a program is stored stays, and so does the route', async () => {
  await controller.refresh()
  let finish = () => {}
  persist.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  find('[data-mac-audio-route=air]').click()
  await vi.waitFor(() => expect(persist).toHaveBeenCalled())
  moveGain(-6)
  finish()
  const both = { microphone: { gainDb: -6 }, apps: { 'fm.radio': { routes: { air: true } } } }
  await vi.waitFor(() => expect(stored).toMatchObject(both))
  await controller.refresh()
  expect(find('[type=range]').value).toBe('-6')
})

test('a microphone that is plugged in while programs are looked for is listed', async () => {
  await controller.refresh()
  microphones.push({ kind: 'audioinput', deviceId: 'usb', groupId: '', label: 'USB' })
  await Promise.all([controller.refresh({ devices: false }), controller.refresh()])
  expect([...document.querySelectorAll('option')].map(({ value }) => value)).toContain('usb')
})

test.each(['ends', 'falls silent'])('a microphone that is chosen while the old one %s is on', async (end) => {
  for (const deviceId of ['old', 'new']) microphones.push({ kind: 'audioinput', deviceId, groupId: '', label: deviceId })
  await controller.refresh()
  const openTrack = () => Object.assign(new EventTarget(), { stop() {}, readyState: 'live' })
  const streamOf = (track: object) => ({ getTracks: () => [track], getAudioTracks: () => [track] })
  const old = openTrack()
  getUserMedia.mockResolvedValueOnce(streamOf(old))
  find('[role=switch]').click()
  choose('old')
  await vi.waitFor(() => expect(stored).toMatchObject({ microphone: { deviceId: 'old' } }))

  let open = (_capture: unknown) => {}
  getUserMedia.mockReturnValueOnce(new Promise((resolve) => (open = resolve)))
  choose('new')
  await vi.waitFor(() => expect(getUserMedia).toHaveBeenCalledTimes(2))
  old.readyState = 'ended'
  if (end === 'ends') old.dispatchEvent(new Event('ended'))
  else tellInputLost()
  getUserMedia.mockImplementation(async () => streamOf(openTrack()))
  open(streamOf(openTrack()))
  await controller.refresh()
  expect(stored).toMatchObject({ microphone: { deviceId: 'new' } })
  expect(controller.isMicrophoneOn()).toBe(true)
})

test('a microphone that is chosen while the old one comes back is on', async () => {
  microphones.splice(0, Infinity, ...['old', 'new'].map((id) => ({ kind: 'audioinput', deviceId: id, groupId: '', label: id })))
  getUserMedia.mockReset().mockResolvedValueOnce(capture).mockRejectedValueOnce(new Error('gone')).mockResolvedValue(capture)
  await controller.refresh()
  find('[role=switch]').click()
  await vi.waitFor(() => expect(controller.isMicrophoneOn()).toBe(true))
  tellInputLost()
  await vi.waitFor(() => expect(controller.isMicrophoneOn()).toBe(false))
  const looked = controller.refresh()
  choose('new')
  await looked
  await vi.waitFor(() => expect(stored).toMatchObject({ microphone: { enabled: true, deviceId: 'new' } }))
})

test.each(['usb', 'default'])(
  'a microphone (%s) that is missing at the start is on once it is there, also while a program refuses its sound',
  async (deviceId) => {
    stored = { microphone: { enabled: true, deviceId } }
    await controller.dispose()
    controller = open()
    listPrograms = async () => Promise.reject(new Error('Программа не отдаёт звук.'))
    getUserMedia.mockRejectedValueOnce(new Error('Микрофон не найден.'))
    await expect(controller.start()).rejects.toThrow('Микрофон не найден.')
    expect(find('[data-external-microphone-settings] .is-error').textContent).toBe('Микрофон не найден.')
    microphones.push({ kind: 'audioinput', deviceId: 'usb', groupId: '', label: 'USB' })
    getUserMedia.mockResolvedValue(capture)
    await controller.refresh().catch(() => undefined)
    await vi.waitFor(() => expect(controller.isMicrophoneOn()).toBe(true))
  },
)

test('a microphone that is unplugged is missed at the desk until a set leaves it off, and then it stays off', async () => {
  getUserMedia.mockResolvedValueOnce(capture).mockRejectedValueOnce(new Error('gone')).mockResolvedValue(capture)
  find('[role=switch]').click()
  await vi.waitFor(() => expect(controller.isMicrophoneOn()).toBe(true))
  const notice = () => document.querySelector('.notice:not([hidden])')?.textContent
  tellInputLost()
  await vi.waitFor(() => expect(notice()).toContain('Микрофон отключён.'))
  await controller.restoreProfile({})
  expect(notice()).toBeUndefined()
  microphones.push({ kind: 'audioinput', deviceId: 'usb', groupId: '', label: 'USB' })
  await controller.refresh()
  expect(getUserMedia).toHaveBeenCalledTimes(2)
})

test('a microphone of another studio is found by its name', async () => {
  microphones.push({ kind: 'audioinput', deviceId: 'own', groupId: '', label: 'USB' })
  getUserMedia.mockResolvedValue(capture)
  await controller.restoreProfile({ microphone: { enabled: true, deviceId: 'theirs', label: 'USB' } })
  expect(stored).toMatchObject({ microphone: { deviceId: 'own' } })
  expect(controller.isMicrophoneOn()).toBe(true)
})
