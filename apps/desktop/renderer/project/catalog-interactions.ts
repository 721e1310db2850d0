/*
 * Turns clicks, double clicks and right clicks on page tabs and cards into calls on the catalogue
 * actions. Listeners sit on the strip and the tray and find the tab or card from the event target,
 * so tabs drawn later need no binding of their own. A click waits in a timer that a double click,
 * a menu or a drag can cancel. Page actions that finish later are wrapped so that they run only
 * while the same project is open and the bindings still stand. The returned function ends the
 * listeners, the timer, the menu and open confirmations.
 */
import { COMPOSITIONS_PAGE_ID } from '#contracts/composition/composition.ts'
import { ALL_MATERIALS, type CatalogPage } from '#contracts/project/project-document.ts'
import { closeContextMenu, openContextMenu } from '../toolkit/context-menu.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { renameInPlace } from '../toolkit/rename-in-place.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import type { ShownCatalog } from './card-tray.ts'
import { bindCatalogDrag } from './catalog-drag.ts'
import type { CatalogActions } from './project-shell-controller.ts'

export interface CatalogInteractionsOptions {
  readonly document: Document
  readonly getCatalog: () => ShownCatalog
  /** Another number with every project that opens. */
  readonly getGeneration: () => number
  readonly actions: CatalogActions
  readonly onAdd: () => unknown
  /** The tabs stand still while a name is typed; afterwards they may have to catch up. */
  readonly onRenameEnd?: () => void
}

/** A second click within this time makes a double click, which renames instead of selecting. */
const DOUBLE_CLICK = 220

const TAB = '[data-material-page-id]'
const CARD = '.media-item[data-material-id]'

/**
 * An event target need not be an element; anything else counts as lying outside every tab, card
 * and field.
 */
const closest = (target: EventTarget | null, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null

const isInField = (target: EventTarget | null): boolean => closest(target, 'input, textarea') !== null

/** What the operator does with page tabs and cards, as actions on the catalogue. Answers what ends it. */
export function bindCatalogInteractions({
  document,
  getCatalog,
  getGeneration,
  actions,
  onAdd,
  onRenameEnd = () => {},
}: CatalogInteractionsOptions): () => void {
  const strip = pageElement(document, '.material-pages')
  const tray = pageElement(document, '.media-tray')
  const bindings = new AbortController()
  const { signal } = bindings
  // At most one selection waits at a time, shared by the click, rename, menu, drag and teardown
  // paths.
  let selection: ReturnType<typeof setTimeout> | undefined
  // Held from the question until its answer, so that a second removal cannot open another dialog
  // meanwhile.
  let confirming = false

  const cancelSelection = () => clearTimeout(selection)

  /** Pages of all projects are called alike: what the operator begins in one must not end in the next. */
  function inThisProject<Values extends unknown[]>(act: (...values: Values) => unknown): (...values: Values) => void {
    // Read when the action is wrapped, not when it runs. Wrapping must therefore happen at the
    // start of a gesture, before any wait: begun in generation 4 and finished in 5, the action is
    // dropped silently.
    const generation = getGeneration()
    return (...values) => {
      if (!signal.aborted && getGeneration() === generation) act(...values)
    }
  }

  /** The page of a tab, when the operator may change it at all. */
  function changeablePage(tab: HTMLElement): CatalogPage | undefined {
    // Looked up afresh for each gesture, as the tab holds only an id. The compositions page and an
    // id that the catalogue no longer has both give undefined, and the callers then do nothing.
    const { materialPageId } = tab.dataset
    return getCatalog().pages?.find(({ id }) => id === materialPageId && id !== COMPOSITIONS_PAGE_ID)
  }

  function rename(tab: HTMLElement): void {
    // The clicks of the double click have left a selection waiting; it would otherwise fire while
    // the name is being typed.
    cancelSelection()
    closeContextMenu(document)
    const page = changeablePage(tab)
    if (!page) return
    const text = tab.querySelector('span')
    if (!text) return
    renameInPlace(text, {
      name: page.name,
      attributes: { 'aria-label': 'Название страницы', 'data-catalog-renaming': page.id },
      onCommit: inThisProject((name: string) => actions.renameCatalogPage(page.id, name)),
      onEnd: onRenameEnd,
    })
  }

  async function remove({ id, name }: CatalogPage): Promise<void> {
    if (confirming) return
    confirming = true
    // Wrapped before the dialog is awaited. Wrapping it afterwards would take the generation of
    // whatever project is open by then.
    const removePage = inThisProject(() => actions.removeCatalogPage(id))
    try {
      const options = { title: 'Удаление страницы', acceptLabel: 'Удалить', danger: true }
      const accepted = await confirmStudioAction(document, `Удалить страницу «${name}» и её материалы?`, options)
      if (accepted === true) removePage()
    } finally {
      // Runs on refusal and on failure too; otherwise one failed dialog would block every later
      // removal.
      confirming = false
    }
  }

  function openPageMenu(event: MouseEvent, tab: HTMLElement): void {
    event.preventDefault()
    cancelSelection()
    closeContextMenu(document)
    const page = changeablePage(tab)
    if (!page) return
    // A catalogue keeps at least one page, so the entry is shown but disabled. The count includes
    // the compositions page if it is in the list.
    const isLast = (getCatalog().pages?.length ?? 0) <= 1
    openContextMenu(document, {
      at: event,
      items: [
        { label: 'Переименовать страницу', act: inThisProject(() => rename(tab)) },
        { label: 'Удалить страницу', act: inThisProject(() => remove(page)), danger: true, disabled: isLast },
      ],
    })
  }

  function openCardMenu(event: MouseEvent, card: HTMLElement): void {
    const materialId = card.dataset['materialId'] ?? ''
    const isCompact = card.classList.contains('collapsed')
    // The direction is fixed when the card is right-clicked: a collapsed card asks for false, an
    // open one for true.
    const toggle = () => void actions.compactCatalogMaterial(materialId, !isCompact)
    const isComposition = card.classList.contains('composition-material-card')
    // On other cards a right click on a button is left alone, with its default behaviour, while
    // one elsewhere toggles the card without a menu. A composition card opens its menu from its
    // buttons as well.
    if (!isComposition && closest(event.target, 'button')) return
    event.preventDefault()
    if (!isComposition) return toggle()
    const copy = () => document.dispatchEvent(new CustomEvent('lyr-composition-copy', { detail: { materialId } }))
    openContextMenu(document, {
      at: event,
      items: [
        { label: 'Копировать композицию', act: copy },
        { label: isCompact ? 'Развернуть карточку' : 'Свернуть карточку', act: toggle },
      ],
    })
  }

  strip.addEventListener(
    'click',
    ({ target }) => {
      const pageId = closest(target, TAB)?.dataset['materialPageId']
      if (pageId === undefined || isInField(target)) return
      cancelSelection()
      // With clicks at 0 and 150 ms, the second cancels the first timer and starts another, which
      // the double click then cancels through rename. A single click selects after 220 ms,
      // provided the project is still the same.
      selection = setTimeout(
        inThisProject(() => actions.selectCatalogPage(pageId)),
        DOUBLE_CLICK,
      )
    },
    { signal },
  )
  strip.addEventListener(
    'dblclick',
    ({ target }) => {
      const tab = closest(target, TAB)
      if (tab && !isInField(target)) rename(tab)
    },
    { signal },
  )
  strip.addEventListener(
    'contextmenu',
    (event) => {
      const tab = closest(event.target, TAB)
      if (tab && !isInField(event.target)) openPageMenu(event, tab)
    },
    { signal },
  )
  tray.addEventListener(
    'contextmenu',
    (event) => {
      const card = closest(event.target, CARD)
      if (card && !isInField(event.target)) openCardMenu(event, card)
    },
    { signal },
  )
  pageElement(document, '#materialPageAdd').addEventListener('click', () => void onAdd(), { signal })

  const unbindDrag = bindCatalogDrag({ document, getCatalog, actions, onDrag: cancelSelection })
  const unbindMaterialsButton = getStudioWorkspaceNavigation(document).bindSelectAllMaterials(
    () => void actions.selectCatalogPage(ALL_MATERIALS),
  )

  return () => {
    // Comes first because the guard in inThisProject reads this signal: whatever closing the menu
    // or the dialogs sets off below can no longer reach the actions.
    bindings.abort()
    cancelSelection()
    closeContextMenu(document)
    unbindDrag()
    unbindMaterialsButton()
    // An open question is answered through its own cancel button, so that a removal waiting for it
    // can finish. The selector covers every such dialog in the document.
    for (const cancel of document.querySelectorAll<HTMLElement>('.app-confirm .app-confirm-cancel')) cancel.click()
  }
}
