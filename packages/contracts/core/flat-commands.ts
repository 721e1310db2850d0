import { codedError, type CodedError } from './coded-error.ts'
import { isKeyOf, type CommandsOf, type CommandTable } from './command-table.ts'
import { accept, isRecord, isWritten, shape, type Read } from './shape.ts'

export interface FlatCommandWords {
  readonly errorName: string
  /** Begins the codes of the refusals that all such contracts share, as in "PLAYER_COMMAND_INVALID". */
  readonly codePrefix: string
  readonly notARecord: string
  /** Follows the name of a missing field. */
  readonly missing: string
}

type FlatCommand<Table extends CommandTable> = CommandsOf<Table> & { readonly commandId: string; readonly createdAt: string }

/** A contract whose commands carry their fields beside the id, without a payload. */
export function flatCommands({ errorName, codePrefix, notARecord, missing }: FlatCommandWords) {
  const refuse = (code: string, message: string): CodedError => Object.assign(codedError(code, message), { name: errorName })

  /** A text that holds more than blanks. */
  const text = (field: string): Read<string> =>
    accept(isWritten, () => refuse(`${codePrefix}_COMMAND_FIELD_INVALID`, `${field}${missing}`))

  const readEnvelope = shape({ type: text('type'), commandId: text('commandId'), createdAt: text('createdAt') })

  /** Hands a command on as it is when its table knows its type and reads its fields. */
  function validator<Table extends CommandTable>(commands: Table) {
    const isKnown = isKeyOf(commands)
    return (command: unknown): FlatCommand<Table> => {
      if (!isRecord(command)) throw refuse(`${codePrefix}_COMMAND_INVALID`, notARecord)
      const { type } = readEnvelope(command)
      if (!isKnown(type)) throw refuse(`${codePrefix}_COMMAND_UNSUPPORTED`, `Неизвестная команда: ${type}.`)
      commands[type]?.(command)
      return command as unknown as FlatCommand<Table>
    }
  }

  return { refuse, text, validator }
}
