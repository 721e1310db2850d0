import { expect, test } from 'vitest'
import { createVideoSeekCommand, createVideoSettingsCommand } from './create-video-command.ts'
import {
  validateVideoDuplicateCommand,
  validateVideoImportCommand,
  validateVideoPlaybackCommand,
  validateVideoPrepareCommand,
  validateVideoRemoveCommand,
  validateVideoSeekCommand,
  validateVideoSettingsCommand,
} from './video-command.ts'

const VALIDATORS = {
  'material.video.import.v1': validateVideoImportCommand,
  'material.video.remove.v1': validateVideoRemoveCommand,
  'material.video.duplicate.v1': validateVideoDuplicateCommand,
  'video.prepare.v1': validateVideoPrepareCommand,
  'video.playback.control.v1': validateVideoPlaybackCommand,
  'video.seek.v1': validateVideoSeekCommand,
  'video.settings.update.v1': validateVideoSettingsCommand,
}
type Type = keyof typeof VALIDATORS

const stamp = { commandId: 'c', createdAt: 'now' }
const command = (type: string, payload?: unknown) => ({ type, version: 1, ...stamp, payload })
const seek = { materialId: 'm', surface: 'program', positionSeconds: 0, purpose: 'clock-observation' }

test.each<[Type, object]>([
  ['material.video.import.v1', { location: '/a.mp4', catalogScope: 'stream', more: [1] }],
  ['material.video.duplicate.v1', { materialId: 'm' }],
  ['video.playback.control.v1', { materialId: 'm', surface: 'physical-1', action: 'next' }],
  ['video.seek.v1', seek],
  ['video.seek.v1', { ...seek, surface: 'preview', purpose: 'trim-preview-end' }],
])('%s with %j passes as a copy', (type, payload) => {
  const valid = command(type, payload)
  const copy = VALIDATORS[type](valid)
  expect(copy).toStrictEqual(valid)
  expect(copy.payload).not.toBe(payload)
})

test.each<[Type, unknown, string]>([
  ['video.seek.v1', undefined, 'Неверная команда video.seek.v1.'],
  ['video.seek.v1', { ...command('video.seek.v1'), version: 2 }, 'Неверная команда video.seek.v1.'],
  ['video.seek.v1', command('video.prepare.v1'), 'Неверная команда video.seek.v1.'],
  ['video.prepare.v1', { ...command('video.prepare.v1'), commandId: '' }, 'Не задано commandId.'],
  ['video.prepare.v1', { type: 'video.prepare.v1', version: 1, commandId: 'c' }, 'Не задано createdAt.'],
  ['video.prepare.v1', command('video.prepare.v1'), 'Не задан VIDEO-материал.'],
])('%s refuses %j', (type, invalid, message) => {
  expect(() => VALIDATORS[type](invalid)).toThrow(new Error(message))
})

const material = { materialId: 'm' }

test.each<[Type, object, string]>([
  ['material.video.import.v1', {}, 'Не задан VIDEO-файл.'],
  ['material.video.duplicate.v1', {}, 'Не задано исходное видео.'],
  ['material.video.remove.v1', { materialId: 5 }, 'Не задан VIDEO-материал.'],
  ['video.playback.control.v1', material, 'Неверная VIDEO-поверхность.'],
  ['video.playback.control.v1', { ...material, surface: 'preview', action: 'stop' }, 'Неверная VIDEO-команда.'],
  ['video.seek.v1', { ...seek, surface: 'air', positionSeconds: -1 }, 'Неверная VIDEO-поверхность.'],
  ['video.seek.v1', { ...seek, positionSeconds: '5' }, 'Неверная VIDEO-позиция.'],
  ['video.seek.v1', { ...seek, positionSeconds: Infinity }, 'Неверная VIDEO-позиция.'],
  ['video.seek.v1', { ...seek, purpose: undefined }, 'Неверное назначение VIDEO seek.'],
  ['video.seek.v1', { ...seek, purpose: 'trim-preview' }, 'Просмотр trim разрешён только в Preview.'],
  ['video.settings.update.v1', { patch: { loop: true } }, 'Не задан VIDEO-материал.'],
  ['video.settings.update.v1', material, 'Нет VIDEO-настроек для изменения.'],
  ['video.settings.update.v1', { ...material, patch: {} }, 'Нет VIDEO-настроек для изменения.'],
  ['video.settings.update.v1', { ...material, patch: { volume: 101, speed: 1 } }, 'Неверная громкость VIDEO.'],
  ['video.settings.update.v1', { ...material, patch: { speed: 1, volume: 101 } }, 'Поле VIDEO не поддерживается: speed.'],
  ['video.settings.update.v1', { ...material, patch: { trimStart: -1 } }, 'Неверная граница VIDEO.'],
])('%s refuses the payload %j', (type, payload, message) => {
  expect(() => VALIDATORS[type](command(type, payload))).toThrow(new Error(message))
})

test('an import to an unknown place is refused before its file is looked at', () => {
  const refusal = expect.objectContaining({ code: 'MATERIAL_CATALOG_SCOPE_INVALID' })
  const invalid = command('material.video.import.v1', { catalogScope: 'physical-3' })
  expect(() => validateVideoImportCommand(invalid)).toThrow(refusal)
})

test('settings come back as they will be stored', () => {
  const patch = { loop: 'false', muted: 0, volume: '50', trimStart: '1.5', trimEnd: null }
  const valid = validateVideoSettingsCommand(command('video.settings.update.v1', { materialId: 'm', patch, more: 1 }))
  const stored = { loop: true, muted: false, volume: 50, trimStart: 1.5, trimEnd: null }
  expect(valid.payload).toStrictEqual({ materialId: 'm', patch: stored })
  expect(Object.isFrozen(valid) && Object.isFrozen(valid.payload) && Object.isFrozen(valid.payload.patch)).toBe(true)
})

test('commands that are made pass', () => {
  const made = createVideoSeekCommand({ ...stamp, materialId: 'm', surface: 'preview', positionSeconds: 2 })
  expect(validateVideoSeekCommand(made).payload.purpose).toBe('playback')
  const settings = createVideoSettingsCommand({ ...stamp, materialId: 'm', patch: { loop: true } })
  expect(validateVideoSettingsCommand(settings)).toStrictEqual(settings)
})
