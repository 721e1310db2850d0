export interface DraggedRow {
  /** The data type that it travels under. */
  readonly type: string
  readonly id: string
}

export interface ListDragOptions {
  readonly list: HTMLElement
  /** The row around an element, if it can be dragged or take something. */
  readonly rowOf: (target: Element) => (DraggedRow & { readonly element: HTMLElement }) | undefined
  readonly canDrag: () => boolean
  /** Whether a row takes something else into itself, only before itself, on either side, or not at all. */
  readonly takes: (dragged: DraggedRow, target: DraggedRow) => 'inside' | 'before' | 'beside' | undefined
  readonly onDrop: (dragged: DraggedRow, target: DraggedRow, after: boolean) => void
  readonly signal: AbortSignal
}

const MARKS = ['drop-before', 'drop-after', 'drop-inside']

/** Lets rows be dragged onto others. The upper half of a row means before it, the lower one behind it. */
export function bindListDrag({ list, rowOf, canDrag, takes, onDrop, signal }: ListDragOptions): void {
  let dragged: ReturnType<typeof rowOf>
  let marked: HTMLElement | undefined
  /** A drag begins on the whole row; what was pressed within it is known only from here. */
  let pressed: EventTarget | null = null

  function mark(element?: HTMLElement, name = ''): void {
    marked?.classList.remove(...MARKS)
    marked = element
    if (name) marked?.classList.add(name)
  }

  function end(): void {
    dragged?.element.classList.remove('dragging')
    dragged = undefined
    mark()
  }

  function placeOf({ target, clientY }: DragEvent) {
    const row = target instanceof Element ? rowOf(target) : undefined
    const way = dragged && row && row.id !== dragged.id ? takes(dragged, row) : undefined
    if (!row || !way) return undefined
    const { top, height } = row.element.getBoundingClientRect()
    return { row, after: way === 'beside' && clientY >= top + height / 2, way }
  }

  function hover(event: DragEvent): void {
    const place = placeOf(event)
    mark(place?.row.element, place?.way === 'inside' ? 'drop-inside' : place?.after ? 'drop-after' : 'drop-before')
    if (!place || !event.dataTransfer) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
  }

  list.addEventListener('pointerdown', ({ target }) => (pressed = target), { signal, capture: true })
  list.addEventListener(
    'dragstart',
    (event) => {
      const row = event.target instanceof Element ? rowOf(event.target) : undefined
      if (!row || !event.dataTransfer || !canDrag() || (pressed instanceof Element && pressed.closest('input'))) {
        event.preventDefault()
        return
      }
      dragged = row
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData(row.type, row.id)
      row.element.classList.add('dragging')
    },
    { signal },
  )
  // Whoever lets go right after crossing an edge has only entered what lies there, not moved over it.
  for (const type of ['dragenter', 'dragover'] as const) list.addEventListener(type, hover, { signal })
  list.addEventListener(
    'dragleave',
    ({ relatedTarget }) => {
      if (!(relatedTarget instanceof Node && list.contains(relatedTarget))) mark()
    },
    { signal },
  )
  list.addEventListener(
    'drop',
    (event) => {
      const place = placeOf(event)
      const what = dragged
      end()
      if (!place || !what) return
      event.preventDefault()
      onDrop(what, place.row, place.after)
    },
    { signal },
  )
  list.ownerDocument.addEventListener('dragend', end, { signal })
}
