/** A press on one of a card's own buttons. */
export interface CardControlPress {
  readonly materialId: string
  readonly control: string
  /** Null when that button does not carry the mark. */
  mark(name: string): string | null
}

/** Hears the buttons of all cards of a list, whenever they come and go. */
export function onCardControl(list: HTMLElement, signal: AbortSignal, act: (press: CardControlPress) => void): void {
  list.addEventListener(
    'click',
    ({ target }) => {
      const button = target instanceof Element ? target.closest<HTMLElement>('button[data-material-control]') : null
      const materialId = button?.closest<HTMLElement>('.media-item')?.dataset['materialId']
      if (!button || materialId === undefined) return
      act({ materialId, control: button.dataset['materialControl'] ?? '', mark: (name) => button.getAttribute(name) })
    },
    { signal },
  )
}
