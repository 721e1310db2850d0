import { describe, expect, test } from 'vitest'
import { createProjectCommand, validateProjectCommand, type ProjectCommand } from './project-command.ts'

const envelope = { commandId: 'c', correlationId: 'c', createdAt: '2026-01-01T00:00:00.000Z' }
const command = (type: ProjectCommand['type'], payload: object) => ({ ...envelope, type, payload })
const refusal = (code: string, message: string, details = {}) =>
  expect.objectContaining({ name: 'ProjectCommandError', code, message, details })

test.each([
  [null, refusal('PROJECT_COMMAND_INVALID', 'Команда проекта должна быть объектом.')],
  [[], refusal('PROJECT_COMMAND_INVALID', 'Команда проекта должна быть объектом.')],
  [
    { type: 'constructor' },
    refusal('PROJECT_COMMAND_UNSUPPORTED', 'Команда проекта не поддерживается.', { type: 'constructor' }),
  ],
  [
    { ...envelope, type: 'project.save.v1', correlationId: '', payload: null },
    refusal('PROJECT_COMMAND_FIELD_INVALID', 'Поле correlationId обязательно.', { field: 'correlationId' }),
  ],
  [
    { ...envelope, type: 'project.save.v1', payload: [] },
    refusal('PROJECT_COMMAND_PAYLOAD_INVALID', 'payload должен быть объектом.'),
  ],
])('the envelope comes first: %j', (value, error) => {
  expect(() => validateProjectCommand(value)).toThrow(error)
})

const wrongPage = refusal('PROJECT_PAGE_INVALID', 'Нужен корректный идентификатор страницы материалов.')
const wrongName = refusal('PROJECT_PAGE_NAME_INVALID', 'Введите название страницы.')
const wrongMaterial = refusal('PROJECT_MATERIAL_REQUIRED', 'Не задан материал.')
const wrongOutput = refusal('OUTPUT_ID_INVALID', 'Неверный физический выход.')
const wrongPlace = refusal('PROJECT_PLACEMENT_INVALID', 'Положение должно быть логическим значением.')
const wrongMix = refusal('PROJECT_STREAM_MIX_INVALID', 'Неверные уровни звука трансляции.')
const wrongQueue = refusal('PROJECT_SHOW_QUEUE_INVALID', 'Шаги очереди должны относиться к открытому проекту.')

/** What each command refuses first, or nothing when it passes. */
const CASES: [ProjectCommand['type'], object, unknown?][] = [
  ['project.create.v1', {}],
  ['project.save.v1', { after: 'true' }, wrongPlace],
  ['project.open.v1', { location: '' }, refusal('PROJECT_LOCATION_REQUIRED', 'Для команды требуется location.')],
  ['project.stream-mix.update.v1', { mix: { air: 0.5 } }],
  ['project.stream-mix.update.v1', { mix: { air: 1.5 } }, wrongMix],
  ['project.stream-mix.update.v1', { mix: { air: 0.5, music: 1 } }, wrongMix],
  ['project.stream-mix.update.v1', { mix: [], after: 1 }, wrongPlace],
  ['project.show-queue.update.v1', { projectId: 'p', sessionGeneration: 0, queue: { version: 1, steps: [] } }],
  ['project.show-queue.update.v1', { projectId: 'p', sessionGeneration: 1.5, queue: 0 }, wrongQueue],
  ['project.show-queue.update.v1', { projectId: 'p', sessionGeneration: -1 }, wrongQueue],
  ['project.show-queue.update.v1', { projectId: 'p', sessionGeneration: 1 }, wrongQueue],
  [
    'project.show-queue.update.v1',
    { projectId: 'p', sessionGeneration: 1, queue: 0 },
    expect.objectContaining({ code: 'SHOW_QUEUE_INVALID' }),
  ],
  ...['page-12', 'output-physical-4', 'sources', 'complex-pptx', 'compositions', 'all-materials'].map(
    (pageId): [ProjectCommand['type'], object] => ['catalog.page.select.v1', { pageId }],
  ),
  ...['page-', 'page-x', 'page-1\n', 'output-physical-5', '', null].map((pageId): [ProjectCommand['type'], object, unknown] => [
    'catalog.page.remove.v1',
    { pageId },
    wrongPage,
  ]),
  ['catalog.page.rename.v1', { pageId: 'page-1', name: ' ' }, wrongName],
  ['catalog.page.update.v1', { pageId: 'page-1', outputId: null }],
  ['catalog.page.update.v1', { pageId: 'page-1', name: ' ', after: 1, outputId: 'main' }, wrongName],
  ['catalog.page.update.v1', { pageId: 'page-1', after: 1, outputId: 'main' }, wrongPlace],
  ['catalog.page.update.v1', { pageId: 'page-1', outputId: 'physical-3' }, wrongOutput],
  ['catalog.page.reorder.v1', { pageId: 'page-1' }, refusal('PROJECT_PAGE_TARGET_INVALID', 'Не задана целевая страница.')],
  ['catalog.material.move.v1', { pageId: 'page-1', materialId: 'm', targetId: null, after: false }],
  ['catalog.material.move.v1', { pageId: 'page-1', after: 'true' }, wrongMaterial],
  ['catalog.material.unlink.v1', { materialId: 'm' }, wrongPage],
  [
    'catalog.material.compact.v1',
    { materialId: 'm', compact: 1 },
    refusal('PROJECT_COMPACT_INVALID', 'Нужно указать компактный или полный вид.'),
  ],
  ['catalog.output.ensure.v1', { outputId: 'main' }, wrongOutput],
  ['catalog.output.bind.v1', { outputId: 'physical-1', pageId: null }],
  ['catalog.output.bind.v1', { outputId: 'main', pageId: '' }, refusal('PROJECT_PAGE_INVALID', 'Выберите страницу.')],
]

describe('each payload', () => {
  test.each(CASES)('%s %j', (type, payload, error) => {
    const given = command(type, payload)
    if (error) expect(() => validateProjectCommand(given)).toThrow(error as Error)
    else expect(validateProjectCommand(given)).toBe(given)
  })
})

test('a new command correlates with itself', () => {
  const { commandId, createdAt } = envelope
  expect(createProjectCommand({ type: 'project.save.v1', commandId, createdAt })).toEqual(command('project.save.v1', {}))
})
