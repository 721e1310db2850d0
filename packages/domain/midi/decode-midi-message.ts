import type { MidiSignal } from '#contracts/midi/midi-device.ts'

/** Keys, knobs and faders; everything else that controllers say is nothing here. */
export function decodeMidiMessage([status = 0, number = 0, value = 0]: ArrayLike<number> & Iterable<number>): MidiSignal | null {
  const channel = status & 0x0f
  switch (status & 0xf0) {
    case 0x90:
      return { type: 'note', channel, number, value, active: value > 0 }
    case 0x80:
      return { type: 'note', channel, number, value: 0, active: false }
    case 0xb0:
      return { type: 'cc', channel, number, value, active: true }
    default:
      return null
  }
}
