import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { MidiBackend, MidiMessageNotice, MidiPortInfo, MidiPorts } from '#contracts/midi/midi-device.ts'
import { createOnce } from '#application/core/once.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { decodeMidiMessage } from '#domain/midi/decode-midi-message.ts'
import { legacyMidiIdentity, normalizedPortName, portGroup, stableMidiIdentity } from '#domain/midi/midi-identity.ts'
import { LIGHTS_OFF } from './apc-lights.ts'

export interface MidiBackendOptions {
  /** Absent where the page can't have controllers. */
  readonly requestAccess: ((options: MIDIOptions) => Promise<MIDIAccess>) | undefined
}

interface OpenInput {
  readonly port: MIDIInput
  readonly identity: string
  readonly listener: (event: MIDIMessageEvent) => void
}

const APC_MINI = /\bapc\s*mini\s*mk\s*2(?:\s+control)?$/
const REFUSALS = /not granted|permission|denied/i

const isAvailable = ({ state }: MIDIPort) => state !== 'disconnected'

function accessFailure(error: unknown): unknown {
  const isRefusal = (error instanceof Error && error.name === 'NotAllowedError') || REFUSALS.test(errorMessage(error))
  if (!isRefusal) return error
  const message = 'Нет разрешения на МИДИ. Разрешите доступ в настройках системы и повторите подключение.'
  return codedError('MIDI_ACCESS_DENIED', message, { cause: error })
}

/** The ports of controllers: only those of claimed devices are open. */
export function createMidiBackend({ requestAccess }: MidiBackendOptions) {
  const claimed = new Set<string>()
  const deviceListeners = new Set<(ports: MidiPorts) => void>()
  const messageListeners = new Set<(notice: MidiMessageNotice) => void>()
  const openInputs = new Map<string, OpenInput>()
  /** By the identity of the device. */
  const openOutputs = new Map<string, MIDIOutput>()
  const work = createSerialQueue()
  const ending = new AbortController()
  let access: MIDIAccess | undefined
  const opening = createOnce(open)
  let disposed = false

  const inputs = () => [...(access?.inputs.values() ?? [])].filter(isAvailable)
  const outputs = () => [...(access?.outputs.values() ?? [])].filter(isAvailable)
  const ofGroup = <Port extends MIDIPort>(ports: readonly Port[], group: string) =>
    ports.filter((port) => portGroup(port) === group)

  /** Twins can't be told apart: none of them has an output. */
  function pairedOutput(input: MIDIInput): MIDIOutput | undefined {
    const group = portGroup(input)
    const [output, another] = ofGroup(outputs(), group)
    return another || ofGroup(inputs(), group).length !== 1 ? undefined : output
  }

  function infoOf(port: MIDIPort, identity = stableMidiIdentity(port)): MidiPortInfo {
    const { id, name, manufacturer, state } = port
    return {
      id,
      identity,
      legacyIdentity: legacyMidiIdentity(port),
      name: name || 'МИДИ-устройство',
      manufacturer: manufacturer ?? '',
      state: state || 'connected',
    }
  }

  function snapshot(): MidiPorts {
    return {
      inputs: inputs().map((port) => infoOf(port)),
      outputs: outputs().map((port) => {
        const [input, twin] = ofGroup(inputs(), portGroup(port))
        return infoOf(port, input && !twin ? stableMidiIdentity(input) : undefined)
      }),
    }
  }

  function tell<Notice>(listeners: ReadonlySet<(notice: Notice) => void>, notice: Notice): void {
    for (const listener of [...listeners]) {
      try {
        listener(deepCopy(notice))
      } catch (error) {
        console.error('Ошибка обработчика МИДИ.', error)
      }
    }
  }

  /* ------------------------------------------------------------ opening and closing */

  async function closeOutput(identity: string, port: MIDIOutput): Promise<void> {
    openOutputs.delete(identity)
    if (isAvailable(port) && APC_MINI.test(normalizedPortName(port))) trySend(port, LIGHTS_OFF)
    await port.close()
  }

  async function closeInput({ port, listener }: OpenInput): Promise<void> {
    port.removeEventListener('midimessage', listener as EventListener)
    openInputs.delete(port.id)
    await port.close()
  }

  function listen(port: MIDIInput, identity: string): OpenInput {
    const listener = ({ data, timeStamp }: MIDIMessageEvent) => {
      const control = !disposed && claimed.has(identity) && data ? decodeMidiMessage(data) : null
      if (control)
        tell(messageListeners, { deviceIdentity: identity, deviceId: port.id, deviceName: port.name ?? '', control, timeStamp })
    }
    const opened = { port, identity, listener }
    port.addEventListener('midimessage', listener as EventListener)
    openInputs.set(port.id, opened)
    return opened
  }

  async function openDevice(input: MIDIInput, identity: string): Promise<void> {
    let opened = openInputs.get(input.id)
    if (!opened) {
      await input.open()
      if (disposed || !claimed.has(identity)) {
        await input.close()
        return
      }
      opened = listen(input, identity)
    }
    const output = pairedOutput(input)
    if (!output || openOutputs.has(identity)) return
    try {
      await output.open()
      openOutputs.set(identity, output)
    } catch (error) {
      await closeInput(opened)
      throw error
    }
  }

  /** The only place where ports are opened and closed. */
  async function reconcile(): Promise<void> {
    const present = inputs()
    const isWanted = (identity: string) => !disposed && claimed.has(identity)
    const closings = [
      ...[...openOutputs].flatMap(([identity, port]) => {
        const input = present.find((one) => stableMidiIdentity(one) === identity)
        return isWanted(identity) && input && pairedOutput(input) === port ? [] : [closeOutput(identity, port)]
      }),
      ...[...openInputs.values()].flatMap((opened) =>
        isWanted(opened.identity) && present.includes(opened.port) ? [] : [closeInput(opened)],
      ),
    ]
    const failures = (await Promise.allSettled(closings)).flatMap((end) => (end.status === 'rejected' ? [end.reason] : []))
    if (failures.length > 0) throw new AggregateError(failures, 'Не удалось полностью освободить МИДИ-порты.')
    for (const input of inputs()) {
      const identity = stableMidiIdentity(input)
      if (isWanted(identity)) await openDevice(input, identity)
    }
  }

  async function portsChanged(): Promise<void> {
    if (disposed) return
    tell(deviceListeners, snapshot())
    try {
      await work.run(reconcile)
      if (!disposed) tell(deviceListeners, snapshot())
    } catch (error) {
      console.error('Не удалось подключить МИДИ.', error)
    }
  }

  /* ------------------------------------------------------------ life */

  async function open(): Promise<MidiPorts> {
    if (!requestAccess) throw codedError('MIDI_BACKEND_UNAVAILABLE', 'МИДИ недоступно.')
    try {
      const granted = await requestAccess({ sysex: false })
      if (disposed) return snapshot()
      access = granted
      access.addEventListener('statechange', () => void portsChanged(), { signal: ending.signal })
      void portsChanged()
      return snapshot()
    } catch (error) {
      throw accessFailure(error)
    }
  }

  function start(): Promise<MidiPorts> {
    return disposed ? Promise.reject(codedError('MIDI_DISPOSED', 'МИДИ отключено.')) : opening.run()
  }

  async function claim(identity: string): Promise<void> {
    await start()
    claimed.add(identity)
    try {
      await work.run(reconcile)
    } catch (error) {
      claimed.delete(identity)
      await work.run(reconcile)
      throw error
    }
  }

  const subscription =
    <Notice>(listeners: Set<(notice: Notice) => void>) =>
    (listener: (notice: Notice) => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    }

  return Object.freeze({
    start,
    snapshot,
    claim,
    async release(identity: string): Promise<void> {
      claimed.delete(identity)
      await work.run(reconcile)
    },
    /** Whether the port took it. */
    send(identity: string, bytes: readonly number[]): boolean {
      const port = claimed.has(identity) && !disposed ? openOutputs.get(identity) : undefined
      return port !== undefined && isAvailable(port) && trySend(port, bytes)
    },
    subscribeDevices: subscription(deviceListeners),
    subscribeMessages: subscription(messageListeners),
    async dispose(): Promise<void> {
      if (disposed) return
      disposed = true
      claimed.clear()
      ending.abort()
      await opening.result()
      await work.run(reconcile)
      deviceListeners.clear()
      messageListeners.clear()
    },
  } satisfies MidiBackend & Record<string, unknown>)
}

function trySend(port: MIDIOutput, bytes: readonly number[]): boolean {
  try {
    port.send([...bytes])
    return true
  } catch {
    return false
  }
}

export type PageMidiBackend = ReturnType<typeof createMidiBackend>
