import { expect, test } from 'vitest'
import { validateSamplerCommand } from './sampler-command.ts'

const command = (type: string, fields: object = {}) => ({
  type: `sampler.${type}.v1`,
  commandId: 'c1',
  createdAt: 'now',
  ...fields,
})

test.each([
  command('slot.assign', { slotId: '0', location: '/a.wav', bankId: 5 }),
  command('slot.preview', { slotId: '0', start: '1', end: '2' }),
  command('preview.stop'),
  command('stop-all'),
  command('bank.reorder', { bankIds: [] }),
])('$type passes as it is', (valid) => {
  expect(validateSamplerCommand(valid)).toBe(valid)
})

const RANGE = ['SAMPLER_PREVIEW_RANGE_INVALID', 'Диапазон прослушивания обязателен.'] as const

test.each([
  ['a', 'SAMPLER_COMMAND_INVALID', 'Команда сэмплера должна быть объектом.'],
  [{ type: 'sampler.stop-all.v1' }, 'SAMPLER_COMMAND_FIELD_INVALID', 'commandId обязано.'],
  [command('jump'), 'SAMPLER_COMMAND_UNSUPPORTED', 'Неизвестная команда: sampler.jump.v1.'],
  [command('slot.assign'), 'SAMPLER_COMMAND_FIELD_INVALID', 'slotId обязано.'],
  [command('slot.assign', { slotId: '0' }), 'SAMPLER_COMMAND_FIELD_INVALID', 'location обязано.'],
  [command('slot.update', { slotId: '0', patch: [] }), 'SAMPLER_SLOT_PATCH_INVALID', 'patch пэда обязателен.'],
  [command('slot.preview', { start: 1, end: 2 }), 'SAMPLER_COMMAND_FIELD_INVALID', 'slotId обязано.'],
  [command('slot.preview', { slotId: '0', start: 5, end: 5 }), ...RANGE],
  [command('slot.preview', { slotId: '0', end: 5 }), ...RANGE],
  [command('slot.preview', { slotId: '0', start: 0, end: Infinity }), ...RANGE],
  [command('bank.rename', { name: 'n' }), 'SAMPLER_COMMAND_FIELD_INVALID', 'bankId обязано.'],
  [command('bank.rename', { bankId: 'b' }), 'SAMPLER_COMMAND_FIELD_INVALID', 'name обязано.'],
  [command('bank.reorder'), 'SAMPLER_BANK_ORDER_INVALID', 'bankIds обязателен.'],
  [command('bank.reorder', { bankIds: ['a', ' '] }), 'SAMPLER_BANK_ORDER_INVALID', 'bankIds обязателен.'],
  [command('settings.update'), 'SAMPLER_SETTINGS_INVALID', 'patch настроек обязателен.'],
])('%j is refused', (invalid, code, message) => {
  const refusal = { name: 'SamplerCommandContractError', code, message }
  expect(() => validateSamplerCommand(invalid)).toThrow(expect.objectContaining(refusal))
})
