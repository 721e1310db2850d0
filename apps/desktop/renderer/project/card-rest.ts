export interface CardRestOptions {
  readonly list: HTMLElement
  readonly signal: AbortSignal
  /** Milliseconds after which a pointer that only passes by has gone. */
  readonly rest: number
  readonly prepare: (materialId: string) => unknown
}

/** Prepares the material of the card at which the pointer stays: mostly a press on it follows. */
export function prepareAtRest({ list, signal, rest, prepare }: CardRestOptions): void {
  let resting: string | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const point = (target: EventTarget | null) => {
    const card = target instanceof Element && list.contains(target) ? target.closest<HTMLElement>('.media-item') : null
    const materialId = card?.dataset['materialId']
    if (materialId === resting) return
    resting = materialId
    clearTimeout(timer)
    if (materialId !== undefined) timer = setTimeout(() => prepare(materialId), rest)
  }
  list.addEventListener('pointerover', ({ target }) => point(target), { signal })
  list.addEventListener('pointerout', ({ relatedTarget }) => point(relatedTarget), { signal })
  signal.addEventListener('abort', () => clearTimeout(timer))
}
