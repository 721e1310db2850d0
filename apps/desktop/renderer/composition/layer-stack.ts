import type { EditableLayer } from '#domain/composition/layer-edits.ts'
import { arrangeChildren, element, setControlTitle } from '../toolkit/element.ts'
import { createLayerSettings, type LayerSettings, type LayerSettingsActions, type ShownSettings } from './layer-settings.ts'

export interface LayerStackActions extends LayerSettingsActions {
  readonly toggle: (layerId: string) => void
  /** Puts a layer just above another, or just below it. */
  readonly moveLayer: (layerId: string, targetId: string, above: boolean) => void
}

export interface ShownStack {
  readonly layers: readonly EditableLayer[]
  readonly expanded: string | undefined
  readonly isBusy: boolean
  /** The name of a layer's material; null when it has none. */
  readonly nameOf: (layer: EditableLayer) => string | null
  readonly settingsOf: (layer: EditableLayer) => ShownSettings
}

const DRAGGED = 'application/x-lyr-composition-layer'

/** The layers of a composition one below the other, the lowest first, each with its settings folded under it. */
export function createLayerStack(document: Document, actions: LayerStackActions) {
  const list = element(document, 'ol', { class: 'layer-stack', 'aria-label': 'Порядок слоёв' })
  const rows = new Map<string, ReturnType<typeof createRow>>()
  let shown: ShownStack | undefined
  let dragged: string | undefined

  function createRow(layer: EditableLayer) {
    const { id } = layer
    const settings = createLayerSettings(document, layer, actions)
    const number = element(document, 'span', { class: 'layer-number' })
    const material = element(document, 'span', { class: 'one-line' })
    const name = element(
      document,
      'button',
      { type: 'button', class: 'flat-button layer-name', 'aria-controls': settings.root.id },
      element(document, 'b', {}, 'Слой'),
      material,
    )
    const handle = element(
      document,
      'span',
      { class: 'layer-handle', draggable: 'true', title: 'Перетащить слой', 'aria-hidden': 'true' },
      '⋮',
    )
    const arrow = (sign: string, title: string, step: number) => {
      const button = element(document, 'button', { type: 'button', class: 'icon-button' }, sign)
      setControlTitle(button, title)
      button.addEventListener('click', () => stepBy(id, step, button, name))
      return button
    }
    const down = arrow('↓', 'Опустить слой', -1)
    const up = arrow('↑', 'Поднять слой', 1)
    const head = element(document, 'div', { class: 'layer-head' }, handle, number, name, down, up)
    const row = element(document, 'li', {}, head, settings.root)
    name.addEventListener('click', () => actions.toggle(id))
    handle.addEventListener('dragstart', (event) => startDrag(event, id, row))
    for (const type of ['dragenter', 'dragover'] as const) row.addEventListener(type, (event) => hover(event, id, row, head))
    row.addEventListener('drop', (event) => drop(event, id, head))
    return { row, number, name, material, down, up, settings }
  }

  /** The operator goes on pressing: the focus stays on the arrow as long as it leads anywhere. */
  function stepBy(id: string, step: number, arrow: HTMLButtonElement, name: HTMLButtonElement): void {
    const layers = shown?.layers ?? []
    const target = layers[layers.findIndex((layer) => layer.id === id) + step]
    if (!target) return
    actions.moveLayer(id, target.id, step > 0)
    const next = arrow.disabled ? name : arrow
    next.focus({ preventScroll: true })
  }

  /* ------------------------------------------------------------ dragging */

  function unmark(): void {
    for (const { row } of rows.values()) row.classList.remove('drop-before', 'drop-after')
  }

  function endDrag(): void {
    rows.get(dragged ?? '')?.row.classList.remove('dragging')
    dragged = undefined
    unmark()
  }

  function startDrag(event: DragEvent, id: string, row: HTMLElement): void {
    if (!event.dataTransfer || shown?.isBusy) return event.preventDefault()
    dragged = id
    event.dataTransfer.effectAllowed = 'move'
    event.dataTransfer.setData(DRAGGED, id)
    event.dataTransfer.setDragImage(row, 12, 14)
    row.classList.add('dragging')
  }

  function isBelowMiddle({ clientY }: DragEvent, head: HTMLElement): boolean {
    const { top, height } = head.getBoundingClientRect()
    return clientY >= top + height / 2
  }

  function hover(event: DragEvent, id: string, row: HTMLElement, head: HTMLElement): void {
    unmark()
    if (dragged === undefined || dragged === id || !event.dataTransfer) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    row.classList.add(isBelowMiddle(event, head) ? 'drop-after' : 'drop-before')
  }

  function drop(event: DragEvent, id: string, head: HTMLElement): void {
    const moved = dragged
    endDrag()
    if (moved === undefined || moved === id || shown?.isBusy) return
    event.preventDefault()
    actions.moveLayer(moved, id, isBelowMiddle(event, head))
  }

  list.addEventListener('dragend', endDrag)

  /* ------------------------------------------------------------ drawing */

  function paint(next: ShownStack): void {
    shown = next
    const { layers, expanded, isBusy } = next
    const ids = new Set(layers.map(({ id }) => id))
    for (const id of rows.keys()) if (!ids.has(id)) rows.delete(id)
    const drawn = layers.map((layer, index) => {
      const made = rows.get(layer.id) ?? createRow(layer)
      rows.set(layer.id, made)
      const { row, number, name, material, down, up, settings } = made
      const isExpanded = layer.id === expanded
      const own = next.nameOf(layer)
      number.textContent = String(index + 1)
      material.textContent = own ?? 'Нет материала'
      material.translate = own === null
      name.setAttribute('aria-label', own === null ? `Слой ${index + 1} · Нет материала` : `Слой ${index + 1} · ${own}`)
      name.setAttribute('aria-expanded', String(isExpanded))
      material.title = material.textContent
      down.disabled = isBusy || index === 0
      up.disabled = isBusy || index === layers.length - 1
      row.classList.toggle('active', isExpanded)
      settings.root.hidden = !isExpanded
      if (isExpanded) settings.paint(next.settingsOf(layer))
      return row
    })
    arrangeChildren(list, drawn)
  }

  return {
    list,
    paint,
    endDrag,
    /** Other composition, other layers: what was typed and not taken goes with the old ones. */
    clear(): void {
      rows.clear()
      list.replaceChildren()
    },
    settings: (layerId: string): LayerSettings | undefined => rows.get(layerId)?.settings,
    /** Brings a layer into view, with as much of its open settings as there is room for. */
    focusName(layerId: string): void {
      const { row, name } = rows.get(layerId) ?? {}
      name?.focus({ preventScroll: true })
      row?.scrollIntoView({ block: 'nearest' })
    },
    forgetWithGain(): void {
      for (const { settings } of rows.values()) settings.forgetWithGain()
    },
    /** The first number that can't be stored as it stands, and its layer. */
    invalidField(): { readonly layerId: string; readonly input: HTMLInputElement } | undefined {
      for (const { id } of shown?.layers ?? []) {
        const input = rows.get(id)?.settings.invalidField()
        if (input) return { layerId: id, input }
      }
      return undefined
    },
  }
}

export type LayerStack = ReturnType<typeof createLayerStack>
