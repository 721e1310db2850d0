import { element } from './element.ts'

export interface ContextMenuItem {
  readonly label: string
  readonly act: () => unknown
  readonly disabled?: boolean
  /** What it does can't be taken back. */
  readonly danger?: boolean
}

export interface ContextMenuOptions {
  readonly items: readonly ContextMenuItem[]
  readonly at: MenuPlace
  /** What it is about, for those who can't see where it stands. */
  readonly label?: string
}

/** Where a menu is asked for; it moves as far as the window needs. */
export interface MenuPlace {
  readonly clientX: number
  readonly clientY: number
}

const MARGIN = 6

export function placeMenu(menu: HTMLElement, { clientX, clientY }: MenuPlace): void {
  const { clientWidth, clientHeight } = menu.ownerDocument.documentElement
  const left = Math.max(MARGIN, Math.min(clientX, clientWidth - menu.offsetWidth - MARGIN))
  const top = Math.max(MARGIN, Math.min(clientY, clientHeight - menu.offsetHeight - MARGIN))
  menu.style.inset = `${top}px auto auto ${left}px`
}

/** Gives the keyboard to an open menu: arrows lead through it, Escape leaves it. */
export function followMenuKeys(menu: HTMLElement, close: () => void, signal: AbortSignal): void {
  const { ownerDocument: document } = menu
  const reachable = () => [...menu.querySelectorAll<HTMLButtonElement>('[role="menuitem"]:not(:disabled)')]

  function onKey(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (event.key !== 'Escape' && step === undefined) return
    event.preventDefault()
    event.stopPropagation()
    if (step === undefined) return close()
    const items = reachable()
    const present = items.findIndex((button) => button === document.activeElement)
    items.at((present + step) % items.length)?.focus()
  }

  document.addEventListener('keydown', onKey, { signal, capture: true })
  reachable()[0]?.focus({ preventScroll: true })
}

/** The open menu of each page: there is one at most. */
const openMenus = new WeakMap<Document, () => void>()

export function closeContextMenu(document: Document): void {
  openMenus.get(document)?.()
}

/** Opens a menu above everything else. A press beside it or Escape closes it, and so does every choice. */
export function openContextMenu(document: Document, { items, at, label }: ContextMenuOptions): void {
  closeContextMenu(document)
  const bindings = new AbortController()
  const { signal } = bindings
  const before = document.activeElement
  const buttons = items.map(({ label, act, disabled = false, danger = false }) => {
    const attributes = { type: 'button', role: 'menuitem', class: danger ? 'danger' : null, disabled }
    const button = element(document, 'button', attributes, label)
    button.addEventListener('click', () => {
      close()
      act()
    })
    return button
  })
  const menu = element(document, 'div', { role: 'menu', popover: 'manual', 'aria-label': label }, ...buttons)

  function close(): void {
    if (openMenus.get(document) === close) openMenus.delete(document)
    bindings.abort()
    const hadFocus = menu.contains(document.activeElement)
    menu.remove()
    if (hadFocus && before instanceof HTMLElement) before.focus({ preventScroll: true })
  }

  document.addEventListener(
    'pointerdown',
    ({ target }) => {
      if (!(target instanceof Node && menu.contains(target))) close()
    },
    { signal, capture: true },
  )
  openMenus.set(document, close)
  document.body.append(menu)
  menu.showPopover()
  placeMenu(menu, at)
  followMenuKeys(menu, close, signal)
}
