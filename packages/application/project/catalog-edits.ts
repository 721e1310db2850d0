import { codedError } from '#contracts/core/coded-error.ts'
import type { CatalogPage, ProjectDocument } from '#contracts/project/project-document.ts'
import { ALL_MATERIALS, bindOutputPage, isOutputPage, takePageNumber } from '#domain/catalog/catalog-rules.ts'

/** Changes of the material pages, each made on a working copy that is thrown away when the edit fails. */

export function requirePage(document: ProjectDocument, pageId: string): CatalogPage {
  const page = document.workspace.catalog.pages.find(({ id }) => id === pageId)
  if (!page) throw new Error('PROJECT_PAGE_MISSING')
  return page
}

export function selectPage(document: ProjectDocument, pageId: string): void {
  if (pageId !== ALL_MATERIALS) requirePage(document, pageId)
  document.workspace.catalog.activePageId = pageId
}

export function addPage(document: ProjectDocument): void {
  const { catalog } = document.workspace
  const number = takePageNumber(catalog)
  const id = `page-${number}`
  catalog.pages.push({ id, name: `Страница ${number}`, isComplexPptxPage: false, materialIds: [] })
  catalog.activePageId = id
}

export function requirePageName(name: string): string {
  const trimmed = name.trim()
  if (trimmed === '') throw codedError('PROJECT_PAGE_NAME_INVALID', 'Введите название страницы.')
  return trimmed
}

export function reorderPages(document: ProjectDocument, pageId: string, targetId: string, after: boolean): void {
  const { pages } = document.workspace.catalog
  const page = requirePage(document, pageId)
  const target = requirePage(document, targetId)
  if (page === target) return
  pages.splice(pages.indexOf(page), 1)
  pages.splice(pages.indexOf(target) + (after ? 1 : 0), 0, page)
}

export interface PageUpdate {
  readonly pageId: string
  readonly name?: string | undefined
  readonly outputId?: string | null | undefined
}

export function updatePage(document: ProjectDocument, { pageId, name = '', outputId = null }: PageUpdate): void {
  const page = requirePage(document, pageId)
  if (name.trim() !== '') page.name = name.trim()
  if (outputId !== null) bindOutputPage(document, outputId, pageId)
}

/** Takes a material off a page; it stays in the project, and special pages do not take it back by themselves. */
export function unlinkPageMaterial(document: ProjectDocument, pageId: string, materialId: string): void {
  const { catalog } = document.workspace
  const page = requirePage(document, pageId)
  if (!page.materialIds.includes(materialId)) return
  page.materialIds = page.materialIds.filter((id) => id !== materialId)
  catalog.unpagedMaterialIds = [...new Set([...(catalog.unpagedMaterialIds ?? []), materialId])]
  if (pageId === 'sources' || pageId === 'complex-pptx')
    catalog.unlinkedSpecialIds = [...new Set([...(catalog.unlinkedSpecialIds ?? []), materialId])]
}

export function setCompact(document: ProjectDocument, materialId: string, compact: boolean): void {
  const material = document.workspace.materials.find(({ id }) => id === materialId)
  if (!material) throw new Error('PROJECT_MATERIAL_MISSING')
  material.settings.compact = compact
}

/**
 * An output's own page goes at once: its materials stay in the project. False when the page is an ordinary one, which takes its
 * materials along. Refuses a page that has to stay.
 */
export function removeOutputPage(document: ProjectDocument, pageId: string): boolean {
  if (pageId === 'compositions') throw new Error('PROJECT_PAGE_AUTOMATIC')
  const { catalog } = document.workspace
  const page = requirePage(document, pageId)
  if (!isOutputPage(document, page)) {
    if (catalog.pages.length === 1) throw codedError('PROJECT_LAST_PAGE', 'Последнюю страницу удалить нельзя.')
    return false
  }
  catalog.unpagedMaterialIds = [...new Set([...(catalog.unpagedMaterialIds ?? []), ...page.materialIds])]
  catalog.pages = catalog.pages.filter((other) => other !== page)
  for (const [outputId, bound] of Object.entries(catalog.outputPages ?? {}))
    if (bound === pageId) bindOutputPage(document, outputId, null)
  if (catalog.activePageId === pageId) catalog.activePageId = ALL_MATERIALS
  return true
}
