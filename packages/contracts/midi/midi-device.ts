import type { MidiControl } from '../material/midi-command.ts'

/** What a controller says: which of its controls moved, and where to. */
export interface MidiSignal extends MidiControl {
  /** 0 to 127. */
  readonly value: number
  /** False for a key that was let go. */
  readonly active: boolean
}

export interface MidiPortInfo {
  readonly id: string
  /** The device behind the port, the same after a restart. An output bears the name of its input. */
  readonly identity: string
  /** What earlier versions called it. */
  readonly legacyIdentity: string
  readonly name: string
  readonly manufacturer: string
  readonly state: string
}

export interface MidiPorts {
  readonly inputs: readonly MidiPortInfo[]
  readonly outputs: readonly MidiPortInfo[]
}

export interface MidiMessageNotice {
  readonly deviceIdentity: string
  readonly deviceId: string
  readonly deviceName: string
  readonly control: MidiSignal
  /** When it came, in milliseconds: a busy page hears it later. */
  readonly timeStamp: number
}

export interface MidiDevice extends MidiPortInfo {
  readonly claimed: boolean
}

export interface MidiDeviceState {
  readonly revision: number
  /** Identities, of absent devices too. */
  readonly claimed: readonly string[]
  readonly devices: readonly MidiDevice[]
}

/** Whatever brings the bytes of controllers. */
export interface MidiBackend {
  start(): Promise<MidiPorts>
  snapshot(): MidiPorts
  claim(identity: string): Promise<void>
  release(identity: string): Promise<void>
  subscribeDevices(listener: (ports: MidiPorts) => void): () => void
  subscribeMessages(listener: (notice: MidiMessageNotice) => void): () => void
}
