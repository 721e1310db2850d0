import { COMPOSITIONS_PAGE_ID } from '#contracts/composition/composition.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { ShownCatalog } from './card-tray.ts'
import type { CatalogActions } from './project-shell-controller.ts'

interface DraggedItem {
  readonly kind: 'page' | 'material'
  readonly id: string
}

/** Where a dragged thing would land: beside or on a tab, before a card, or behind the last one. */
interface DropPlace {
  readonly tab?: HTMLElement
  readonly pageId: string
  readonly targetMaterialId?: string | null
  readonly after?: boolean
}

export interface CatalogDragOptions {
  readonly document: Document
  readonly getCatalog: () => ShownCatalog
  readonly actions: Pick<CatalogActions, 'moveCatalogMaterial' | 'reorderCatalogPages'>
  readonly onDrag: () => void
}

/** What a dragged card carries to any workspace: the id of its material. */
export const DRAGGED_MATERIAL = 'application/x-lyr-material'

const TYPES = { page: 'application/x-lyr-page', material: DRAGGED_MATERIAL } as const
const TAB = '[data-material-page-id]'
const CARD = '.media-item[data-material-id]'
const UNDRAGGED = 'input, textarea, [data-material-control], button:not([data-material-page-id])'

const closest = (target: EventTarget | null, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null

/** Lets the operator drag page tabs into another order and cards to another place or page. */
export function bindCatalogDrag({ document, getCatalog, actions, onDrag }: CatalogDragOptions): () => void {
  const pane = pageElement(document, '#materialsWorkspacePane')
  const strip = pageElement(document, '.material-pages')
  const tray = pageElement(document, '.media-tray')
  const bindings = new AbortController()
  const { signal } = bindings
  let current: (DraggedItem & { readonly element: HTMLElement }) | null = null
  let marked: HTMLElement | null = null
  /** A drag begins on the whole card; what was pressed within it is known only from here. */
  let pressed: EventTarget | null = null

  function unmark(): void {
    marked?.classList.remove('drop-before', 'drop-after', 'drop-page')
    marked = null
  }

  function end(): void {
    current?.element.classList.remove('dragging')
    current = null
    unmark()
  }

  function start(event: DragEvent): void {
    const { target, dataTransfer } = event
    const element = closest(target, `${TAB}, ${CARD}`)
    if (event.defaultPrevented || !dataTransfer || !element) return
    const isTab = element.matches(TAB)
    const origin = pressed instanceof Node && element.contains(pressed) ? pressed : target
    if (closest(origin, UNDRAGGED) || !element.draggable) {
      event.preventDefault()
      return
    }
    end()
    onDrag()
    const kind = isTab ? 'page' : 'material'
    const id = (isTab ? element.dataset['materialPageId'] : element.dataset['materialId']) ?? ''
    current = { kind, id, element }
    dataTransfer.effectAllowed = 'move'
    dataTransfer.setData(TYPES[kind], id)
    dataTransfer.setData('text/plain', id)
    element.classList.add('dragging')
  }

  function tabUnder({ target, clientY }: DragEvent): HTMLElement | null {
    const tab = closest(target, TAB)
    if (tab || !(target instanceof Node && strip.contains(target))) return tab
    const tabs = [...strip.querySelectorAll<HTMLElement>(TAB)]
    return (
      tabs.find((each) => {
        const { top, bottom } = each.getBoundingClientRect()
        return bottom > top && clientY >= top && clientY < bottom
      }) ?? null
    )
  }

  function placeOnTab({ kind, id }: DraggedItem, tab: HTMLElement, { clientY }: DragEvent): DropPlace | null {
    const pageId = tab.dataset['materialPageId'] ?? ''
    if (kind === 'page') {
      const { top, height } = tab.getBoundingClientRect()
      return tab.draggable ? { tab, pageId, after: clientY > top + height / 2 } : null
    }
    const page = getCatalog().pages?.find((each) => each.id === pageId)
    const isAllowed = pageId !== COMPOSITIONS_PAGE_ID || page?.materialIds.includes(id)
    return isAllowed ? { tab, pageId } : null
  }

  function placeOf(item: DraggedItem, event: DragEvent): DropPlace | null {
    const tab = tabUnder(event)
    if (tab) return placeOnTab(item, tab, event)
    if (item.kind !== 'material' || !(event.target instanceof Node && tray.contains(event.target))) return null
    return {
      pageId: getCatalog().activePageId ?? 'page-1',
      targetMaterialId: closest(event.target, CARD)?.dataset['materialId'] ?? null,
    }
  }

  function hover(event: DragEvent): void {
    unmark()
    const isOurs = event.dataTransfer?.types.some(
      (type) => type === 'text/plain' || type === TYPES.page || type === TYPES.material,
    )
    const place = current && isOurs ? placeOf(current, event) : null
    if (!current || !place || !event.dataTransfer) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    marked = place.tab ?? closest(event.target, CARD)
    marked?.classList.add(place.tab && current.kind === 'material' ? 'drop-page' : place.after ? 'drop-after' : 'drop-before')
  }

  function droppedItem({ dataTransfer }: DragEvent): DraggedItem | null {
    for (const kind of ['page', 'material'] as const) {
      const id = dataTransfer?.getData(TYPES[kind])
      if (id) return { kind, id }
    }
    return current && dataTransfer?.getData('text/plain') === current.id ? current : null
  }

  function drop(event: DragEvent): void {
    const item = droppedItem(event)
    const place = item && placeOf(item, event)
    end()
    if (!item || !place) return
    event.preventDefault()
    event.stopPropagation()
    onDrag()
    if (item.kind === 'page') void actions.reorderCatalogPages(item.id, place.pageId, place.after)
    else void actions.moveCatalogMaterial(item.id, place.pageId, place.targetMaterialId ?? null)
  }

  pane.addEventListener('pointerdown', ({ target }) => (pressed = target), { signal, capture: true })
  pane.addEventListener('dragstart', start, { signal })
  // Whoever lets go right after crossing an edge has only entered what lies there, not moved over it.
  for (const type of ['dragenter', 'dragover'] as const) pane.addEventListener(type, hover, { signal })
  pane.addEventListener('drop', drop, { signal })
  document.addEventListener('dragend', end, { signal })
  return () => {
    bindings.abort()
    end()
  }
}
