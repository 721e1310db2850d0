import { isKeyOf, type CommandsOf, type CommandTable } from '../core/command-table.ts'
import { ownField } from '../core/shape.ts'
import { refuse } from './profile-fields.ts'

/** Makes the validator of a table's commands. It answers a frozen copy whose fields are as the table reads them. */
export function commandCompleter<Table extends CommandTable>(commands: Table, unknownType: string) {
  const isKnown = isKeyOf(commands)
  return (command: unknown): CommandsOf<Table> => {
    const type = ownField(command, 'type')
    if (!isKnown(type)) throw refuse(unknownType)
    const complete = { ...(command as CommandsOf<Table>), ...(commands[type]?.(command) as object) }
    Object.freeze(complete)
    return complete
  }
}
