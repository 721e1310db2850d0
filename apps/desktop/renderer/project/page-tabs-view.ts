import { isPinnedPageId } from '#contracts/project/normalize-catalog.ts'
import { ALL_MATERIALS, type CatalogPage } from '#contracts/project/project-document.ts'
import { isCustomCatalogPageName } from '../../localization/custom-catalog-page-name.ts'
import { element, setControlActive } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'

/** Neighbouring pages get hues far apart, however many pages there are. */
const GOLDEN_ANGLE = 137.508

const colourAt = (position: number) => `hsl(${((position * GOLDEN_ANGLE) % 360).toFixed(1)} 82% 68%)`

/** Even an unchanged value would have the browser style thousands of cards again. */
function setColour(element: HTMLElement, property: string, position: number): void {
  const colour = colourAt(position)
  if (element.style.getPropertyValue(property) !== colour) element.style.setProperty(property, colour)
}

const createTab = (document: Document, { id }: CatalogPage) =>
  element(
    document,
    'button',
    { type: 'button', class: 'material-page-tab', 'data-material-page-id': id },
    element(document, 'i', { 'aria-hidden': 'true' }),
    element(document, 'span', { dir: 'auto' }),
  )

/** The tabs of the material pages. A tab lives as long as its page, so that a drag or a name being typed survives a render. */
export function createPageTabsView(document: Document) {
  const pane = pageElement(document, '#materialsWorkspacePane')
  const strip = pageElement(document, '.material-pages')

  function drawTab(tab: HTMLButtonElement, page: CatalogPage, position: number, active: boolean): void {
    tab.draggable = page.id !== ALL_MATERIALS && !isPinnedPageId(page.id)
    tab.toggleAttribute('data-custom-page-name', isCustomCatalogPageName(page))
    tab.classList.toggle('complex-pptx-page', page.isComplexPptxPage === true)
    setColour(tab, '--lyr-page-color', position)
    const name = tab.querySelector('span')
    if (name && name.textContent !== page.name) name.textContent = page.name
    if (tab.title !== page.name) tab.title = page.name
    setControlActive(tab, active)
    if (active) setColour(pane, '--lyr-active-page-color', position)
  }

  function renderTabs(pages: readonly CatalogPage[], activePageId: string): void {
    const present = new Map(
      [...strip.querySelectorAll<HTMLButtonElement>('[data-material-page-id]')].map((tab) => [tab.dataset.materialPageId, tab]),
    )
    const tabs = pages.map((page, position) => {
      const tab = present.get(page.id) ?? createTab(document, page)
      drawTab(tab, page, position, page.id === activePageId)
      return tab
    })
    if (tabs.length !== strip.children.length || tabs.some((tab, index) => tab !== strip.children[index])) {
      strip.replaceChildren(...tabs)
    }
  }

  return {
    render(pages: readonly CatalogPage[], activePageId: string): void {
      if (!strip.querySelector('[data-catalog-renaming]')) renderTabs(pages, activePageId)
      if (pane.dataset.activeMaterialPage !== activePageId) pane.dataset.activeMaterialPage = activePageId
    },
  }
}
