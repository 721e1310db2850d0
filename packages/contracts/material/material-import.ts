import { codedError } from '../core/coded-error.ts'
import { accept, isFilledText, isOneOf, optional, ownField } from '../core/shape.ts'

/** The catalogue that receives an imported material: the studio's, the stream's, or that of a physical output. */
export const MATERIAL_IMPORT_SCOPES = Object.freeze(['studio', 'stream', 'physical-1', 'physical-2'] as const)
export type MaterialImportScope = (typeof MATERIAL_IMPORT_SCOPES)[number]

/** What every import command of a material carries. */
export interface MaterialImportPayload {
  /** Path of the file or the folder. */
  readonly location: string
  readonly catalogScope?: MaterialImportScope | undefined
  /** The page of that catalogue that takes it. Without one it is the page that is open when the import begins. */
  readonly pageId?: string | undefined
}

export const readCatalogScope = optional(
  accept(isOneOf(MATERIAL_IMPORT_SCOPES), () =>
    codedError('MATERIAL_CATALOG_SCOPE_INVALID', 'Неизвестная область добавления материала.'),
  ),
)

export const importPageRequired = () => codedError('MATERIAL_IMPORT_PAGE_REQUIRED', 'Выберите страницу для добавления материала.')

/** Where an import lands, in the tables of all its commands. */
export const IMPORT_TARGET = Object.freeze({
  catalogScope: readCatalogScope,
  pageId: optional(accept(isFilledText, importPageRequired)),
})

export function validateMaterialImportScope<Payload>(payload: Payload): Payload {
  readCatalogScope(ownField(payload, 'catalogScope'))
  return payload
}

/** The payload among whatever else a command says. */
export function materialImportPayload({ location, catalogScope, pageId }: MaterialImportPayload): MaterialImportPayload {
  return validateMaterialImportScope({
    location,
    ...(catalogScope !== undefined && { catalogScope }),
    ...(pageId !== undefined && { pageId }),
  })
}
