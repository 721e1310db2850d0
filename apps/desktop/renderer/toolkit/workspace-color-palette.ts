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
export function createWorkspaceColorPalette(document: Document, selected: string | null, dataKey: string): HTMLDivElement {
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
