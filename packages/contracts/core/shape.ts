/**
 * A shape is written once, as a table of fields; its type and its validator both come from that table.
 *
 *     const level = accept(isNumberFrom(0, 1), () => codedError('LEVEL_INVALID', 'Неверный уровень.'))
 *     const readMix = shape({ air: level, music: optional(level), pageId: orNull(pageId) })
 *     type Mix = ShapeOf<typeof readMix> // { air: number; music?: number; pageId: string | null }
 *
 *     readMix(value) // a new record without unknown fields, or the refusal of the first field that fails
 *
 * Fields are read in the order written, so the order of the table is the order of the refusals. A reader may also
 * normalise (trim, round, fill in a default): what it answers is what the new record holds. A contract that hands the
 * given record on unchanged calls its reader for the refusals only.
 */
export type Read<T> = (value: unknown) => T

export type PlainRecord = Record<string, unknown>

/** What a reader answers. */
export type ShapeOf<R extends Read<unknown>> = ReturnType<R>

type Fields = Readonly<Record<string, Read<unknown>>>
type Simplify<T> = { [K in keyof T]: T[K] }
type OptionalKeys<F extends Fields> = { [K in keyof F]: undefined extends ReturnType<F[K]> ? K : never }[keyof F]
type RecordOf<F extends Fields> = Simplify<
  { readonly [K in Exclude<keyof F, OptionalKeys<F>>]: ReturnType<F[K]> } & {
    readonly [K in OptionalKeys<F>]?: Exclude<ReturnType<F[K]>, undefined>
  }
>

/** Reads the fields of a record. Whether the value is a record at all is the caller's test: each contract words it itself. */
export function shape<F extends Fields>(fields: F): Read<RecordOf<F>> {
  const readers = Object.entries(fields)
  return (value) => {
    const result: PlainRecord = {}
    for (const [key, read] of readers) {
      const field = read(ownField(value, key))
      if (field !== undefined) result[key] = field
    }
    return result as RecordOf<F>
  }
}

/** Takes the value as it is when `test` holds, otherwise throws what `refusal` makes. */
export function accept<T>(test: (value: unknown) => value is T, refusal: (value: unknown) => Error): Read<T> {
  return (value) => {
    if (test(value)) return value
    throw refusal(value)
  }
}

/** An absent value stays absent. Null is a value and goes to `read`. */
export function optional<T>(read: Read<T>): Read<T | undefined> {
  return (value) => (value === undefined ? undefined : read(value))
}

/** Null and an absent value both read as null. */
export function orNull<T>(read: Read<T>): Read<T | null> {
  return (value) => (value === undefined || value === null ? null : read(value))
}

/** A field of the record itself, never one inherited from a prototype. */
export function ownField(value: unknown, key: string): unknown {
  return typeof value === 'object' && value !== null && Object.hasOwn(value, key) ? (value as PlainRecord)[key] : undefined
}

/** The same for a record whose values are known. Its keys may come from a stored document, "constructor" included. */
export function ownEntry<T>(record: Readonly<Record<string, T>> | undefined, key: string): T | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined
}

export function isRecord(value: unknown): value is PlainRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function isText(value: unknown): value is string {
  return typeof value === 'string'
}

/** A text as it is, anything else as an empty one. */
export const textOf = (value: unknown): string => (isText(value) ? value : '')

export function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

/** A text that holds more than blanks. */
export function isWritten(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean'
}

export function isNumberFrom(min: number, max: number) {
  return (value: unknown): value is number => typeof value === 'number' && value >= min && value <= max
}

export function isWholeNumberFrom(min: number, max = Number.MAX_SAFE_INTEGER) {
  return (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max
}

/** A whole number from 0 to 2^53-1: a revision, a generation, a count. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}

export function isOneOf<const T>(values: readonly T[]) {
  return (value: unknown): value is T => (values as readonly unknown[]).includes(value)
}

/** Whether no value occurs twice. Holes count as values, so a huge empty list is answered at once. */
export function areDistinct(values: Iterable<unknown>): boolean {
  const seen = new Set<unknown>()
  for (const value of values) {
    if (seen.has(value)) return false
    seen.add(value)
  }
  return true
}

/** A list whose every entry passes. A hole counts as an entry, so a huge empty list is refused at once. */
export function isListOf<T>(test: (value: unknown) => value is T) {
  return (value: unknown): value is readonly T[] =>
    Array.isArray(value) && value.findIndex((entry: unknown) => !test(entry)) === -1
}
