import { isRecord, type PlainRecord } from '#contracts/core/shape.ts'
import { SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { userFacingError } from './user-facing-error.ts'

export interface JournalInput {
  readonly level?: string
  readonly source?: string
  readonly type?: string
  readonly message?: string
  /** An error's message is written for the operator already. */
  readonly isReadable?: boolean
  readonly details?: PlainRecord | null
}

const TYPE_TEXTS: Readonly<Record<string, string>> = {
  'scene.preview.changed.v1': 'Материал подготовлен в предпросмотре',
  'scene.program.committed.v1': 'Выполнен TAKE',
  'scene.take.failed.v1': 'TAKE не выполнен',
  'scene.surface.refreshed.v1': 'Экран материала обновлён',
  'audio.graph.committed.v1': 'Звуковые шины обновлены',
  'pptx.ready.v1': 'PPTX готова',
  'pptx.failed.v1': 'PPTX недоступна',
  'output.lost.v1': 'Внешний экран потерян',
  'midi.signal.received.v1': 'Получен сигнал МИДИ',
  'midi.signal.unmapped.v1': 'Для сигнала МИДИ нет назначения',
  'midi.command.executed.v1': 'Команда МИДИ выполнена',
  'midi.command.skipped.v1': 'Команда МИДИ не изменила состояние',
  'midi.command.failed.v1': 'Команда МИДИ завершилась ошибкой',
}

const DISPLAY_LOSSES: Readonly<Record<string, string>> = {
  'display-unavailable': 'Назначенный внешний экран недоступен.',
  'audio-unavailable': 'Эфир не подключён. Звуковой выход недоступен.',
  'attach-failed': 'Не удалось подключить внешний экран.',
  'window-closed': 'Окно внешнего экрана закрылось и открывается снова.',
}

const COPIED_FIELDS = [
  'materialId',
  'surface',
  'commandType',
  'reason',
  'outputId',
  'deviceIdentity',
  'mappingId',
  'controlType',
  'channel',
  'number',
  'value',
  'durationMs',
]

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
const recordOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {})
const own = (table: Readonly<Record<string, string>>, key: string) => (Object.hasOwn(table, key) ? table[key] : undefined)

const isFailure = (type: string) => /failed|error|lost/i.test(type)

const readableType = (type: string) => own(TYPE_TEXTS, type) ?? type.replace(/\.v\d+$/, '').replace(/[._-]+/g, ' ')

/** What the journal says about an event of the main process, or null where it has nothing to say. */
export function describeEvent(source: string, event: unknown): JournalInput | null {
  const fields = recordOf(event)
  const error = fields.error
  const type = textOf(fields.type) || textOf(recordOf(fields.snapshot).state) || 'state.changed'
  // What plays says where it is several times a second.
  if (fields.purpose === 'clock-observation' && !error) return null
  // The operator has chosen something else meanwhile.
  if (type === 'scene.take.failed.v1' && recordOf(error).code === SCENE_SUPERSEDED) return null
  return {
    level: error || isFailure(type) ? 'error' : 'info',
    source: source === 'commercial' && isUpdate(type, fields) ? 'updates' : source,
    type,
    message: messageOf(type, fields),
    details: summarize(fields),
  }
}

const isUpdate = (type: string, { operation }: PlainRecord) =>
  type.startsWith('update.') || textOf(operation).startsWith('update.')

function messageOf(type: string, fields: PlainRecord): string {
  const error = recordOf(fields.error)
  if (type === 'output.display.lost.v1') return own(DISPLAY_LOSSES, textOf(fields.reason)) ?? 'Внешний экран отключён.'
  // What was on air comes back by itself, at every start: nobody pressed anything.
  const shown = fields.restored === true ? 'scene.surface.refreshed.v1' : type
  // Recordings and streams say there what broke them off.
  const reason = isFailure(type) ? textOf(fields.reason) : ''
  const message = textOf(error.message) || textOf(fields.message) || reason || readableType(shown)
  return type === 'scene.take.failed.v1' && error.cause ? userFacingError(error.cause, message) : message
}

function summarize(fields: PlainRecord): PlainRecord | null {
  const error = recordOf(fields.error)
  const snapshot = recordOf(fields.snapshot)
  const asText = (value: unknown) => (typeof value === 'number' ? String(value) : textOf(value) || undefined)
  const summary = {
    ...Object.fromEntries(COPIED_FIELDS.map((name) => [name, fields[name]])),
    state: snapshot.state || undefined,
    preferredDisplayId: snapshot.preferredDisplayId || undefined,
    revision: recordOf(fields.scene).revision,
    code: asText(error.code),
    message: asText(error.message),
    status: recordOf(fields.state).status || undefined,
    causeCode: asText(recordOf(error.cause).code),
  }
  const present = Object.entries(summary).filter(([, value]) => value !== undefined && value !== null)
  return present.length > 0 ? Object.fromEntries(present) : null
}
