import { COMPOSITIONS_PAGE_ID } from '#contracts/composition/composition.ts'
import { isAdditionalDirection } from '#contracts/output/directions.ts'
import {
  isLiveSlideShow,
  isOutputPage,
  isPinnedPageId,
  normalizeCatalog,
  outputPage,
  specialPageIdOf,
} from '#contracts/project/normalize-catalog.ts'
import {
  ALL_MATERIALS,
  type Catalog,
  type CatalogPage,
  type Material,
  type ProjectDocument,
} from '#contracts/project/project-document.ts'

export { ALL_MATERIALS, isOutputPage, normalizeCatalog, outputPage }

/** What the system does not collect on a page of its own. */
const ORDINARY_FILE_KINDS = new Set(['audio', 'image', 'image-folder', 'pdf', 'presentation', 'video'])

export function isOrdinaryFileMaterial(material: Material): boolean {
  return ORDINARY_FILE_KINDS.has(material.kind) && !isLiveSlideShow(material)
}

/** The page that takes materials for which nobody chose one: an ordinary page, never one of an output. */
export function defaultWorkingPage(document: ProjectDocument, preferredPageId: string | null = 'page-1'): CatalogPage | null {
  const pages = document.workspace.catalog.pages.filter((page) => !isPinnedPageId(page.id) && !isOutputPage(document, page))
  return pages.find(({ id }) => id === preferredPageId) ?? pages.find(({ id }) => id === 'page-1') ?? pages[0] ?? null
}

export function bindOutputPage(document: ProjectDocument, outputId: string, pageId: string | null): CatalogPage | null {
  assertOutput(outputId)
  const { catalog } = document.workspace
  const page = pageId === null ? null : requirePage(document, pageId)
  catalog.outputPages = { ...catalog.outputPages, [outputId]: pageId }
  for (const each of catalog.pages) if (each.outputId === outputId) delete each.outputId
  return page
}

/** The page of an output, made when there is none, or anew when it is to be replaced. The old one stays an ordinary page. */
export function ensureOutputPage(
  document: ProjectDocument,
  outputId: string,
  name?: string | null,
  { replace = false }: { readonly replace?: boolean } = {},
): CatalogPage {
  assertOutput(outputId)
  const present = outputPage(document, outputId)
  if (present && !replace) return present
  const { catalog } = document.workspace
  const number = takePageNumber(catalog)
  const page: CatalogPage = { id: `page-${number}`, name: name?.trim() || `Страница ${number}`, materialIds: [] }
  catalog.pages.push(page)
  bindOutputPage(document, outputId, page.id)
  return page
}

const FIRST_PAGE_NUMBER = 6
/** Only a damaged project counts higher. Where whole numbers end, the search for a free one would not. */
const LAST_PAGE_NUMBER = 1e9

/** The next free number for an ordinary page; the search after it goes on behind. */
export function takePageNumber(catalog: Catalog): number {
  const taken = new Set(catalog.pages.map(({ id }) => id))
  const next = Math.floor(Number(catalog.nextPageNumber) || FIRST_PAGE_NUMBER)
  let number = next > LAST_PAGE_NUMBER ? FIRST_PAGE_NUMBER : Math.max(1, next)
  while (taken.has(`page-${number}`)) number += 1
  catalog.nextPageNumber = number + 1
  return number
}

/** Brings back to a page what older projects kept on none, so that the operator finds it. */
export function recoverLegacyUnpagedMaterials(document: ProjectDocument): ProjectDocument {
  const { materials, catalog, streamScene } = document.workspace
  const page = defaultWorkingPage(document, catalog.activePageId)
  if (!page) return document
  const placed = new Set([
    ...catalog.pages.flatMap(({ materialIds }) => materialIds),
    ...(streamScene.materialIds ?? []),
    ...(catalog.unlinkedSpecialIds ?? []),
    ...(catalog.unpagedMaterialIds ?? []),
  ])
  const lost = new Set(materials.filter((each) => isOrdinaryFileMaterial(each) && !placed.has(each.id)).map(({ id }) => id))
  page.materialIds = page.materialIds.concat((catalog.materialOrder ?? []).filter((id) => lost.has(id)))
  return document
}

export interface CatalogMove {
  readonly materialId: string
  readonly pageId: string
  /** The material beside which it comes to stand; at the end without one. */
  readonly targetId?: string | null
  readonly after?: boolean
}

/** Places a material on a page, or in the global order of all materials. */
export function moveCatalog(
  document: ProjectDocument,
  { materialId, pageId, targetId = null, after = false }: CatalogMove,
): ProjectDocument {
  normalizeCatalog(document)
  const { catalog } = document.workspace
  const order = catalog.materialOrder ?? []
  if (!order.includes(materialId)) throw new Error('PROJECT_MATERIAL_MISSING')
  const page = pageId === ALL_MATERIALS ? null : requirePage(document, pageId)
  if (page?.id === COMPOSITIONS_PAGE_ID && !page.materialIds.includes(materialId)) return document
  if (targetId === materialId) return document

  const isTakenAlong = page && isOutputPage(document, page) && !page.materialIds.includes(materialId)
  if (page) putOnPage(document, page, materialId)
  // All pages follow one order: what an output only takes along must not change places on the main desk.
  if (isTakenAlong && targetId === null) return normalizeCatalog(document)
  const moved = moveBeside(page ? page.materialIds : order, materialId, targetId, after)
  if (page) page.materialIds = moved
  catalog.materialOrder = page ? refillSlots(order, moved) : moved
  return normalizeCatalog(document)
}

/** A material lives on one ordinary page at a time. Pages of outputs hold references of their own and keep them. */
function putOnPage(document: ProjectDocument, page: CatalogPage, materialId: string): void {
  const { materials, catalog } = document.workspace
  const others = (ids: readonly string[]) => ids.filter((id) => id !== materialId)
  if (catalog.unpagedMaterialIds) catalog.unpagedMaterialIds = others(catalog.unpagedMaterialIds)
  // A capture or live slide show that the operator puts back on its page belongs there again.
  const isBack = materials.some((material) => material.id === materialId && specialPageIdOf(material) === page.id)
  if (isBack && catalog.unlinkedSpecialIds) catalog.unlinkedSpecialIds = others(catalog.unlinkedSpecialIds)
  if (page.materialIds.includes(materialId)) return
  if (!isOutputPage(document, page)) {
    for (const each of catalog.pages) if (!isOutputPage(document, each)) each.materialIds = others(each.materialIds)
  }
  page.materialIds.push(materialId)
}

function moveBeside(ids: readonly string[], id: string, targetId: string | null, after: boolean): string[] {
  const rest = ids.filter((each) => each !== id)
  if (targetId === null) return [...rest, id]
  const target = rest.indexOf(targetId)
  if (target < 0) throw new Error('PROJECT_CATALOG_TARGET_MISSING')
  return rest.toSpliced(after ? target + 1 : target, 0, id)
}

/** The places that the given ids hold in the order, taken by them in their new sequence; everything else stays put. */
function refillSlots(order: readonly string[], ids: readonly string[]): string[] {
  const moving = new Set(ids)
  const next = ids.values()
  return order.map((id) => (moving.has(id) ? (next.next().value ?? id) : id))
}

function requirePage({ workspace: { catalog } }: ProjectDocument, pageId: string): CatalogPage {
  const page = catalog.pages.find(({ id }) => id === pageId)
  if (!page) throw new Error('PROJECT_PAGE_MISSING')
  return page
}

function assertOutput(outputId: string): void {
  if (!isAdditionalDirection(outputId)) throw new Error('OUTPUT_ID_INVALID')
}
