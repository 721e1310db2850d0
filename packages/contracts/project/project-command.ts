import { isStreamMixKey, isStreamMixLevel, type StreamAudioMix } from '../audio/stream-audio-mix.ts'
import { COMPOSITIONS_PAGE_ID } from '../composition/composition.ts'
import { namedErrors } from '../core/named-errors.ts'
import { commandMaker, payloadCommandValidator, type CommandStamp, type PayloadCommandsOf } from '../core/payload-commands.ts'
import {
  accept,
  isBoolean,
  isCount,
  isFilledText,
  isRecord,
  isText,
  isWritten,
  optional,
  orNull,
  shape,
  type Read,
} from '../core/shape.ts'
import { isAdditionalDirection } from '../output/directions.ts'
import { normalizeStoredShowQueue } from '../queue/show-queue.ts'

const projectCommandError = namedErrors('ProjectCommandError')

const refuse = (code: string, message: string) => () => projectCommandError(code, message)
const refuseField = (field: string) => () =>
  projectCommandError('PROJECT_COMMAND_FIELD_INVALID', `Поле ${field} обязательно.`, { field })

const isPageId = (value: unknown): value is string =>
  value === COMPOSITIONS_PAGE_ID ||
  (isText(value) && /^(page-\d+|output-physical-[1-4]|complex-pptx|sources|all-materials)$/.test(value))
const isStreamMix = (value: unknown): value is Partial<StreamAudioMix> =>
  isRecord(value) && Object.entries(value).every(([key, level]) => isStreamMixKey(key) && isStreamMixLevel(level))

const location = accept(isFilledText, refuse('PROJECT_LOCATION_REQUIRED', 'Для команды требуется location.'))
const pageId = accept(isPageId, refuse('PROJECT_PAGE_INVALID', 'Нужен корректный идентификатор страницы материалов.'))
const pageName = accept(isWritten, refuse('PROJECT_PAGE_NAME_INVALID', 'Введите название страницы.'))
const materialId = accept(isFilledText, refuse('PROJECT_MATERIAL_REQUIRED', 'Не задан материал.'))
const outputId = accept(isAdditionalDirection, refuse('OUTPUT_ID_INVALID', 'Неверный физический выход.'))
const after = optional(accept(isBoolean, refuse('PROJECT_PLACEMENT_INVALID', 'Положение должно быть логическим значением.')))
const text = (field: string) => accept(isText, refuseField(field))

const refuseQueue = refuse('PROJECT_SHOW_QUEUE_INVALID', 'Шаги очереди должны относиться к открытому проекту.')
const queue: Read<NonNullable<unknown> | null> = (value) => {
  if (value === undefined) throw refuseQueue()
  normalizeStoredShowQueue(value)
  return value
}

/** `after` is tested with every command; a command that needs another order of tests places the field itself. */
const payload = <Fields extends Readonly<Record<string, Read<unknown>>>>(fields: Fields) => shape({ ...fields, after })

/** Every command and what it carries, in the order in which it is tested. */
const PAYLOADS = {
  'project.create.v1': payload({ after, title: optional(text('title')) }),
  'project.open.v1': payload({ location }),
  'project.save.v1': payload({}),
  'project.save-as.v1': payload({ location }),
  'project.recover-previous.v1': payload({ location }),
  'project.stream-mix.update.v1': payload({
    after,
    mix: accept(isStreamMix, refuse('PROJECT_STREAM_MIX_INVALID', 'Неверные уровни звука трансляции.')),
  }),
  'project.show-queue.update.v1': payload({
    projectId: accept(isFilledText, refuseQueue),
    sessionGeneration: accept(isCount, refuseQueue),
    queue,
  }),
  'catalog.page.select.v1': payload({ pageId }),
  'catalog.page.add.v1': payload({}),
  'catalog.page.rename.v1': payload({ pageId, name: pageName }),
  'catalog.page.update.v1': payload({ pageId, name: optional(pageName), after, outputId: optional(orNull(outputId)) }),
  'catalog.page.reorder.v1': payload({
    pageId,
    targetId: accept(isFilledText, refuse('PROJECT_PAGE_TARGET_INVALID', 'Не задана целевая страница.')),
  }),
  'catalog.page.remove.v1': payload({ pageId }),
  'catalog.material.move.v1': payload({ pageId, materialId, after, targetId: optional(orNull(text('targetId'))) }),
  'catalog.material.unlink.v1': payload({ pageId, materialId }),
  'catalog.material.compact.v1': payload({
    materialId,
    compact: accept(isBoolean, refuse('PROJECT_COMPACT_INVALID', 'Нужно указать компактный или полный вид.')),
  }),
  'catalog.output.ensure.v1': payload({ outputId, after, name: optional(text('name')) }),
  'catalog.output.bind.v1': payload({
    pageId: accept((value) => value === null || isFilledText(value), refuse('PROJECT_PAGE_INVALID', 'Выберите страницу.')),
    outputId,
  }),
}

export type ProjectCommand = PayloadCommandsOf<typeof PAYLOADS>

/** Answers the very command it was given. The first fault decides the refusal. */
export const validateProjectCommand = payloadCommandValidator(PAYLOADS, {
  refuse: projectCommandError,
  codePrefix: 'PROJECT',
  subject: 'проекта',
  readPayload: accept(isRecord, refuse('PROJECT_COMMAND_PAYLOAD_INVALID', 'payload должен быть объектом.')),
})

const create = commandMaker(validateProjectCommand)

export interface NewProjectCommand extends CommandStamp {
  readonly type: ProjectCommand['type']
  readonly payload?: object
}

export function createProjectCommand({ type, payload = {}, ...stamp }: NewProjectCommand): ProjectCommand {
  return create(type, stamp, payload)
}
