import { expect, test } from 'vitest'
import { createPresentationSettingsCommand, validatePresentationCommand } from './presentation-command.ts'

const command = (type: string, payload?: unknown) => ({ type, commandId: 'c', correlationId: 'c', createdAt: 'now', payload })

test.each([
  command('material.pptx.import.v1', { location: '/a.pptx' }),
  command('pptx.open.v1', { materialId: 'm' }),
  command('pptx.readonly.confirm.v1', { materialId: 'm', accepted: false }),
  command('pptx.slide.change.v1', { materialId: 'm', surface: 'stream-preview', slide: 1 }),
  command('pptx.settings.update.v1', { materialId: 'm', patch: {} }),
])('%j passes as it is', (valid) => {
  expect(validatePresentationCommand(valid)).toBe(valid)
})

test.each([
  [undefined, 'PPTX_COMMAND_INVALID', 'Команда PPTX должна быть объектом.'],
  [command('pptx.fly.v1'), 'PPTX_COMMAND_UNSUPPORTED', 'Команда PPTX не поддерживается.'],
  [{ type: 'pptx.open.v1', commandId: 'c', correlationId: 'c' }, 'PPTX_COMMAND_FIELD_INVALID', 'Поле createdAt обязательно.'],
  [command('pptx.open.v1', []), 'PPTX_COMMAND_PAYLOAD_INVALID', 'Нужны параметры команды PPTX.'],
  [command('material.pptx.import.v1', {}), 'PPTX_LOCATION_REQUIRED', 'Для импорта PPTX требуется location.'],
  [
    command('material.pptx.import.v1', { location: 'a', catalogScope: null }),
    'MATERIAL_CATALOG_SCOPE_INVALID',
    'Неизвестная область добавления материала.',
  ],
  [command('pptx.open.v1', {}), 'PPTX_MATERIAL_REQUIRED', 'Для команды требуется materialId.'],
  [command('pptx.slide.change.v1', { materialId: 'm', slide: 0 }), 'PPTX_SURFACE_INVALID', 'Нужно указать Preview или Program.'],
  [
    command('pptx.slide.change.v1', { materialId: 'm', surface: 'program', slide: 0 }),
    'PPTX_SLIDE_INVALID',
    'Номер слайда должен быть целым числом от 1.',
  ],
  [
    command('pptx.playback.control.v1', { materialId: 'm', action: 'fly' }),
    'PPTX_SURFACE_INVALID',
    'Нужно указать Preview или Program.',
  ],
  [
    command('pptx.playback.control.v1', { materialId: 'm', surface: 'program', action: 'fly' }),
    'PPTX_ACTION_INVALID',
    'Действие PPTX не поддерживается.',
  ],
  [command('pptx.settings.update.v1', { patch: {} }), 'PPTX_MATERIAL_REQUIRED', 'Для команды требуется materialId.'],
  [
    command('pptx.settings.update.v1', { materialId: 'm', patch: { intervalMs: 100 } }),
    'PDF_INTERVAL_INVALID',
    'Интервал PDF должен быть от 250 мс до 1 часа.',
  ],
  [
    command('pptx.readonly.confirm.v1', { materialId: 'm', accepted: 'yes' }),
    'PPTX_READONLY_DECISION_REQUIRED',
    'Нужно явное решение режима только для чтения.',
  ],
])('%j is refused', (invalid, code, message) => {
  expect(() => validatePresentationCommand(invalid)).toThrow(expect.objectContaining({ code, message }))
})

test('a settings command that is made is complete', () => {
  const made = createPresentationSettingsCommand({ commandId: 'c', createdAt: 'now', materialId: 'm', patch: { loop: true } })
  expect(made).toStrictEqual(command('pptx.settings.update.v1', { materialId: 'm', patch: { loop: true } }))
})
