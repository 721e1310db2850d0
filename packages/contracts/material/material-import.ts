import { codedError } from '../core/coded-error.ts'
import { isOneOf, ownField, type Read } from '../core/shape.ts'

/** Whose catalogue an imported material joins. */
export const MATERIAL_CATALOG_SCOPES = Object.freeze(['studio', 'stream', 'physical-1', 'physical-2'] as const)
export type MaterialCatalogScope = (typeof MATERIAL_CATALOG_SCOPES)[number]

/** What every import command carries. */
export interface MaterialImportPayload {
  /** Path of the file or folder to import. */
  readonly location: string
  readonly catalogScope?: MaterialCatalogScope
}

const isScope = isOneOf(MATERIAL_CATALOG_SCOPES)

export const readCatalogScope: Read<MaterialCatalogScope | undefined> = (value) => {
  if (value === undefined || isScope(value)) return value
  throw codedError('MATERIAL_CATALOG_SCOPE_INVALID', 'Неизвестная область добавления материала.')
}

/** Hands the payload on when its scope, if it has one, is known. */
export function validateMaterialImportScope<Payload>(payload: Payload): Payload {
  readCatalogScope(ownField(payload, 'catalogScope'))
  return payload
}

/** The payload of an import command; the scope stands in it only when there is one. */
export function materialImportPayload(location: string, catalogScope?: unknown): MaterialImportPayload {
  const scope = readCatalogScope(catalogScope)
  return scope === undefined ? { location } : { location, catalogScope: scope }
}
