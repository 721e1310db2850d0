import { expect, test } from 'vitest'
import { createPdfImportCommand, createPdfPageSelectCommand } from './create-pdf-command.ts'
import { validatePdfCommand } from './pdf-command.ts'

const command = (type: string, payload?: unknown) => ({ type, commandId: 'c', correlationId: 'c', createdAt: 'now', payload })
const select = (payload: object) => command('pdf.page.select.v1', payload)
const playback = (payload: object) => command('pdf.playback.control.v1', payload)
const settings = (patch?: unknown) => command('pdf.settings.update.v1', { materialId: 'm', patch })

test.each([
  command('material.pdf.import.v1', { location: '/a.pdf', catalogScope: 'physical-2' }),
  select({ materialId: 'm', page: 1, surface: 'program', purpose: null }),
  playback({ materialId: 'm', action: 'toggle-loop' }),
  playback({ materialId: 'm', action: 'play', surface: 'physical-3' }),
  settings({}),
  settings({ intervalMs: 3_600_000, transitionType: 'wipe', transitionDurationMs: 0, loop: true }),
])('%j passes as it is', (valid) => {
  expect(validatePdfCommand(valid)).toBe(valid)
})

test.each([
  [null, 'PDF_COMMAND_INVALID', 'Команда PDF должна быть объектом.', {}],
  [[], 'PDF_COMMAND_INVALID', 'Команда PDF должна быть объектом.', {}],
  [{ type: '__proto__' }, 'PDF_COMMAND_UNSUPPORTED', 'Команда PDF не поддерживается.', { type: '__proto__' }],
  [
    { type: 'material.pdf.remove.v1', commandId: '' },
    'PDF_COMMAND_FIELD_INVALID',
    'Поле commandId обязательно.',
    { field: 'commandId' },
  ],
  [
    { type: 'material.pdf.remove.v1', commandId: 'c', createdAt: 5 },
    'PDF_COMMAND_FIELD_INVALID',
    'Поле correlationId обязательно.',
    { field: 'correlationId' },
  ],
  [command('material.pdf.remove.v1', 'm'), 'PDF_COMMAND_PAYLOAD_INVALID', 'Нужны параметры команды PDF.', {}],
  [command('material.pdf.import.v1', { catalogScope: 'x' }), 'PDF_LOCATION_REQUIRED', 'Для импорта PDF требуется location.', {}],
  [command('material.pdf.remove.v1', {}), 'PDF_MATERIAL_REQUIRED', 'Для удаления PDF требуется materialId.', {}],
  [select({ purpose: 'fun' }), 'PDF_SELECT_PURPOSE_INVALID', 'Неизвестный режим выбора страницы.', {}],
  [select(['m']), 'PDF_MATERIAL_REQUIRED', 'Для выбора страницы требуется materialId.', {}],
  [select({ materialId: 'm', page: 0 }), 'PDF_PAGE_INVALID', 'Номер страницы PDF должен быть целым числом от 1.', {}],
  [select({ materialId: 'm', page: 2.5 }), 'PDF_PAGE_INVALID', 'Номер страницы PDF должен быть целым числом от 1.', {}],
  [select({ materialId: 'm', page: 1, surface: 'Program' }), 'PDF_SURFACE_INVALID', 'Нужно указать Preview или Program.', {}],
  [playback({}), 'PDF_MATERIAL_REQUIRED', 'Для управления PDF требуется materialId.', {}],
  [
    playback({ materialId: 'm', action: 'fly' }),
    'PDF_PLAYBACK_ACTION_INVALID',
    'Действие воспроизведения PDF не поддерживается.',
    {},
  ],
  [playback({ materialId: 'm', action: 'stop' }), 'PDF_SURFACE_INVALID', 'Нужно указать Preview или Program.', {}],
  [command('pdf.settings.update.v1', {}), 'PDF_MATERIAL_REQUIRED', 'Для настроек PDF требуется materialId.', {}],
  [settings([]), 'PDF_SETTINGS_INVALID', 'Нужны настройки PDF.', {}],
  [settings({ loop: 'yes', speed: 1 }), 'PDF_SETTING_UNSUPPORTED', 'Настройка PDF не поддерживается.', { key: 'speed' }],
  [settings({ loop: 1, autoplay: undefined }), 'PDF_AUTOPLAY_INVALID', 'Автопоказ должен быть включён или выключен.', {}],
  [settings({ intervalMs: 0, loop: 1 }), 'PDF_LOOP_INVALID', 'Цикл должен быть включён или выключен.', {}],
  [settings({ intervalMs: 249 }), 'PDF_INTERVAL_INVALID', 'Интервал PDF должен быть от 250 мс до 1 часа.', {}],
  [settings({ transitionType: 'iris' }), 'PDF_TRANSITION_INVALID', 'Переход PDF не поддерживается.', {}],
  [
    settings({ transitionDurationMs: 10_001 }),
    'PDF_TRANSITION_DURATION_INVALID',
    'Длительность перехода PDF должна быть от 0 до 10 секунд.',
    {},
  ],
])('%j is refused', (invalid, code, message, details) => {
  const refusal = { name: 'PdfCommandError', code, message, details }
  expect(() => validatePdfCommand(invalid)).toThrow(expect.objectContaining(refusal))
})

test('an unknown scope is refused, after the location in a command, before it when one is made', () => {
  const refusal = { code: 'MATERIAL_CATALOG_SCOPE_INVALID', message: 'Неизвестная область добавления материала.' }
  const payload = { location: '/a.pdf', catalogScope: 'physical-3' }
  expect(() => validatePdfCommand(command('material.pdf.import.v1', payload))).toThrow(expect.objectContaining(refusal))
  const wrong = { commandId: 'c', createdAt: 'now', location: '', catalogScope: 'physical-3' as never }
  expect(() => createPdfImportCommand(wrong)).toThrow(expect.objectContaining(refusal))
})

test('a command that is made is complete', () => {
  const made = createPdfPageSelectCommand({ commandId: 'c', createdAt: 'now', materialId: 'm', page: 2, surface: 'preview' })
  expect(made).toStrictEqual(select({ materialId: 'm', page: 2, surface: 'preview', purpose: 'navigation' }))
})
