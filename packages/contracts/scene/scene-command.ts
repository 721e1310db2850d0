import type { CommandTable } from '../core/command-table.ts'
import { namedErrors } from '../core/named-errors.ts'
import { commandMaker, payloadCommandValidator, type CommandStamp, type PayloadCommandsOf } from '../core/payload-commands.ts'
import { accept, isBoolean, isCount, isFilledText, isRecord, isWritten, optional, shape, type Read } from '../core/shape.ts'
import type { DirectionId } from '../output/directions.ts'
import type { TakeTransition } from './take-transition.ts'

const sceneCommandError = namedErrors('SceneCommandError')
const refuse = (code: string, message: string) => () => sceneCommandError(code, message)

const isToken = (value: unknown): value is string => isWritten(value) && value.length <= 256

const refuseExpectedPreview = refuse('SCENE_EXPECTED_PREVIEW_INVALID', 'Не задан ожидаемый материал или проект.')
const refuseLoop = refuse('SCENE_QUEUE_VIDEO_LOOP_INVALID', 'Не задан повтор видео для текущего шага очереди.')

const readTake = shape({
  /** Held to the lists where it is made, not here. */
  transition: (value): unknown => value,
  /** What the operator saw in Preview, and in which open project. */
  expectedPreview: optional(
    shape({ materialId: accept(isFilledText, refuseExpectedPreview), sessionGeneration: accept(isCount, refuseExpectedPreview) }),
  ),
  /** Set by a timed queue step that shows a video; the token names this loop when the step ends. */
  queueVideoLoop: optional(shape({ enabled: accept(isBoolean, refuseLoop), token: accept(isToken, refuseLoop) })),
})

/** A loop belongs to what the queue expects to take. */
const readQueuedTake: typeof readTake = (payload) => {
  const take = readTake(payload)
  if (take.queueVideoLoop && !take.expectedPreview) throw refuseLoop()
  return take
}

const PAYLOADS = {
  'scene.preview.assign.v1': shape({
    materialId: accept(isFilledText, refuse('SCENE_MATERIAL_REQUIRED', 'Для Preview требуется materialId.')),
    /** Nobody has pressed its card: until it is there, TAKE means what the operator sees. */
    isAutomatic: optional((value) => value === true),
  }),
  'scene.take.v1': readQueuedTake,
  'scene.queue-video-loop.release.v1': shape({
    token: accept(isToken, refuse('SCENE_QUEUE_VIDEO_LOOP_INVALID', 'Не задан текущий шаг очереди.')),
  }),
} satisfies CommandTable

/** Goes to the selected direction unless it names one. Which directions there are is the router's business. */
export type SceneCommand = PayloadCommandsOf<typeof PAYLOADS> & { readonly directionId?: DirectionId }
export type ExpectedPreview = NonNullable<PayloadOf<'scene.take.v1'>['expectedPreview']>
export type QueueVideoLoop = NonNullable<PayloadOf<'scene.take.v1'>['queueVideoLoop']>
type PayloadOf<Type extends SceneCommand['type']> = Extract<SceneCommand, { type: Type }>['payload']

/** Hands the command on as it is, or refuses it. */
export const validateSceneCommand: Read<SceneCommand> = payloadCommandValidator(PAYLOADS, {
  refuse: sceneCommandError,
  codePrefix: 'SCENE',
  subject: 'сцены',
  readPayload: accept(isRecord, refuse('SCENE_COMMAND_PAYLOAD_INVALID', 'payload должен быть объектом.')),
})

const create = commandMaker(validateSceneCommand)

export function createScenePreviewAssignCommand(command: CommandStamp & PayloadOf<'scene.preview.assign.v1'>): SceneCommand {
  const { materialId, isAutomatic } = command
  return create('scene.preview.assign.v1', command, { materialId, ...(isAutomatic && { isAutomatic }) })
}

export function createSceneTakeCommand({
  transition = null,
  expectedPreview,
  queueVideoLoop,
  ...stamp
}: CommandStamp & PayloadOf<'scene.take.v1'> & { readonly transition?: TakeTransition | null }): SceneCommand {
  return create('scene.take.v1', stamp, {
    ...(transition !== null && { transition }),
    ...(expectedPreview !== undefined && { expectedPreview }),
    ...(queueVideoLoop !== undefined && { queueVideoLoop }),
  })
}

export function createSceneQueueVideoLoopReleaseCommand(
  command: CommandStamp & PayloadOf<'scene.queue-video-loop.release.v1'>,
): SceneCommand {
  return create('scene.queue-video-loop.release.v1', command, { token: command.token })
}
