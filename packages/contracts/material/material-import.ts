import { codedError } from '../core/coded-error.ts'
import { accept, isOneOf, optional, ownField } from '../core/shape.ts'

/** The catalogue that receives an imported material: the studio's, the stream's, or that of a physical output. */
export const MATERIAL_IMPORT_SCOPES = Object.freeze(['studio', 'stream', 'physical-1', 'physical-2'] as const)
export type MaterialImportScope = (typeof MATERIAL_IMPORT_SCOPES)[number]

/** What every import command of a material carries. */
export interface MaterialImportPayload {
  /** Path of the file or the folder. */
  readonly location: string
  readonly catalogScope?: MaterialImportScope | undefined
}

export const readCatalogScope = optional(
  accept(isOneOf(MATERIAL_IMPORT_SCOPES), () =>
    codedError('MATERIAL_CATALOG_SCOPE_INVALID', 'Неизвестная область добавления материала.'),
  ),
)

export function validateMaterialImportScope<Payload>(payload: Payload): Payload {
  readCatalogScope(ownField(payload, 'catalogScope'))
  return payload
}

export function materialImportPayload(location: string, catalogScope?: MaterialImportScope): MaterialImportPayload {
  return validateMaterialImportScope({ location, ...(catalogScope !== undefined && { catalogScope }) })
}
