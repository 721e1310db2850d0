import { isRecord, ownField, type Read } from './shape.ts'

type Fields = Readonly<Record<string, Read<unknown>>>

export interface PatchRefusals {
  readonly notARecord: () => Error
  readonly unknownKey: (key: string) => Error
}

/** Reads the fields that a patch names, and only those. A field that is named but holds nothing is read too, and so refused. */
export function patchOf<F extends Fields>(fields: F, { notARecord, unknownKey }: PatchRefusals) {
  return (patch: unknown): { readonly [K in keyof F]?: ReturnType<F[K]> } => {
    if (!isRecord(patch)) throw notARecord()
    const stranger = Object.keys(patch).find((key) => !Object.hasOwn(fields, key))
    if (stranger !== undefined) throw unknownKey(stranger)
    for (const [key, read] of Object.entries(fields)) if (Object.hasOwn(patch, key)) read(ownField(patch, key))
    return patch as { readonly [K in keyof F]?: ReturnType<F[K]> }
  }
}
