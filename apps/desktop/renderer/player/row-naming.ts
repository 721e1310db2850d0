import { renameInPlace } from '../toolkit/rename-in-place.ts'

/** Lets the operator write another name in a row. Meanwhile nothing may be drawn over it, and no row dragged. */
export function createRowNaming(onEnd: () => void) {
  let isOpen = false

  return {
    isOpen: () => isOpen,
    open(text: HTMLElement | null | undefined, name: string, commit: (name: string) => void): void {
      if (!text) return
      const row = text.closest<HTMLElement>('[draggable]')
      isOpen = true
      if (row) row.draggable = false
      renameInPlace(text, {
        name,
        attributes: { 'aria-label': 'Новое название', class: 'music-rename' },
        onCommit: (written) => written !== name && commit(written),
        onEnd() {
          isOpen = false
          if (row) row.draggable = true
          onEnd()
        },
      })
    },
  }
}

export type RowNaming = ReturnType<typeof createRowNaming>
