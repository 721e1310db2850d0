import type { Read, ShapeOf } from './shape.ts'

/** Every command of a contract: its type, and the reader of the fields that go with it. */
export type CommandTable = Readonly<Record<string, Read<unknown>>>

/** The commands that a table describes, as one type. */
export type CommandsOf<Table extends CommandTable> = {
  [Type in keyof Table & string]: { readonly type: Type } & ShapeOf<Table[Type]>
}[keyof Table & string]

/** Whether a table has an entry of this name, its prototype's names aside. */
export function isKeyOf<Table extends object>(table: Table) {
  return (value: unknown): value is keyof Table & string => typeof value === 'string' && Object.hasOwn(table, value)
}

/** A field that a contract hands on without looking at it. */
export const unchecked: Read<unknown> = (value) => value
