import { flatCommands } from '../core/flat-commands.ts'
import { accept, isListOf, isRecord, isWritten, ownField, shape, type Read } from '../core/shape.ts'
import { toNumber, type Numeric } from '../core/to-number.ts'

export const SAMPLER_COMMAND_TYPES = Object.freeze({
  assign: 'sampler.slot.assign.v1',
  slotUpdate: 'sampler.slot.update.v1',
  slotPreview: 'sampler.slot.preview.v1',
  previewStop: 'sampler.preview.stop.v1',
  trigger: 'sampler.trigger.v1',
  stop: 'sampler.stop.v1',
  stopAll: 'sampler.stop-all.v1',
  bankSelect: 'sampler.bank.select.v1',
  bankAdd: 'sampler.bank.add.v1',
  bankRename: 'sampler.bank.rename.v1',
  bankReorder: 'sampler.bank.reorder.v1',
  bankDuplicate: 'sampler.bank.duplicate.v1',
  bankClear: 'sampler.bank.clear.v1',
  slotClear: 'sampler.slot.clear.v1',
  settings: 'sampler.settings.update.v1',
} as const)

const TYPES = SAMPLER_COMMAND_TYPES

const { refuse, text, validator } = flatCommands({
  errorName: 'SamplerCommandContractError',
  codePrefix: 'SAMPLER',
  notARecord: 'Команда сэмплера должна быть объектом.',
  missing: ' обязано.',
})

const slotId = text('slotId')
const bankId = text('bankId')
const name = text('name')
const patch = (code: string, message: string) => accept(isRecord, () => refuse(code, message))
const bankIds = accept(isListOf(isWritten), () => refuse('SAMPLER_BANK_ORDER_INVALID', 'bankIds обязателен.'))

interface Range {
  readonly start: Numeric
  readonly end: Numeric
}

/** The seconds to listen to. They are tested together: neither means anything alone. */
const readRange = accept(
  (command): command is Range => {
    const start = toNumber(ownField(command, 'start'))
    const end = toNumber(ownField(command, 'end'))
    return Number.isFinite(end - start) && end > start
  },
  () => refuse('SAMPLER_PREVIEW_RANGE_INVALID', 'Диапазон прослушивания обязателен.'),
)

const COMMANDS = {
  [TYPES.assign]: shape({ slotId, location: text('location') }),
  [TYPES.slotUpdate]: shape({ slotId, patch: patch('SAMPLER_SLOT_PATCH_INVALID', 'patch пэда обязателен.') }),
  [TYPES.slotPreview]: (command) => ({ ...shape({ slotId })(command), ...readRange(command) }),
  [TYPES.previewStop]: shape({}),
  [TYPES.trigger]: shape({ slotId }),
  [TYPES.stop]: shape({ slotId }),
  [TYPES.stopAll]: shape({}),
  [TYPES.bankSelect]: shape({ bankId }),
  [TYPES.bankAdd]: shape({ name }),
  [TYPES.bankRename]: shape({ bankId, name }),
  [TYPES.bankReorder]: shape({ bankIds }),
  [TYPES.bankDuplicate]: shape({ bankId }),
  [TYPES.bankClear]: shape({ bankId }),
  [TYPES.slotClear]: shape({ slotId }),
  [TYPES.settings]: shape({ patch: patch('SAMPLER_SETTINGS_INVALID', 'patch настроек обязателен.') }),
} satisfies Record<(typeof TYPES)[keyof typeof TYPES], Read<unknown>>

/** A pad command may name its bank; without one it means the active bank. */
export type SamplerCommand = ReturnType<typeof validateSamplerCommand>

/** Hands the command on as it is, or refuses it. */
export const validateSamplerCommand = validator(COMMANDS)
