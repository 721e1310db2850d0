/*
 * Holds the scene command validator and the three makers to the same envelopes, which small
 * builders write. One table must come back from the validator as the very same objects, another
 * must be refused with an exact code and message. The last test compares what the makers build
 * with the builders' envelopes.
 */
import { expect, test } from 'vitest'
import {
  createScenePreviewAssignCommand,
  createSceneQueueVideoLoopReleaseCommand,
  createSceneTakeCommand,
  validateSceneCommand,
} from './scene-command.ts'

/**
 * Both ids are 'c' because a maker that gets no correlationId uses the commandId for it, and the
 * last test compares such results with this envelope.
 */
const command = (type: string, payload?: unknown) => ({ type, commandId: 'c', correlationId: 'c', createdAt: 'now', payload })
const take = (payload: object) => command('scene.take.v1', payload)
const release = (token: unknown) => command('scene.queue-video-loop.release.v1', { token })

const expectedPreview = { materialId: 'm', sessionGeneration: 0 }
const queueVideoLoop = { enabled: true, token: 't' }

// An unread field such as `more` stays, and a 'spin' of 99 ms passes although no take control
// offers it. A token may have 256 characters at most.
test.each([
  command('scene.preview.assign.v1', { materialId: 'm', more: 1 }),
  take({}),
  take({ transition: { type: 'spin', durationMs: 99 } }),
  take({ expectedPreview, queueVideoLoop }),
  { ...release('a'.repeat(256)), directionId: 'physical-9' },
])('%j passes as it is', (valid) => {
  expect(validateSceneCommand(valid)).toBe(valid)
})

const PREVIEW = ['SCENE_EXPECTED_PREVIEW_INVALID', 'Не задан ожидаемый материал или проект.'] as const
const LOOP = ['SCENE_QUEUE_VIDEO_LOOP_INVALID', 'Не задан повтор видео для текущего шага очереди.'] as const
const STEP = ['SCENE_QUEUE_VIDEO_LOOP_INVALID', 'Не задан текущий шаг очереди.'] as const

// Rows with two faults fix the order of the checks: with createdAt 1 and an array as payload,
// createdAt is reported; with both take fields null, the preview is. Null does not count as
// absent. Plain objects inherit 'constructor', so a type must be an own key of the table.
test.each([
  [null, 'SCENE_COMMAND_INVALID', 'Команда сцены должна быть объектом.'],
  [[], 'SCENE_COMMAND_INVALID', 'Команда сцены должна быть объектом.'],
  [{ type: 'constructor' }, 'SCENE_COMMAND_UNSUPPORTED', 'Команда сцены не поддерживается.'],
  [{ type: 'scene.take.v1', commandId: '' }, 'SCENE_COMMAND_FIELD_INVALID', 'Поле commandId обязательно.'],
  [{ type: 'scene.take.v1', commandId: 'c', createdAt: 1 }, 'SCENE_COMMAND_FIELD_INVALID', 'Поле correlationId обязательно.'],
  [{ ...take([]), createdAt: 1 }, 'SCENE_COMMAND_FIELD_INVALID', 'Поле createdAt обязательно.'],
  [take([]), 'SCENE_COMMAND_PAYLOAD_INVALID', 'payload должен быть объектом.'],
  [command('scene.preview.assign.v1', { materialId: '' }), 'SCENE_MATERIAL_REQUIRED', 'Для Preview требуется materialId.'],
  [take({ expectedPreview: null, queueVideoLoop: null }), ...PREVIEW],
  [take({ expectedPreview: { ...expectedPreview, materialId: '' } }), ...PREVIEW],
  [take({ expectedPreview: { ...expectedPreview, sessionGeneration: -1 } }), ...PREVIEW],
  [take({ expectedPreview: { ...expectedPreview, sessionGeneration: 1.5 } }), ...PREVIEW],
  [take({ expectedPreview: { ...expectedPreview, sessionGeneration: '3' } }), ...PREVIEW],
  [take({ queueVideoLoop }), ...LOOP],
  [take({ expectedPreview, queueVideoLoop: null }), ...LOOP],
  [take({ expectedPreview, queueVideoLoop: { ...queueVideoLoop, enabled: 'true' } }), ...LOOP],
  [take({ expectedPreview, queueVideoLoop: { ...queueVideoLoop, token: 'a'.repeat(257) } }), ...LOOP],
  [release('   '), ...STEP],
  [release('a'.repeat(257)), ...STEP],
  [release(undefined), ...STEP],
])('%j is refused', (invalid, code, message) => {
  // A bad loop and a bad release share one code, so only the message tells them apart.
  expect(() => validateSceneCommand(invalid)).toThrow(expect.objectContaining({ name: 'SceneCommandError', code, message }))
})

const stamp = { commandId: 'c', createdAt: 'now' }

test('commands carry what they were given and nothing else', () => {
  expect(createScenePreviewAssignCommand({ ...stamp, materialId: 'm' })).toStrictEqual(
    command('scene.preview.assign.v1', { materialId: 'm' }),
  )
  expect(createSceneQueueVideoLoopReleaseCommand({ ...stamp, token: 't' })).toStrictEqual(release('t'))
  // `toStrictEqual` tells a missing key from an undefined one: a null transition must leave no key
  // behind.
  expect(createSceneTakeCommand({ ...stamp, transition: null })).toStrictEqual(take({}))
  const transition = { type: 'zoom', durationMs: 500 } as const
  const full = createSceneTakeCommand({ ...stamp, correlationId: 'q', transition, expectedPreview, queueVideoLoop })
  expect(full).toStrictEqual({ ...take({ transition, expectedPreview, queueVideoLoop }), correlationId: 'q' })
  // The maker leaves out undefined but not null, so this null reaches the validator and is
  // refused.
  expect(() => createSceneTakeCommand({ ...stamp, expectedPreview, queueVideoLoop: null as never })).toThrow(LOOP[1])
})
