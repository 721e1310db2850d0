import type { MidiControl } from '../material/midi-command.ts'
import type { MidiDeviceState } from './midi-device.ts'

export const LED_MODES = ['on', 'blink', 'off'] as const
export type LedMode = (typeof LED_MODES)[number]

/** What one control of a controller does. */
export interface MidiMapping {
  readonly id: string
  readonly control: MidiControl
  readonly action: string
  readonly payload: Readonly<Record<string, unknown>>
  readonly color: string
  readonly ledMode: LedMode
}

/** How the pads of a controller leaf through the pads of the sampler. */
export interface MidiPadLayout {
  readonly pageSize: number
  readonly activePage: number
  readonly logicalSlots: number
}

export interface MidiProfile {
  readonly id: string
  readonly name: string
  readonly mappings: Readonly<Record<string, MidiMapping>>
  readonly layout: MidiPadLayout
}

export interface MidiProfileSet {
  readonly activeProfileId: string
  readonly profiles: Readonly<Record<string, MidiProfile>>
}

export interface MidiMappingState {
  readonly revision: number
  /** By the identity of the device. */
  readonly profiles: Readonly<Record<string, MidiProfileSet>>
}

/** A device on the machine where the profile was made. */
export interface PortableMidiDevice {
  readonly identity: string
  readonly manufacturer: string
  readonly name: string
  readonly claimed?: boolean
}

/** All that is kept of controllers. */
export interface MidiProfileDocument {
  readonly devices?: Partial<MidiDeviceState>
  readonly mappings?: MidiMappingState
  readonly portableDevices?: readonly PortableMidiDevice[]
}

export const LOGICAL_PADS = 64
export const DEFAULT_PAGE_SIZE = 16
export const padPages = ({ pageSize }: Pick<MidiPadLayout, 'pageSize'>): number => Math.ceil(LOGICAL_PADS / pageSize)

/** Tells a control from the others of its device. */
export const controlSignature = ({ type, channel, number }: MidiControl): string => [type, channel, number].join(':')
