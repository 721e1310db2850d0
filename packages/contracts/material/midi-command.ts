import { flatCommands } from '../core/flat-commands.ts'
import { accept, isCount, isOneOf, isWholeNumberFrom, ownField, shape, type Read } from '../core/shape.ts'

export const MIDI_COMMAND_TYPES = Object.freeze({
  claim: 'midi.device.claim.v1',
  release: 'midi.device.release.v1',
  mappingSet: 'midi.mapping.set.v1',
  mappingRemove: 'midi.mapping.remove.v1',
  profileSelect: 'midi.profile.select.v1',
  layoutConfigure: 'midi.layout.configure.v1',
  pageSelect: 'midi.pad-page.select.v1',
} as const)

const TYPES = MIDI_COMMAND_TYPES

const { refuse, text, validator } = flatCommands({
  errorName: 'MidiCommandContractError',
  codePrefix: 'MIDI',
  notARecord: 'Команда МИДИ должна быть объектом.',
  missing: ' обязательно.',
})

/** A key, a knob or a fader of a controller. */
export interface MidiControl {
  readonly type: 'note' | 'cc'
  readonly channel: number
  readonly number: number
}

const isControlType = isOneOf(['note', 'cc'])

function isMidiControl(value: unknown): value is MidiControl {
  return (
    isControlType(ownField(value, 'type')) &&
    Number.isInteger(ownField(value, 'channel')) &&
    Number.isInteger(ownField(value, 'number'))
  )
}

const deviceIdentity = text('deviceIdentity')
const profileId = text('profileId')
const mappingId = text('mappingId')

const COMMANDS = {
  [TYPES.claim]: shape({ deviceIdentity }),
  [TYPES.release]: shape({ deviceIdentity }),
  [TYPES.mappingSet]: shape({
    deviceIdentity,
    profileId,
    mappingId,
    action: text('action'),
    control: accept(isMidiControl, () => refuse('MIDI_CONTROL_INVALID', 'Канал и контрол МИДИ обязательны.')),
    /** Parameters of the action; whoever carries it out tests them. */
    payload: (value): unknown => value,
  }),
  [TYPES.mappingRemove]: shape({ deviceIdentity, profileId, mappingId }),
  [TYPES.profileSelect]: shape({ deviceIdentity, profileId }),
  [TYPES.layoutConfigure]: shape({
    deviceIdentity,
    profileId,
    pageSize: accept(isWholeNumberFrom(1, 64), () =>
      refuse('MIDI_PAGE_SIZE_INVALID', 'Размер страницы МИДИ должен быть от 1 до 64.'),
    ),
  }),
  [TYPES.pageSelect]: shape({
    deviceIdentity,
    profileId,
    pageIndex: accept(isCount, () => refuse('MIDI_PAGE_INDEX_INVALID', 'Номер страницы МИДИ должен быть неотрицательным.')),
  }),
} satisfies Record<(typeof TYPES)[keyof typeof TYPES], Read<unknown>>

export type MidiCommand = ReturnType<typeof validateMidiCommand>

/** Hands the command on as it is, or refuses it. */
export const validateMidiCommand = validator(COMMANDS)
