import { COMPOSITIONS_PAGE_ID } from '#contracts/composition/composition.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { importPageRequired, readCatalogScope } from '#contracts/material/material-import.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { ALL_MATERIALS, defaultWorkingPage, isOrdinaryFileMaterial, outputPage } from '#domain/catalog/catalog-rules.ts'

const pageRemoved = () => codedError('MATERIAL_IMPORT_PAGE_REMOVED', 'Страница удалена до завершения добавления.')

/** Where an import lands: fixed when it starts, so that turning a page meanwhile does not move it. */
export type MaterialImportTarget =
  | { readonly scope: 'stream'; readonly projectId: string }
  | {
      readonly scope: 'studio'
      readonly projectId: string
      readonly pageId: string
      readonly defaultPageId: string | null
    }

export function captureMaterialImportTarget(
  document: ProjectDocument | null | undefined,
  requestedScope?: string,
  requestedPage?: string,
): MaterialImportTarget {
  const scope = readCatalogScope(requestedScope) ?? 'studio'
  if (!document) throw new Error('PROJECT_NOT_OPEN')
  const { projectId } = document
  if (scope === 'stream') return Object.freeze({ scope, projectId })
  const { catalog } = document.workspace
  // The page of compositions takes nothing else.
  const openPage = catalog.activePageId === COMPOSITIONS_PAGE_ID ? ALL_MATERIALS : catalog.activePageId
  const pageId = requestedPage ?? (scope === 'studio' ? openPage : outputPage(document, scope)?.id)
  if (!pageId || (pageId !== ALL_MATERIALS && !catalog.pages.some(({ id }) => id === pageId)))
    throw requestedPage === undefined ? importPageRequired() : pageRemoved()
  const defaultPageId = pageId === ALL_MATERIALS ? (defaultWorkingPage(document)?.id ?? null) : null
  return Object.freeze({ scope: 'studio', projectId, pageId, defaultPageId })
}

/** The list of ids that receives the material. */
function receivingList(document: ProjectDocument, material: Material, target: MaterialImportTarget): string[] {
  const { workspace } = document
  if (target.scope === 'stream') {
    workspace.streamScene ??= {
      materials: [],
      overlays: [],
      previewMode: 'custom',
      previewMaterialId: null,
      liveMode: 'mirror',
      liveMaterialId: null,
    }
    return (workspace.streamScene.materialIds ??= [])
  }
  const { catalog } = workspace
  if (target.pageId === ALL_MATERIALS) {
    const page = isOrdinaryFileMaterial(material) && defaultWorkingPage(document, target.defaultPageId)
    return page ? page.materialIds : (catalog.materialOrder ??= [])
  }
  const page = catalog.pages.find(({ id }) => id === target.pageId)
  if (!page) throw pageRemoved()
  return page.materialIds
}

/** Puts an imported material into the project, inside one change of the open document. */
export function appendMaterialToCatalogue(
  document: ProjectDocument,
  material: Material,
  target: MaterialImportTarget,
  { upsert = false }: { readonly upsert?: boolean } = {},
): ProjectDocument {
  if (document.projectId !== target.projectId)
    throw codedError('MATERIAL_IMPORT_PROJECT_REPLACED', 'Проект изменился во время добавления.')
  const { materials } = document.workspace
  const known = materials.findIndex(({ id }) => id === material.id)
  if (known >= 0 && !upsert) throw new Error('MATERIAL_IMPORT_DUPLICATE_ID')
  const list = receivingList(document, material, target)
  if (known >= 0) materials[known] = material
  else materials.push(material)
  if (!list.includes(material.id)) list.push(material.id)
  return document
}
