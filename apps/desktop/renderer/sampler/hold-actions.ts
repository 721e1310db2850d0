export interface HeldPad {
  readonly bankId: string
  readonly slotId: string
}

export interface SamplerHoldOptions {
  readonly grid: HTMLElement
  /** The pad under a press, if pads are held now and it has something to play. */
  readonly padAt: (target: EventTarget | null) => HeldPad | undefined
  readonly press: (pad: HeldPad) => void
  readonly release: (pad: HeldPad) => void
}

/** Pads that sound for as long as they are held. Several fingers hold several pads; wherever one is lifted, its pad ends. */
export function bindSamplerHoldActions({ grid, padAt, press, release }: SamplerHoldOptions): () => void {
  const { ownerDocument: document } = grid
  const bindings = new AbortController()
  const held = new Map<number, HeldPad>()

  function end(pointerId: number): void {
    const pad = held.get(pointerId)
    if (!held.delete(pointerId) || !pad) return
    if (grid.hasPointerCapture(pointerId)) grid.releasePointerCapture(pointerId)
    release(pad)
  }
  const endAll = () => {
    for (const pointerId of [...held.keys()]) end(pointerId)
  }
  const options = { signal: bindings.signal }

  grid.addEventListener(
    'pointerdown',
    ({ target, pointerId, button }) => {
      const pad = button === 0 ? padAt(target) : undefined
      if (!pad) return
      end(pointerId)
      held.set(pointerId, pad)
      grid.setPointerCapture(pointerId)
      press(pad)
    },
    options,
  )
  for (const name of ['pointerup', 'pointercancel'] as const)
    document.addEventListener(name, ({ pointerId }) => end(pointerId), { ...options, capture: true })
  grid.addEventListener('lostpointercapture', ({ pointerId }) => end(pointerId), options)
  document.defaultView?.addEventListener('blur', endAll, options)

  return () => {
    bindings.abort()
    endAll()
  }
}
