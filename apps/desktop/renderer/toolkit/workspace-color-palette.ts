import { placeMenu, type MenuPlace } from './context-menu.ts'
import { element } from './element.ts'

/** The colours an operator can give to queues and compositions. */
export const WORKSPACE_COLORS = Object.freeze([
  { color: '#ef6d6d', name: 'Красный' },
  { color: '#eea149', name: 'Оранжевый' },
  { color: '#e4c85a', name: 'Жёлтый' },
  { color: '#63d98a', name: 'Зелёный' },
  { color: '#54c7bc', name: 'Бирюзовый' },
  { color: '#68a9ef', name: 'Синий' },
  { color: '#a878e8', name: 'Фиолетовый' },
  { color: '#e483bd', name: 'Розовый' },
])

/** A button per colour, each carrying its colour in the data attribute that `dataKey` names. The caller hears the clicks. */
function createWorkspaceColorPalette(document: Document, selected: string | null, dataKey: string): HTMLDivElement {
  const buttons = WORKSPACE_COLORS.map(({ color, name }) => {
    const button = element(document, 'button', {
      type: 'button',
      title: name,
      'aria-label': name,
      'aria-pressed': String(color === selected),
    })
    button.dataset[dataKey] = color
    button.style.setProperty('--queue-color', color)
    return button
  })
  return element(document, 'div', { class: 'show-queue-palette' }, ...buttons)
}

export interface ColorMenuOptions {
  readonly selected: string | null
  /** Data attribute under which the buttons carry their colours. */
  readonly dataKey: string
  readonly at: MenuPlace
  /** Null takes the colour away. */
  readonly onChoose: (color: string | null) => void
  /** Gives the focus back: what the colour belongs to may have been drawn anew. */
  readonly onClose: () => void
}

/** Lets the operator give something a colour or take it away. Every way out closes it. */
export function openColorMenu(document: Document, { selected, dataKey, at, onChoose, onClose }: ColorMenuOptions): void {
  const palette = createWorkspaceColorPalette(document, selected, dataKey)
  const reset = element(document, 'button', { type: 'button' }, 'Сбросить цвет')
  const popover = element(document, 'div', { popover: 'auto', role: 'menu' }, palette, reset)
  const choose = (color: string | null) => {
    popover.hidePopover()
    onChoose(color)
  }
  palette.addEventListener('click', ({ target }) => {
    const color = target instanceof HTMLElement ? target.dataset[dataKey] : undefined
    if (color) choose(color)
  })
  reset.addEventListener('click', () => choose(null))
  popover.addEventListener('toggle', ({ newState }) => {
    if (newState !== 'closed') return
    popover.remove()
    onClose()
  })
  document.body.append(popover)
  popover.showPopover()
  placeMenu(popover, at)
  palette.querySelector('button')?.focus()
}
