import type { MidiPortInfo } from '#contracts/midi/midi-device.ts'

/** What the operator reads. Equal controllers get numbers; which is which shows as soon as one of its keys is pressed. */
export function midiDeviceName({ identity, name }: MidiPortInfo, devices: readonly MidiPortInfo[]): string {
  const equal = devices.filter((one) => one.name === name).map((one) => one.identity)
  return equal.length > 1 ? `${name} (${equal.toSorted().indexOf(identity) + 1})` : name
}
