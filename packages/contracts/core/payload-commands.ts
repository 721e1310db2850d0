import { isKeyOf, type CommandTable } from './command-table.ts'
import type { RefuseWith } from './named-errors.ts'
import { accept, isFilledText, isRecord, shape, type Read, type ShapeOf } from './shape.ts'

export interface PayloadCommandWords {
  readonly refuse: RefuseWith
  /** Begins the codes of the refusals that all such contracts share, as in "PDF_COMMAND_INVALID". */
  readonly codePrefix: string
  /** What the commands are about, as the operator reads it after "Команда". */
  readonly subject: string
  /** Takes what may be a payload at all. */
  readonly readPayload: Read<object>
}

/** What names and dates a command. The correlation id is the command's own unless it belongs to a larger action. */
export interface CommandStamp {
  readonly commandId: string
  readonly correlationId?: string
  readonly createdAt: string
}

/** The commands of a table that reads their payloads. */
export type PayloadCommandsOf<Table extends CommandTable> = {
  [Type in keyof Table & string]: Required<CommandStamp> & { readonly type: Type; readonly payload: ShapeOf<Table[Type]> }
}[keyof Table & string]

/** Makes the validator of commands that carry their fields in a payload. It hands a good command on as it is. */
export function payloadCommandValidator<Table extends CommandTable>(payloads: Table, words: PayloadCommandWords) {
  const { refuse, codePrefix, subject, readPayload } = words
  const isKnown = isKeyOf(payloads)
  const idField = (field: string) =>
    accept(isFilledText, () => refuse(`${codePrefix}_COMMAND_FIELD_INVALID`, `Поле ${field} обязательно.`, { field }))
  const readIds = shape({
    commandId: idField('commandId'),
    correlationId: idField('correlationId'),
    createdAt: idField('createdAt'),
  })

  return (command: unknown): PayloadCommandsOf<Table> => {
    if (!isRecord(command)) throw refuse(`${codePrefix}_COMMAND_INVALID`, `Команда ${subject} должна быть объектом.`)
    const { type } = command
    if (!isKnown(type)) throw refuse(`${codePrefix}_COMMAND_UNSUPPORTED`, `Команда ${subject} не поддерживается.`, { type })
    readIds(command)
    payloads[type]?.(readPayload(command.payload))
    return command as unknown as PayloadCommandsOf<Table>
  }
}

/** Makes the commands of a contract. They are tested when they are made, so a bad one never leaves its page. */
export function commandMaker<Command extends { readonly type: string }>(validate: Read<Command>) {
  return (type: Command['type'], stamp: CommandStamp, payload: object): Command => {
    const { commandId, correlationId = commandId, createdAt } = stamp
    return validate({ type, commandId, correlationId, createdAt, payload })
  }
}
