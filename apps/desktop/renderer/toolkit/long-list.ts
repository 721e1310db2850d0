import { arrangeChildren, element } from './element.ts'

export interface LongListLine {
  readonly key: string
  /** Called whenever the line is in sight. */
  readonly draw: () => HTMLElement
}

/** Lines above and below the visible part, for the wheel and for the Tab key. */
const SPARE = 10

/**
 * A list of thousands of lines of one height, of which only those around the visible part are in the page. Its element needs
 * the class "long-list".
 */
export function createLongList(list: HTMLElement) {
  const room = element(list.ownerDocument, 'div', { class: 'long-list-room' })
  let lines: readonly LongListLine[] = []
  let present = new Map<string, HTMLElement>()

  function fill(): void {
    const height = room.offsetHeight / lines.length
    // Nothing can be seen while the list is hidden.
    if (!(height > 0)) return
    const first = list.scrollTop / height - SPARE
    const last = (list.scrollTop + list.clientHeight) / height + SPARE
    const held = new Set([...present].flatMap(([key, line]) => (line.matches(':focus-within, .dragging') ? key : [])))
    const next = new Map<string, HTMLElement>()
    for (const [index, { key, draw }] of lines.entries()) {
      if ((index < first || index > last) && !held.has(key)) continue
      const line = draw()
      line.style.setProperty('--line', String(index))
      next.set(key, line)
    }
    present = next
    arrangeChildren(list, [room, ...next.values()])
  }

  list.addEventListener('scroll', fill, { passive: true })
  const sizes = new ResizeObserver(fill)
  sizes.observe(list)

  return {
    /** `otherwise` stands there when there are no lines. */
    show(next: readonly LongListLine[], otherwise: HTMLElement): void {
      lines = next
      room.style.setProperty('--lines', String(lines.length))
      if (lines.length > 0) {
        if (!room.isConnected) list.replaceChildren(room)
        fill()
      } else {
        present.clear()
        list.replaceChildren(otherwise)
      }
    },
    dispose(): void {
      sizes.disconnect()
      list.removeEventListener('scroll', fill)
    },
  }
}
