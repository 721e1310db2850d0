// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { createLastingMidiAccess } from './lasting-midi-access.ts'
import { createMidiController } from './midi-controller.ts'
import { createStudioActionRouter } from './studio-action-router.ts'

class Port extends EventTarget {
  state = 'connected'
  readonly sent: number[][] = []
  readonly id: string
  readonly name: string
  readonly type: string
  readonly manufacturer = 'Akai'
  constructor(id: string, name: string, type: string) {
    super()
    Object.assign(this, { id, name, type })
    this.id = id
    this.name = name
    this.type = type
  }
  open = vi.fn(async () => {})
  close = vi.fn(async () => {})
  send(bytes: number[]): void {
    this.sent.push(bytes)
  }
}

const wait = (milliseconds = 0) => new Promise((resolve) => setTimeout(resolve, milliseconds))

async function plugIn(stored: object = {}) {
  document.body.innerHTML = '<input type="range" id="musicVolume"><button id="sceneTake" title="Переход">TAKE</button>'
  const card = 'APC mini mk2'
  const input = new Port('1', `${card} ${card} Contro`, 'input')
  const output = new Port('2', `${card} ${card} Contro`, 'output')
  const access = Object.assign(new EventTarget(), {
    inputs: new Map([['1', input]]),
    outputs: new Map([['2', output]]),
  })
  const sampler = {
    mode: 'one-shot',
    getSettingsSnapshot: () => ({ mode: sampler.mode, activeBankId: 'a', banks: [] }),
    triggerPad: vi.fn(async (_slot: string, _bank: string) => {}),
    stopPad: vi.fn(async (_slot: string, _bank: string) => {}),
    selectBank: vi.fn(),
    setPadBlinkLit: () => {},
    subscribe: () => () => {},
  }
  const preferences = { get: () => stored, set: vi.fn() }
  const router = createStudioActionRouter()
  const midi = createMidiController({
    document,
    requestAccess: createLastingMidiAccess(async () => access as unknown as MIDIAccess),
    sampler,
    player: { snapshot: () => ({}), subscribe: () => () => {} },
    audioGraph: { snapshot: () => ({}), subscribe: () => () => {} },
    getOverlayState: () => ({ slots: [null, { visible: true }] }),
    actionRouter: router,
    preferences,
    idFactory: () => crypto.randomUUID(),
    now: () => 'now',
  })
  afterEach(midi.dispose)
  await wait()
  const identity = midi.snapshot().devices.devices[0]?.identity ?? ''
  const say = async (...bytes: number[]) => {
    input.dispatchEvent(Object.assign(new Event('midimessage'), { data: Uint8Array.from(bytes) }))
    await wait()
  }
  return { midi, identity, input, output, access, sampler, router, preferences, say }
}

test('a control is learnt by one press, does it from then on, and shows it in its light', async () => {
  const { midi, identity, output, router, say } = await plugIn()
  const take = vi.fn()
  router.register('studio.take', take)
  expect(midi.snapshot().devices.devices[0]?.name).toBe('APC mini mk2 Control')
  await say(0x90, 5, 100)
  expect(midi.snapshot().lastSignal).toBeNull()

  await midi.claim(identity)
  midi.learnTarget(identity, 'studio.take')
  await say(0x80, 5, 0)
  await say(0x90, 5, 100)
  expect([midi.snapshot().learning, take.mock.calls.length, output.sent.at(-1)]).toEqual([null, 0, [0x96, 5, 49]])
  // A worn key strikes twice.
  for (const velocity of [100, 0, 100, 0]) await say(0x90, 5, velocity)
  expect(take).toHaveBeenCalledOnce()

  await midi.release(identity)
  expect(output.sent.at(-1)).toHaveLength(240)
  await say(0x90, 5, 100)
  expect(take).toHaveBeenCalledOnce()
})

test('only keys that do something are lit: also after a command was given to another key, or by a set', async () => {
  const { midi, identity, output, router, say } = await plugIn()
  const take = vi.fn()
  router.register('studio.take', take)
  await midi.claim(identity)
  const lit = () => {
    const lights = new Map(output.sent.filter(({ length }) => length === 3).map(([, key = 0, velocity = 0]) => [key, velocity]))
    return [...lights].flatMap(([key, velocity]) => (velocity > 0 ? [key] : []))
  }
  for (const key of [5, 6]) {
    midi.learnTarget(identity, 'studio.take')
    await say(0x90, key, 100)
    expect(lit()).toEqual([key])
  }

  // The set comes from a machine that calls the controller otherwise.
  const { devices, mappings } = midi.snapshot()
  const former = { ...devices.devices[0], identity: 'former' }
  const [profile] = Object.values(mappings.profiles)
  const onKey7 = JSON.parse(JSON.stringify(profile).replace('"number":6', '"number":7'))
  await midi.restoreProfile({
    portableDevices: [former],
    devices: { claimed: ['former'], devices: [former] },
    mappings: { ...mappings, profiles: { former: onKey7 } },
  })
  await vi.waitFor(() => expect(lit()).toEqual([7]))
  await say(0x90, 7, 100)
  expect(take).toHaveBeenCalledOnce()
})

test('the key that hides all overlays is learnt and lit while a slot is empty', async () => {
  const { midi, identity, output, say } = await plugIn()
  await midi.claim(identity)
  midi.learnTarget(identity, 'overlay.hideAll')
  await say(0x90, 5, 100)
  expect([midi.snapshot().learning, output.sent.at(-1)]).toEqual([null, [0x96, 5, 49]])
})

test('a key that was given by a button of the stream editor reaches the command that is always there', async () => {
  const before = await plugIn()
  await before.midi.claim(before.identity)
  document.body.innerHTML =
    '<div id="streamOverlayEditor"><button data-studio-command="streamOverlay.show.1">Показать</button></div>'
  const { id = '' } = before.midi.catalog().find(({ label }) => label === 'Показать') ?? {}
  before.midi.learnTarget(before.identity, id)
  await before.say(0x90, 5, 100)
  const { devices, mappings } = before.midi.snapshot()

  const { say } = await plugIn({ devices, mappings })
  document.body.innerHTML = '<div id="streamSidePane"><button data-studio-command="streamOverlay.show.1">Показать</button></div>'
  const shown = vi.fn()
  document.querySelector('button')?.addEventListener('click', shown)
  await say(0x90, 5, 100)
  expect(shown).toHaveBeenCalledOnce()
})

test('a key that sends positions as a fader does presses once, and not when it is learnt or let go', async () => {
  const { midi, identity, router, sampler, say } = await plugIn()
  const take = vi.fn()
  router.register('studio.take', take)
  sampler.mode = 'hold'
  await midi.claim(identity)
  const press = async (key: number) => {
    for (const position of [9, 127, 60, 0]) await say(0xb0, key, position)
    await wait(50)
  }
  midi.learnTarget(identity, 'studio.take')
  await press(46)
  expect(take).not.toHaveBeenCalled()
  await press(46)
  expect(take).toHaveBeenCalledOnce()
  // Some never say that they were let go.
  for (const position of [127, 127]) await say(0xb0, 46, position)
  expect(take).toHaveBeenCalledTimes(3)
  midi.learnPad(identity, 0)
  await press(47)
  await press(47)
  expect([sampler.triggerPad.mock.calls.length, sampler.stopPad.mock.calls.length]).toEqual([1, 1])
})

test('a slider is given the fader that is moved, not the key that tells of the finger on it', async () => {
  const { midi, identity, say } = await plugIn()
  await midi.claim(identity)
  midi.learnTarget(identity, 'player.volume')
  await say(0x90, 110, 127)
  for (const position of [64, 127]) await say(0xb0, 70, position)
  await wait(20)
  expect(document.querySelector<HTMLInputElement>('#musicVolume')!.value).toBe('100')
})

test('of five hundred positions of a fader the last one stays, and few are carried out', async () => {
  const { midi, identity, say, input } = await plugIn()
  await midi.claim(identity)
  midi.learnTarget(identity, 'player.volume')
  await say(0xb0, 48, 1)
  const slider = document.querySelector<HTMLInputElement>('#musicVolume')!
  const moved = vi.fn()
  slider.addEventListener('change', moved)
  for (let step = 0; step < 500; step++)
    input.dispatchEvent(Object.assign(new Event('midimessage'), { data: Uint8Array.of(0xb0, 48, step % 128) }))
  await say(0xb0, 48, 127)
  await wait(40)
  expect(slider.value).toBe('100')
  expect(moved.mock.calls.length).toBeLessThan(4)
})

test('a held pad plays as long as its key is down, on the page that was chosen, and stops with its controller', async () => {
  const { midi, identity, sampler, input, access, say } = await plugIn()
  sampler.mode = 'hold'
  await midi.claim(identity)
  midi.selectPage(identity, 1)
  midi.learnPad(identity, 0)
  await say(0x90, 1, 1)
  await say(0x90, 1, 90)
  await say(0x90, 1, 90)
  expect(sampler.triggerPad.mock.calls).toEqual([['17', 'a']])
  await say(0x80, 1, 0)
  expect(sampler.stopPad.mock.calls).toEqual([['17', 'a']])
  await say(0x90, 1, 90)
  input.state = 'disconnected'
  access.dispatchEvent(new Event('statechange'))
  await wait()
  expect(sampler.stopPad).toHaveBeenCalledTimes(2)
})

test('a pad that is held again while its first press still opens the file plays on', async () => {
  const { midi, identity, sampler, say } = await plugIn()
  Object.assign(sampler, { mode: 'hold', triggerPad: () => wait(50) })
  await midi.claim(identity)
  midi.learnPad(identity, 0)
  for (const velocity of [90, 0, 90, 0, 90]) await say(0x90, 1, velocity)
  await wait(100)
  expect(sampler.stopPad).not.toHaveBeenCalled()
  await say(0x90, 1, 0)
  expect(sampler.stopPad).toHaveBeenCalledOnce()
})

test('what was learnt is there at the next start, also when the browser calls the port otherwise', async () => {
  const first = await plugIn()
  await first.midi.claim(first.identity)
  first.midi.learnTarget(first.identity, 'studio.take')
  await first.say(0x90, 5, 100)
  const [, stored] = first.preferences.set.mock.lastCall ?? []
  const { router, say, midi } = await plugIn(JSON.parse(JSON.stringify(stored)))
  const take = vi.fn()
  router.register('studio.take', take)
  await wait()
  expect(midi.snapshot().devices.claimed).toEqual([first.identity])
  await say(0x90, 5, 100)
  expect(take).toHaveBeenCalledOnce()
})

test('a controller that was claimed under another identity stays released', async () => {
  const { identity, midi: first } = await plugIn()
  const [device] = first.snapshot().devices.devices
  const former = { ...device, identity: `${identity} before` }
  const { midi } = await plugIn({ portableDevices: [former], devices: { claimed: [former.identity], devices: [{}] } })
  await vi.waitFor(() => expect(midi.snapshot().devices.claimed).toContain(identity))
  await wait(50)
  expect(midi.snapshot().mappings.profiles).not.toHaveProperty([former.identity])
  await midi.release(identity)
  await wait(10)
  expect(midi.snapshot().devices.claimed).toEqual([])
})
