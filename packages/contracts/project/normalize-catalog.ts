import { RETIRED_DIRECTION_IDS } from '../output/directions.ts'
import { COMPOSITIONS_PAGE_ID } from '../composition/composition.ts'
import { ALL_MATERIALS, type CatalogPage, type Material, type ProjectDocument } from './project-document.ts'

/** A page that the system keeps for one kind of material, and how it was marked before it had its own id. */
interface SpecialPage {
  readonly id: string
  readonly flag: 'isSourcesPage' | 'isComplexPptxPage'
  readonly name: string
  readonly collects: (material: Material) => boolean
  /** Its materials live there alone. */
  readonly exclusive: boolean
}

const SPECIAL_PAGES: readonly SpecialPage[] = [
  {
    id: 'sources',
    flag: 'isSourcesPage',
    name: 'Источники',
    collects: ({ kind }) => kind === 'capture',
    exclusive: false,
  },
  {
    id: 'complex-pptx',
    flag: 'isComplexPptxPage',
    name: 'Сложные PPTX',
    collects: isLiveSlideShow,
    exclusive: true,
  },
]

const PINNED_PAGE_IDS = [...SPECIAL_PAGES.map(({ id }) => id), COMPOSITIONS_PAGE_ID]

/** A presentation that the presentation program itself runs, shown by capturing its window. */
export function isLiveSlideShow({ kind, metadata }: Partial<Pick<Material, 'kind' | 'metadata'>>): boolean {
  return kind === 'presentation' && metadata?.['route'] === 'powerpoint-capture'
}

/** The system's own page for a capture or a live slide show. */
export function specialPageIdOf(material: Material): string | null {
  return SPECIAL_PAGES.find(({ collects }) => collects(material))?.id ?? null
}

export function isPinnedPageId(pageId: string): boolean {
  return PINNED_PAGE_IDS.includes(pageId)
}

const isSpecialPage = (page: CatalogPage): boolean => SPECIAL_PAGES.some(({ id, flag }) => page.id === id || page[flag] === true)

/** The page of an output. Null also when the output was left without one on purpose. */
export function outputPage({ workspace: { catalog } }: ProjectDocument, outputId: string): CatalogPage | null {
  const { pages, outputPages = {} } = catalog
  const isPage = Object.hasOwn(outputPages, outputId)
    ? ({ id }: CatalogPage) => id === outputPages[outputId]
    : (page: CatalogPage) => page.outputId === outputId
  return pages.find(isPage) ?? null
}

export function isOutputPage({ workspace: { catalog } }: ProjectDocument, page: CatalogPage): boolean {
  return Boolean(page.outputId) || Object.values(catalog.outputPages ?? {}).includes(page.id)
}

/**
 * Puts the catalogue in order, in place: every material once in the global order and the pages sorted by it, the system's
 * own pages filled and in front, nothing that points to what is gone. A catalogue in order stays as it is.
 */
export function normalizeCatalog(document: ProjectDocument): ProjectDocument {
  const { materials, catalog } = document.workspace
  const known = new Set(materials.map(({ id }) => id))
  const withoutVanished = (ids: readonly string[]) => ids.filter((id) => known.has(id))

  bindPagesToOutputs(document)
  forgetMissingOutputPages(document)
  // These two lists are not part of the document's validation; a damaged one counts as empty.
  const order = Array.isArray(catalog.materialOrder) ? catalog.materialOrder : []
  catalog.materialOrder = withoutVanished([...new Set([...order, ...known])])
  if (!Array.isArray(catalog.unlinkedSpecialIds)) delete catalog.unlinkedSpecialIds
  if (catalog.unpagedMaterialIds) catalog.unpagedMaterialIds = withoutVanished([...new Set(catalog.unpagedMaterialIds)])
  for (const page of catalog.pages) page.materialIds = withoutVanished(page.materialIds)

  for (const special of SPECIAL_PAGES) collectSpecialMaterials(document, special)
  // What else the operator has put on such a page would be on none without it.
  catalog.pages = catalog.pages.filter((page) => page.materialIds.length > 0 || !isSpecialPage(page))
  collectCompositions(document)
  forgetMissingOutputPages(document)

  const pageOrder = rankOf(PINNED_PAGE_IDS)
  catalog.pages.sort((a, b) => pageOrder(a.id) - pageOrder(b.id))
  const materialOrder = rankOf(catalog.materialOrder)
  for (const page of catalog.pages) page.materialIds.sort((a, b) => materialOrder(a) - materialOrder(b))
  if (!catalog.pages.some(({ id }) => id === catalog.activePageId)) catalog.activePageId = ALL_MATERIALS
  return document
}

/** Older projects name the output on the page. Pages of outputs that no longer exist become ordinary ones. */
function bindPagesToOutputs(document: ProjectDocument): void {
  const { catalog } = document.workspace
  const outputPages = (catalog.outputPages ??= {})
  for (const outputId of RETIRED_DIRECTION_IDS) {
    const page = outputPage(document, outputId)
    if (page) page.keepSpecialMaterials = true
    delete outputPages[outputId]
  }
  for (const page of catalog.pages) {
    const { outputId } = page
    delete page.outputId
    if (outputId && !isRetired(outputId) && !Object.hasOwn(outputPages, outputId)) outputPages[outputId] = page.id
  }
}

function forgetMissingOutputPages({ workspace: { catalog } }: ProjectDocument): void {
  const outputPages = (catalog.outputPages ??= {})
  const pageIds = new Set(catalog.pages.map(({ id }) => id))
  for (const [outputId, pageId] of Object.entries(outputPages)) {
    if (pageId !== null && !pageIds.has(pageId)) outputPages[outputId] = null
  }
}

function collectSpecialMaterials(document: ProjectDocument, { id, flag, name, collects, exclusive }: SpecialPage): void {
  const { materials, catalog, streamScene } = document.workspace
  const onPages = new Set(catalog.pages.flatMap(({ materialIds }) => materialIds))
  const inStream = new Set(streamScene.materialIds)
  const unlinked = new Set(catalog.unlinkedSpecialIds)
  // What is in the stream's own catalogue alone stays off the studio's pages.
  const belongsHere = (material: Material) =>
    collects(material) && !unlinked.has(material.id) && (!inStream.has(material.id) || onPages.has(material.id))
  // The id counts before the mark: two pages with one id would make the stored project unreadable.
  const isMarked = (page: CatalogPage) => page[flag] === true && !isPinnedPageId(page.id)
  const collected = new Set(materials.filter(belongsHere).map((material) => material.id))
  if (collected.size === 0) return

  let page = catalog.pages.find((each) => each.id === id) ?? catalog.pages.find(isMarked)
  if (!page) catalog.pages.push((page = { id, name, materialIds: [] }))
  page.id = id
  page[flag] = true
  page.name ||= name
  if (exclusive) {
    for (const other of catalog.pages) {
      if (other === page || other.keepSpecialMaterials || isOutputPage(document, other)) continue
      other.materialIds = other.materialIds.filter((materialId) => !collected.has(materialId))
    }
  }
  page.materialIds = [...new Set([...page.materialIds, ...collected])]
}

function collectCompositions({ workspace: { materials, catalog } }: ProjectDocument): void {
  const materialIds = materials.filter(({ kind }) => kind === 'composition').map(({ id }) => id)
  if (materialIds.length === 0) {
    catalog.pages = catalog.pages.filter(({ id }) => id !== COMPOSITIONS_PAGE_ID)
    return
  }
  let page = catalog.pages.find(({ id }) => id === COMPOSITIONS_PAGE_ID)
  if (!page) catalog.pages.push((page = { id: COMPOSITIONS_PAGE_ID, name: '', materialIds }))
  page.name = 'Композиции'
  page.materialIds = materialIds
}

/** The place of an id in a list; whatever is not in it comes last. */
function rankOf(ids: readonly string[]): (id: string) => number {
  const ranks = new Map(ids.map((id, index) => [id, index]))
  return (id) => ranks.get(id) ?? ids.length
}

function isRetired(outputId: string): boolean {
  return (RETIRED_DIRECTION_IDS as readonly string[]).includes(outputId)
}
