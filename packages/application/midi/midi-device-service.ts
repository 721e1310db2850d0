import { codedError, failureOf, type Failure } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { MIDI_COMMAND_TYPES, validateMidiCommand } from '#contracts/material/midi-command.ts'
import type { MidiBackend, MidiDeviceState, MidiMessageNotice, MidiPortInfo, MidiPorts } from '#contracts/midi/midi-device.ts'
import { assertMidiBackendPort } from '#ports/core/port-checks.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'

export interface MidiDeviceServiceOptions {
  readonly backend: MidiBackend
  readonly initialState?: Partial<MidiDeviceState> | undefined
}

type Stated<Type extends string, Fields = unknown> = DomainEvent<Type> & Fields & { readonly state: MidiDeviceState }
export type MidiDeviceEvent =
  | Stated<'midi.devices.changed.v1'>
  | Stated<'midi.device.claimed.v1' | 'midi.device.released.v1', { readonly deviceIdentity: string }>
  | Stated<'midi.device.connection.failed.v1', { readonly deviceIdentity: string; readonly error: Failure }>
  | Stated<'midi.message.received.v1', { readonly message: MidiMessageNotice }>

const claimsOf = (state: unknown): readonly string[] => {
  const claimed = ownField(state, 'claimed')
  return Array.isArray(claimed) ? claimed : []
}

/** As soon as they are plugged in, some controllers tell where all their faders and switches stand. A hand comes later. */
const SETTLING_MS = 500

/** Which controllers are here, and which of them belong to the studio, also while they are away. */
export function createMidiDeviceService({ backend, initialState }: MidiDeviceServiceOptions) {
  assertMidiBackendPort(backend)
  const claimed = new Set(claimsOf(initialState))
  const connected = new Set<string>()
  const connecting = new Map<string, Promise<void>>()
  /** Devices that were plugged in just now, also one in another socket, which is claimed only after that. */
  const settling = new Set<string>()
  const executor = createCommandExecutor()
  const commands = createSerialQueue()
  const events = createPublisher<MidiDeviceEvent>()
  let inputs: readonly MidiPortInfo[] = []
  let revision = 0
  let started = false
  let disposed = false
  let starting: Promise<MidiDeviceState> | undefined
  let endings: readonly (() => void)[] = []

  const snapshot = (): MidiDeviceState => ({
    revision,
    claimed: [...claimed],
    devices: inputs.map((input) => ({ ...input, claimed: claimed.has(input.identity) })),
  })

  function tell<Fields extends { readonly type: MidiDeviceEvent['type'] }>(fields: Fields) {
    const event = { ...fields, state: snapshot() }
    if (!disposed) events.publish(event as unknown as MidiDeviceEvent)
    return event
  }

  async function openDevice(identity: string): Promise<void> {
    try {
      await backend.claim(identity)
      if (disposed) await backend.release(identity)
      else connected.add(identity)
    } catch (error) {
      const failure = failureOf(error, 'MIDI_CONNECTION_FAILED')
      tell({ type: 'midi.device.connection.failed.v1', deviceIdentity: identity, error: failure })
      throw error
    } finally {
      connecting.delete(identity)
    }
  }

  function connect(identity: string): Promise<void> {
    if (connected.has(identity)) return Promise.resolve()
    const running = connecting.get(identity) ?? openDevice(identity)
    connecting.set(identity, running)
    return running
  }

  const isPresent = (identity: string) => inputs.some((input) => input.identity === identity)
  const connectPresent = () => Promise.allSettled([...claimed].filter(isPresent).map(connect))

  /** Earlier versions knew devices by another name. */
  function renameClaims(): void {
    for (const identity of [...claimed]) {
      const [input, twin] = inputs.filter(({ legacyIdentity }) => legacyIdentity === identity)
      if (!input || twin || isPresent(identity)) continue
      claimed.delete(identity)
      claimed.add(input.identity)
    }
  }

  function letSettle(identity: string): void {
    settling.add(identity)
    setTimeout(() => settling.delete(identity), SETTLING_MS)
  }

  function portsChanged(ports: MidiPorts): void {
    if (disposed) return
    for (const { identity } of ports.inputs) if (started && !isPresent(identity)) letSettle(identity)
    inputs = deepCopy(ports.inputs)
    renameClaims()
    revision++
    tell({ type: 'midi.devices.changed.v1' })
    if (started) void connectPresent()
  }

  async function begin(): Promise<MidiDeviceState> {
    await backend.start()
    if (disposed) return snapshot()
    endings = [
      backend.subscribeDevices(portsChanged),
      backend.subscribeMessages((message) => {
        const { deviceIdentity: identity } = message
        if (claimed.has(identity) && !settling.has(identity)) tell({ type: 'midi.message.received.v1', message })
      }),
    ]
    portsChanged(backend.snapshot())
    started = true
    await connectPresent()
    return snapshot()
  }

  async function claim(deviceIdentity: string) {
    await connect(deviceIdentity)
    claimed.add(deviceIdentity)
    revision++
    return tell({ type: 'midi.device.claimed.v1', deviceIdentity })
  }

  async function release(deviceIdentity: string) {
    await connecting.get(deviceIdentity)?.catch(() => undefined)
    await backend.release(deviceIdentity)
    connected.delete(deviceIdentity)
    claimed.delete(deviceIdentity)
    revision++
    return tell({ type: 'midi.device.released.v1', deviceIdentity })
  }

  async function dispose(): Promise<void> {
    if (disposed) return
    disposed = true
    for (const end of endings) end()
    await commands.whenIdle()
    await starting?.catch(() => undefined)
    for (const identity of claimed) await backend.release(identity).catch(() => undefined)
    events.dispose()
  }

  return Object.freeze({
    start(): Promise<MidiDeviceState> {
      if (!starting) {
        starting = begin()
        starting.catch(() => {
          starting = undefined
          started = false
        })
      }
      return starting
    },
    async handle(given: unknown) {
      const command = deepCopy(validateMidiCommand(given))
      return executor.run(command as object, () =>
        commands.run(async () => {
          if (disposed) throw codedError('MIDI_DISPOSED', 'МИДИ отключено.')
          if (command.type === MIDI_COMMAND_TYPES.claim) return claim(command.deviceIdentity)
          if (command.type === MIDI_COMMAND_TYPES.release) return release(command.deviceIdentity)
          throw codedError('MIDI_DEVICE_COMMAND_UNSUPPORTED', 'Команда не принадлежит сервису устройств.')
        }),
      )
    },
    async restoreProfile(state: unknown) {
      await commands.whenIdle()
      const wanted = claimsOf(state)
      for (const identity of claimed) {
        if (wanted.includes(identity)) continue
        await backend.release(identity)
        connected.delete(identity)
      }
      claimed.clear()
      // A busy one leaves those after it claimed.
      for (const identity of wanted) claimed.add(identity)
      for (const identity of wanted) if (isPresent(identity)) await connect(identity)
      revision++
      return tell({ type: 'midi.devices.changed.v1' })
    },
    snapshot,
    subscribe: events.subscribe,
    dispose,
  })
}

export type MidiDeviceService = ReturnType<typeof createMidiDeviceService>
