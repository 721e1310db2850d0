import { isRecord, isText, ownField } from '#contracts/core/shape.ts'
import type { MidiPortInfo } from '#contracts/midi/midi-device.ts'
import type { MidiProfileDocument, MidiProfileSet, PortableMidiDevice } from '#contracts/midi/midi-mapping.ts'
import { deviceOfIdentity } from '#domain/midi/midi-identity.ts'

export interface PortableMatch {
  readonly previous: string
  readonly current: string
  /** Whether the device was claimed under its former identity. */
  readonly claimed: boolean
}

type Named = Pick<PortableMidiDevice, 'manufacturer' | 'name'>

const keyOf = ({ manufacturer, name }: Named) => [manufacturer, name].map((text) => text.trim().toLowerCase()).join('::')
const isNamed = (device: unknown) => ['manufacturer', 'name'].every((key) => isText(ownField(device, key)))
const listOf = <Device extends Named>(value: readonly Device[] | undefined): readonly Device[] =>
  Array.isArray(value) ? value.filter(isNamed) : []
const hasMappings = (set: MidiProfileSet | undefined) =>
  Object.values(set?.profiles ?? {}).some(({ mappings }) => isRecord(mappings) && Object.keys(mappings).length > 0)

/** Finds the stored mappings of devices that are here under another identity: as far as only one can be meant. */
export function portableMidiMatches(
  { portableDevices, mappings, devices }: MidiProfileDocument,
  inputs: readonly MidiPortInfo[],
): readonly PortableMatch[] {
  const profiles = mappings?.profiles ?? {}
  const [portable, stored] = [listOf(portableDevices), listOf(devices?.devices)]
  const known = new Map<string, PortableMidiDevice>()
  for (const device of [...portable, ...stored]) known.set(device.identity, device)
  for (const identity of Object.keys(profiles)) {
    const named = known.has(identity) ? undefined : deviceOfIdentity(identity)
    if (named) known.set(identity, { identity, ...named })
  }

  const isPresent = (identity: string) => inputs.some((input) => input.identity === identity)
  return [...new Set([...known.values()].map(keyOf))].flatMap((key): readonly PortableMatch[] => {
    const ofKind = <Device extends Named>(list: readonly Device[]) => list.filter((device) => keyOf(device) === key)
    const [current, twin] = ofKind(inputs)
    if (!current || twin) return []
    const [mapped, rival] = ofKind([...known.values()]).filter(({ identity }) => hasMappings(profiles[identity]))
    if (rival) return []
    const [only, another] = ofKind(portable.length > 0 ? portable : stored)
    const source = mapped ?? (another ? undefined : only)
    if (!source || isPresent(source.identity)) return []
    const claimed = Array.isArray(devices?.claimed) ? devices.claimed.includes(source.identity) : source.claimed === true
    return [{ previous: source.identity, current: current.identity, claimed }]
  })
}
