import { accept, areDistinct, isFilledText, type Read } from '../core/shape.ts'

/** Refusals of bundles are sentences for the operator; nothing recognises them by a code. */
export const refuse = (message: string) => () => new Error(message)

export const isList = (value: unknown): value is readonly unknown[] => Array.isArray(value)

export const isIdentifier = (value: unknown): value is string => isFilledText(value) && value.length <= 8192

/** A list whose entries `read` takes and whose ids differ. */
export function identifiedList<Entry extends { readonly id: string }>(
  read: Read<Entry>,
  refusal: () => Error,
): Read<readonly Entry[]> {
  return (value) => {
    const entries = Array.from(accept(isList, refusal)(value), (entry) => read(entry))
    if (!areDistinct(entries.map(({ id }) => id))) throw refusal()
    return entries
  }
}
