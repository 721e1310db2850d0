import { followMenuKeys } from '../../toolkit/context-menu.ts'
import { element } from '../../toolkit/element.ts'
import { SECTIONS } from './settings-section.ts'

const GAP = 6
const MARGIN = 8

/** When the window is too small for the menu, its beginning stays in sight. */
const within = (place: number, room: number, length: number) => Math.max(MARGIN, Math.min(place, room - length - MARGIN))

/** Leads from the button of a material to the section that the operator means. */
export function createQuickMenu(document: Document, choose: (anchor: HTMLElement, section: string) => void) {
  const menu = element(
    document,
    'div',
    { class: 'material-quick-menu-v2 hidden', role: 'menu', 'aria-label': 'Настройки материала', 'aria-hidden': 'true' },
    ...SECTIONS.map(([key, title]) =>
      element(document, 'button', { type: 'button', role: 'menuitem', 'data-material-quick-section': key }, title),
    ),
  )
  document.body.append(menu)
  let shown: { readonly anchor: HTMLElement; readonly keys: AbortController } | undefined

  function appear(isShown: boolean): void {
    menu.classList.toggle('hidden', !isShown)
    menu.setAttribute('aria-hidden', String(!isShown))
    shown?.anchor.setAttribute('aria-expanded', String(isShown))
  }

  function close(): void {
    if (!shown) return
    const { anchor, keys } = shown
    keys.abort()
    const hadFocus = menu.contains(document.activeElement)
    appear(false)
    shown = undefined
    if (hadFocus) anchor.focus({ preventScroll: true })
  }

  function place(anchor: HTMLElement): void {
    const { left, top, bottom } = anchor.getBoundingClientRect()
    const { clientWidth, clientHeight } = document.documentElement
    const { offsetWidth, offsetHeight } = menu
    const above = top - offsetHeight - GAP
    menu.style.left = `${within(left, clientWidth, offsetWidth)}px`
    menu.style.top = `${within(above < MARGIN ? bottom + GAP : above, clientHeight, offsetHeight)}px`
  }

  menu.addEventListener('click', (event) => {
    const item = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-material-quick-section]') : null
    const anchor = shown?.anchor
    if (!item || !anchor) return
    event.preventDefault()
    event.stopPropagation()
    close()
    choose(anchor, item.dataset['materialQuickSection'] ?? '')
  })

  return Object.freeze({
    /** A second press on the same button closes its menu. */
    toggle(anchor: HTMLElement): void {
      const isSame = shown?.anchor === anchor
      close()
      if (isSame) return
      shown = { anchor, keys: new AbortController() }
      appear(true)
      place(anchor)
      followMenuKeys(menu, close, shown.keys.signal)
    },
    close,
    contains: (target: Node) => menu.contains(target),
    dispose(): void {
      close()
      menu.remove()
    },
  })
}
