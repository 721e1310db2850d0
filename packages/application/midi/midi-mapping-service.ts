import { codedError } from '#contracts/core/coded-error.ts'
import { isColour } from '#contracts/core/colour.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { isOneOf, isRecord, ownEntry, ownField } from '#contracts/core/shape.ts'
import { MIDI_COMMAND_TYPES as TYPES, validateMidiCommand, type MidiControl } from '#contracts/material/midi-command.ts'
import {
  controlSignature,
  DEFAULT_PAGE_SIZE,
  LED_MODES,
  LOGICAL_PADS,
  padPages,
  type MidiMapping,
  type MidiMappingState,
  type MidiPadLayout,
  type MidiProfile,
  type MidiProfileSet,
} from '#contracts/midi/midi-mapping.ts'
import { createPublisher } from '../core/publisher.ts'

export interface MidiMappingEvent extends DomainEvent<'midi.mapping.changed.v1' | 'midi.mapping.feedback.changed.v1'> {
  readonly deviceIdentity?: string
  readonly mappingId?: string
  readonly state: MidiMappingState
}

type Mutable<Value> = { -readonly [Key in keyof Value]: Value[Key] }
type Profile = Mutable<Omit<MidiProfile, 'mappings'>> & { mappings: Record<string, MidiMapping> }
interface ProfileSet {
  activeProfileId: string
  readonly profiles: Record<string, Profile>
}

const DEFAULT_ID = 'default'
const DEFAULT_NAME = 'Основной'
const DEFAULT_COLOUR = '#7652d6'
const isLedMode = isOneOf(LED_MODES)

const between = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/** What older documents left out or spoilt is mended. */
function layoutOf(layout: Partial<MidiPadLayout> | undefined): MidiPadLayout {
  const pageSize = between(Math.trunc(Number(layout?.pageSize)) || DEFAULT_PAGE_SIZE, 1, LOGICAL_PADS)
  const activePage = between(Math.trunc(Number(layout?.activePage)) || 0, 0, padPages({ pageSize }) - 1)
  return { pageSize, activePage, logicalSlots: LOGICAL_PADS }
}

const newProfile = (id: string, name = id): Profile => ({ id, name, mappings: {}, layout: layoutOf(undefined) })
const newSet = (): ProfileSet => ({
  activeProfileId: DEFAULT_ID,
  profiles: { [DEFAULT_ID]: newProfile(DEFAULT_ID, DEFAULT_NAME) },
})

/** Whether anybody did anything with it: looking at a device is enough to make it. */
function isUntouched({ activeProfileId, profiles }: MidiProfileSet): boolean {
  const [profile, another] = Object.values(profiles)
  if (!profile || another || activeProfileId !== DEFAULT_ID || profile.name !== DEFAULT_NAME) return false
  const { pageSize, activePage } = layoutOf(profile.layout)
  return Object.keys(profile.mappings).length === 0 && pageSize === DEFAULT_PAGE_SIZE && activePage === 0
}

/** A stored set whose chosen profile is gone goes on with another one, and a profile that lost its name or mappings without them. */
function readSet(set: MidiProfileSet): ProfileSet {
  const copy = deepCopy(set) as ProfileSet
  if (!isRecord(copy.profiles)) return newSet()
  for (const [id, profile] of Object.entries(copy.profiles)) {
    if (!isRecord(profile)) delete copy.profiles[id]
    else copy.profiles[id] = { ...profile, id, mappings: isRecord(profile.mappings) ? profile.mappings : {} }
  }
  const [first] = Object.keys(copy.profiles)
  if (first === undefined) return newSet()
  if (!ownEntry(copy.profiles, copy.activeProfileId)) copy.activeProfileId = first
  return copy
}

/** What the controls of each controller do, one mapping a control. */
export function createMidiMappingService({ initialState }: { readonly initialState?: MidiMappingState | undefined } = {}) {
  const events = createPublisher<MidiMappingEvent>()
  const stored = isRecord(initialState?.profiles) ? initialState.profiles : {}
  let sets = new Map(Object.entries(stored).map(([identity, set]) => [identity, readSet(set)]))
  let revision = 0

  const snapshot = (): MidiMappingState => ({ revision, profiles: deepCopy(Object.fromEntries(sets)) })

  function tell(fields: Omit<MidiMappingEvent, 'state'>): MidiMappingEvent {
    revision++
    const event = { ...fields, state: snapshot() } as MidiMappingEvent
    events.publish(event)
    return event
  }

  function setOf(identity: string): ProfileSet {
    const set = sets.get(identity) ?? newSet()
    sets.set(identity, set)
    return set
  }

  function profileOf({ profiles }: ProfileSet, id: string): Profile {
    const profile = ownEntry(profiles, id) ?? newProfile(id)
    profiles[id] = profile
    profile.layout = layoutOf(profile.layout)
    return profile
  }

  function activeProfile(identity: string): Profile {
    const set = setOf(identity)
    return profileOf(set, set.activeProfileId)
  }

  function setMapping(
    profile: Profile,
    command: Extract<ReturnType<typeof validateMidiCommand>, { type: typeof TYPES.mappingSet }>,
  ) {
    const { mappingId, control, action, payload } = command
    const signature = controlSignature(control)
    for (const [id, mapping] of Object.entries(profile.mappings))
      if (id !== mappingId && controlSignature(mapping.control) === signature) delete profile.mappings[id]
    const { color, ledMode } = ownEntry(profile.mappings, mappingId) ?? { color: DEFAULT_COLOUR, ledMode: 'on' }
    const copied = deepCopy({ control, payload: isRecord(payload) ? payload : {} })
    profile.mappings[mappingId] = { id: mappingId, ...copied, action, color, ledMode }
  }

  function apply(command: ReturnType<typeof validateMidiCommand>): void {
    const { type } = command
    if (type === TYPES.claim || type === TYPES.release)
      throw codedError('MIDI_MAPPING_COMMAND_UNSUPPORTED', 'Команда не принадлежит сервису назначений.')
    const set = setOf(command.deviceIdentity)
    if (type === TYPES.mappingRemove) {
      const mappings = ownEntry(set.profiles, command.profileId)?.mappings
      if (mappings) delete mappings[command.mappingId]
      return
    }
    const profile = profileOf(set, command.profileId)
    if (type === TYPES.profileSelect) set.activeProfileId = command.profileId
    else if (type === TYPES.layoutConfigure) profile.layout = layoutOf({ ...profile.layout, pageSize: command.pageSize })
    else if (type === TYPES.pageSelect) profile.layout = layoutOf({ ...profile.layout, activePage: command.pageIndex })
    else setMapping(profile, command)
  }

  function assertRestorable(profiles: unknown): asserts profiles is Readonly<Record<string, MidiProfileSet>> {
    if (!isRecord(profiles)) throw new Error('Неверный профиль назначений МИДИ.')
    for (const [deviceIdentity, set] of Object.entries(profiles)) {
      const own = ownField(set, 'profiles')
      if (!isRecord(own) || !isRecord(ownEntry(own, String(ownField(set, 'activeProfileId')))))
        throw new Error('В профиле МИДИ отсутствует выбранный набор.')
      for (const [profileId, profile] of Object.entries(own))
        for (const mapping of Object.values(Object(ownField(profile, 'mappings')) as object)) {
          const [mappingId, control, action] = ['id', 'control', 'action'].map((name) => ownField(mapping, name))
          const payload = ownField(mapping, 'payload') ?? {}
          const stamp = { commandId: 'validate', createdAt: 'validate' }
          validateMidiCommand({
            type: TYPES.mappingSet,
            ...stamp,
            deviceIdentity,
            profileId,
            mappingId,
            control,
            action,
            payload,
          })
        }
    }
  }

  return Object.freeze({
    handle(given: unknown): MidiMappingEvent {
      const command = validateMidiCommand(given)
      apply(command)
      return tell({ type: 'midi.mapping.changed.v1', deviceIdentity: command.deviceIdentity })
    },
    resolve(identity: string, control: MidiControl): MidiMapping | null {
      const set = sets.get(identity)
      const mappings = set && ownEntry(set.profiles, set.activeProfileId)?.mappings
      const signature = controlSignature(control)
      return Object.values(mappings ?? {}).find((mapping) => controlSignature(mapping.control) === signature) ?? null
    },
    activeProfile: (identity: string): MidiProfile => deepCopy(activeProfile(identity)),
    /** Whether the device has a set, without making one. */
    knows: (identity: string): boolean => sets.has(identity),
    setFeedback(
      deviceIdentity: string,
      mappingId: string,
      { color, ledMode }: { color?: unknown; ledMode?: unknown },
    ): MidiMapping | null {
      const { mappings } = activeProfile(deviceIdentity)
      const before = ownEntry(mappings, mappingId)
      if (!before) return null
      const mapping = {
        ...before,
        ...(isColour(color) && { color: color.toLowerCase() }),
        ...(isLedMode(ledMode) && { ledMode }),
      }
      mappings[mappingId] = mapping
      tell({ type: 'midi.mapping.feedback.changed.v1', deviceIdentity, mappingId })
      return deepCopy(mapping)
    },
    /** All of it, or an error and nothing. */
    restoreProfile(state: unknown): void {
      const profiles = ownField(state, 'profiles')
      assertRestorable(profiles)
      sets = new Map(Object.entries(profiles).map(([identity, set]) => [identity, readSet(set)]))
      tell({ type: 'midi.mapping.changed.v1' })
    },
    /** A device has another name now. What was done under the new one stays. */
    migrateIdentity(from: string, to: string): boolean {
      const set = sets.get(from)
      const present = sets.get(to)
      if (from === to || !set || (present && !isUntouched(present))) return false
      sets.set(to, set)
      sets.delete(from)
      revision++
      return true
    },
    snapshot,
    subscribe: events.subscribe,
  })
}

export type MidiMappingService = ReturnType<typeof createMidiMappingService>
