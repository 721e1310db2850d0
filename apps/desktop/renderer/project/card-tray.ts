import { deepEqual } from '#contracts/core/deep-equal.ts'
import { ALL_MATERIALS, type StoredScene } from '#contracts/project/project-document.ts'
import { interfaceSourceText } from '../../localization/page-source-texts.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { bindCardFocus } from './card-focus.ts'
import { createCardWindow } from './card-window.ts'
import type { ProjectShellSnapshot } from './project-shell-read-model.ts'

export type ShownCatalog = ProjectShellSnapshot['catalog']

interface Placement {
  /** Place of each material among all, from 1. */
  readonly order: ReadonlyMap<string, number>
  readonly visible: ReadonlySet<string>
  readonly compact: ReadonlySet<string>
}

const CARD = '.media-item[data-material-id]'
const NOTHING: readonly string[] = []

function placementOf({ pages = [], activePageId = 'page-1', materialOrder, compactMaterialIds }: ShownCatalog): Placement {
  const order = materialOrder ?? pages.flatMap(({ materialIds }) => materialIds)
  const shown = activePageId === ALL_MATERIALS ? order : pages.find(({ id }) => id === activePageId)?.materialIds
  return {
    order: new Map(order.map((id, index) => [id, index + 1])),
    visible: new Set(shown ?? NOTHING),
    compact: new Set(compactMaterialIds ?? NOTHING),
  }
}

/** Whether a material stands in both where and as it stands in the other. */
const isPlacedAlike = (id: string, one: Placement, other: Placement): boolean =>
  one.order.get(id) === other.order.get(id) &&
  one.visible.has(id) === other.visible.has(id) &&
  one.compact.has(id) === other.compact.has(id)

/**
 * Decides which cards show, in which order, and which ones are on Preview and Program. It holds for the cards of every
 * controller: whatever appears in the tray is placed before it is drawn.
 */
export function createCardTray(document: Document) {
  const tray = pageElement(document, '.media-tray')
  const cardWindow = createCardWindow(tray)
  const addTiles = ['#imageAdd', '#compositionAdd'].map((selector) => pageElement(document, selector))
  let catalog: ShownCatalog = { activePageId: 'page-1', pages: [] }
  let placement = placementOf(catalog)
  let scene: StoredScene = { previewMaterialId: null, programMaterialId: null }

  function markActive(item: HTMLElement): void {
    const id = item.dataset['materialId']
    const onPreview = id === scene.previewMaterialId
    const onProgram = id === scene.programMaterialId
    item.classList.toggle('preview-active', onPreview)
    item.classList.toggle('program-active', onProgram)
    // The frames say it to the eye.
    const places = [onPreview && 'Предпросмотр', onProgram && 'Основной экран'].filter((place) => place !== false).join('; ')
    if (places) item.setAttribute('aria-description', places)
    else item.removeAttribute('aria-description')
  }

  /** Writes only what differs: a card in its place costs no drawing. */
  function place(card: HTMLElement): void {
    const id = card.dataset['materialId'] ?? ''
    const order = String(placement.order.get(id) ?? 0)
    const hidden = !placement.visible.has(id)
    if (card.hidden !== hidden) card.hidden = hidden
    if (!card.draggable) card.draggable = true
    if (card.dataset['materialOrder'] !== order) card.dataset['materialOrder'] = order
    if (card.style.order !== order) card.style.order = order
    const badge = card.querySelector('.media-order-badge')
    if (badge && badge.textContent !== order) badge.textContent = order
    card.classList.toggle('collapsed', placement.compact.has(id))
    const name = interfaceSourceText(card.querySelector('.media-title-name'))
    // What is wrong with its material is more than a name.
    if (!card.hasAttribute('data-problem') && card.title !== name) card.title = name
    markActive(card)
  }

  /** The cards that can be scrolled to, as they follow one another. */
  let flow: readonly HTMLElement[] = []
  function flowCards(): void {
    const cards = [...tray.querySelectorAll<HTMLElement>(CARD)].filter(({ hidden }) => !hidden)
    const placed = cards.map((card) => ({ card, order: Number(card.dataset['materialOrder']) }))
    flow = placed.toSorted((a, b) => a.order - b.order).map(({ card }) => card)
    cardWindow.setFlow(flow)
  }

  /** Many cards may come between two frames. */
  let flowing: number | null = null
  function flowBeforeDrawing(): void {
    flowing ??= requestAnimationFrame(() => {
      flowing = null
      flowCards()
    })
  }

  function placeAll(isPlaced = (_id: string) => false): void {
    for (const card of document.querySelectorAll<HTMLElement>(CARD)) if (!isPlaced(card.dataset['materialId'] ?? '')) place(card)
    flowCards()
    for (const tile of addTiles) tile.style.order = String(placement.order.size + 1)
  }

  function cardsOf(node: Node): readonly HTMLElement[] {
    if (!(node instanceof HTMLElement)) return []
    const own = node.closest<HTMLElement>(CARD)
    return own ? [own] : [...node.querySelectorAll<HTMLElement>(CARD)]
  }

  /** A card that has no place yet, as while its material is being imported, moves no other. */
  function movesCards({ target, addedNodes, removedNodes }: MutationRecord): boolean {
    if (!(target instanceof Element) || target.closest(CARD)) return false
    const isUnplaced = (node: Node) => node instanceof HTMLElement && node.matches(CARD) && node.hidden
    return removedNodes.length > 0 || ![...addedNodes].every(isUnplaced)
  }

  /** For the keyboard a card is a button, too. */
  function pressCard(event: KeyboardEvent): void {
    if (!(event.target instanceof HTMLElement) || !event.target.matches(CARD)) return
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    if (!event.repeat) event.target.click()
  }

  const observer = new MutationObserver((records) => {
    const touched = new Set(
      records.flatMap(({ target, addedNodes }) => {
        const around = target instanceof Element ? target.closest<HTMLElement>(CARD) : null
        return around ? [around] : [...addedNodes].flatMap(cardsOf)
      }),
    )
    for (const card of touched) if (card.isConnected) place(card)
    if (records.some(movesCards)) flowBeforeDrawing()
  })
  observer.observe(tray, { childList: true, subtree: true })
  const bindings = new AbortController()
  const { signal } = bindings
  tray.addEventListener('keydown', pressCard, { signal })
  bindCardFocus(tray, () => flow, signal)
  placeAll()

  return {
    element: tray,
    catalog: () => catalog,
    render(next: ShownCatalog): void {
      if (deepEqual(next, catalog)) return
      catalog = next
      const before = placement
      placement = placementOf(next)
      placeAll((id) => isPlacedAlike(id, before, placement))
    },
    /** Remembers what Preview and Program show and marks it on every card. */
    showScene({ previewMaterialId, programMaterialId }: StoredScene): void {
      scene = { previewMaterialId, programMaterialId }
      for (const item of document.querySelectorAll<HTMLElement>('[data-material-id]')) markActive(item)
    },
    scene: () => scene,
    dispose(): void {
      observer.disconnect()
      if (flowing !== null) cancelAnimationFrame(flowing)
      cardWindow.dispose()
      bindings.abort()
    },
  }
}

export type CardTray = ReturnType<typeof createCardTray>
